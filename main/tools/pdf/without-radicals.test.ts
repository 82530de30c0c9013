/*
 * Checks that dictionary signs become ordinary characters, with "⼾" chosen by the language around
 * it.
 */
import { expect, test } from 'vitest'
import { withoutRadicals } from './without-radicals.ts'

test.each([
  ['申请⼈ ⻢⻰，账⼾⾦额', '申请人 马龙，账户金额'],
  ['客⼾電話', '客戶電話'],
  ['神⼾の⻑⾕', '神戸の長谷'],
])('%s', (printed, text) => {
  expect(withoutRadicals(printed)).toBe(text)
})
