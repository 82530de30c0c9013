/*
 * Tests the rules of a question form without drawing it. `submit` opens a form with its defaults,
 * lays typed texts over them and runs `checkAnswers`, so defaults, visibility, conversion and
 * faults are tested together. Addresses are tested apart from that.
 */
import { expect, test } from 'vitest'
import type { QuestionField } from '#shared/contracts/questions.ts'
import { checkAnswers, initialAnswers, safeExternalUrl } from './question-answers.ts'

/**
 * Key and title are the same in each row of the table: answers come back under `a`, and messages
 * speak of "Size".
 */
const field = (type: QuestionField['type'], more: Partial<QuestionField> = {}): QuestionField => ({
  key: 'a',
  title: 'Size',
  type,
  ...more,
})
const options = [{ value: 's', label: 'Small' }]

/** What comes of a form of these fields, filled in as it opens but for the given texts. */
const submit = (fields: readonly QuestionField[], texts: Record<string, string> = {}) => {
  // The texts replace `textValues` alone. A default that opened as the person's own answer still
  // wins, which is why 's' typed over the custom default 'huge' gives 'huge'.
  const answers = initialAnswers(fields)
  return checkAnswers(fields, { ...answers, textValues: { ...answers.textValues, ...texts } })
}

test.each<[QuestionField, text: string, outcome: unknown]>([
  [field('string'), ' big ', { a: 'big' }],
  [field('string'), ' ', {}],
  [field('string', { required: true }), ' ', 'Size is required.'],
  [field('string', { options, required: true }), '', 'Choose an option for "Size".'],
  [field('string', { options }), 'huge', 'Select one of the listed options for "Size".'],
  [field('string', { options, custom: true, defaultString: 'huge' }), 's', { a: 'huge' }],
  [field('string', { maxLength: 2 }), 'big', 'Size must be at most 2 characters.'],
  [field('string', { pattern: '^[a-z]$' }), 'big', 'Size does not match the required format.'],
  [field('string', { pattern: '(' }), 'big', { a: 'big' }],
  [field('integer'), '2.5', 'Size must be a valid integer.'],
  [field('number', { maximum: 2 }), '2.5', 'Size must be at most 2.'],
  [field('number'), '2.5', { a: 2.5 }],
  [field('boolean'), '', { a: false }],
  [field('external'), '', 'Confirm completion for "Size" before continuing.'],
  [field('multiselect', { required: true }), '', 'Select at least one option for "Size".'],
  [field('multiselect', { minItems: 2, defaultArray: ['s'] }), '', 'Select at least 2 options for "Size".'],
  [field('multiselect', { defaultArray: ['s'] }), '', { a: ['s'] }],
])('%o with "%s" gives %o', (asked, text, outcome) => {
  // In the table a string stands for the expected error and an object for the expected answers.
  const expected = typeof outcome === 'string' ? { error: outcome } : { answers: outcome }
  // An empty text is left out, so the field keeps its default; a single space is passed on and
  // tests the trimming.
  expect(submit([asked], text ? { a: text } : {})).toEqual(expected)
})

test('a field is asked only when the answers before it call for it', () => {
  // The field is required and gets no text, so the form fails exactly when the field is asked.
  // `asks` reads its visibility from that.
  const when = (key: string, op: 'eq' | 'neq', value: string | number | boolean) =>
    field('string', { key: 'b', required: true, title: 'Why', when: [{ key, op, value }] })
  const number = field('number')
  const asks = (condition: QuestionField, texts = {}) => 'error' in submit([number, condition], texts)
  // The typed '3' has become the number 3 by the time it is compared, so a condition on the string
  // '3' isn't met.
  expect(asks(when('a', 'eq', 3), { a: '3' })).toBe(true)
  expect(asks(when('a', 'eq', '3'), { a: '3' })).toBe(false)
  // An unanswered field, or a key that no field has, doesn't meet even 'neq'.
  expect(asks(when('a', 'neq', 3))).toBe(false)
  expect(asks(when('later', 'neq', 3))).toBe(false)

  // The default of a hidden field opens the next question but isn't among the answers.
  const hidden = field('boolean', { key: 'c', hidden: true, defaultBoolean: true })
  expect(submit([hidden, when('c', 'eq', true)], { b: 'So' })).toEqual({ answers: { b: 'So' } })
})

test('a question leads only to safe places', () => {
  const urls = [
    'https://example.org',
    'http://localhost:3000/a',
    'http://example.org',
    'javascript:alert(1)',
    undefined,
  ]
  expect(urls.map(safeExternalUrl)).toEqual(['https://example.org/', 'http://localhost:3000/a', null, null, null])
})
