/*
 * Checks how words are counted, and that a text over its budget fails on each call but reaches the
 * console only once.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { countWords, warnWordBudget } from './copy-budget.ts'

test('a text over its budget is told once', () => {
  // Outside a page nothing is printed; what runs the tests looks like that.
  vi.stubGlobal('process', undefined)
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => {
    warn.mockRestore()
    vi.unstubAllGlobals()
  })
  expect(countWords(' Ran 3 commands — done ')).toBe(4)
  // The repeated text is already among the warned messages when it comes again; undefined counts
  // as an empty text of 0 words.
  const keeps = ['Two words', 'Now three words', 'Now three words', undefined].map((text) =>
    warnWordBudget('Row', 'label', text, 2),
  )
  expect(keeps).toEqual([true, false, false, true])
  const told = '[@vantrelinc/ui] Row: label has 3 words, the budget is 2: "Now three words"'
  expect(warn.mock.calls).toEqual([[told]])
})
