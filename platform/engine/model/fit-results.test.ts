/*
 * Checks where `fitText` cuts a long text, how its notice tells the model to go on, and that a
 * text once cut passes unchanged through a second, wider cut.
 */
import { expect, test } from 'vitest'
import { fitText } from './fit-results.ts'

const numbered = (line: string, count: number) =>
  Array.from({ length: count }, (_, index) => `${index + 1}| ${line}`).join('\n')

test.each([
  ['a file goes on with the line that was cut', numbered('A line of text.', 400), /Go on with offset 26\.\]/],
  ['or with the next one, if that is all there was', numbered('x'.repeat(5000), 3), /Go on with offset 2\.\]/],
  [
    'and is told so once',
    `${numbered('A line of text.', 400)}\n(More lines follow. Go on with offset 401.)\n(A note.)`,
    /Go on with offset 26\.\][^(]+400\| A line of text\.\n\(A note\.\)$/,
  ],
  ['other results tell no lines', 'x'.repeat(5000), /Look at it in parts\.\]/],
  ['letters count by their size', 'あ'.repeat(2000), /^あ{170}\n\[1659 characters .*\]\nあ{171}$/],
])('%s', (_, text, expected) => {
  // A result may fill a quarter, 256 tokens. The cut of `あ` keeps 170 + 171 letters of three
  // bytes, 1023 bytes in all.
  const window = 1024
  const fitting = fitText(text, window)
  expect(fitting).toMatch(expected)
  expect(Buffer.byteLength(fitting)).toBeLessThan(window + 150)
  expect(fitText(fitting, 2 * window)).toBe(fitting)
})
