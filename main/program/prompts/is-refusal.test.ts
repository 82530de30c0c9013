/*
 * Runs isRefusal over phrases that must count as a no and phrases that must not. Each check keeps
 * just the misjudged phrases and expects none, so a failure names them.
 */
import { expect, test } from 'vitest'
import { isRefusal } from './is-refusal.ts'

test('"no" refuses in many languages, but only where it stands for itself', () => {
  const refusals = [
    'No',
    'no!',
    'No - only look',
    'No\nOnly look',
    'Nein, nur gucken',
    '¡No!',
    'Não.',
    'HAYIR',
    'Нет, не надо',
  ]
  refusals.push(
    'Όχι',
    'لا، انظر فقط',
    'לא, רק להסתכל',
    'नहीं।',
    '不，先别动',
    '不用了',
    'いいえ、見るだけ',
    '아니요, 보기만',
    'Na\u0303o',
    'Nein danke',
    'لا شكراً',
    'Не, подожди',
    '不了，谢谢',
    'No no!',
  )
  expect(refusals.filter((said) => !isRefusal(said))).toEqual([])

  const others = [
    'No problem',
    'No-code is fine',
    'Now, go on',
    'Nu, kör',
    'Non-stop',
    'Nein danke ist der Titel',
    'Niemand, bitte',
  ]
  others.push('不错，继续', '没问题', '别的，也看看', 'Нету', 'Да, нет', 'Yes', '', 'no?')
  expect(others.filter(isRefusal)).toEqual([])
})
