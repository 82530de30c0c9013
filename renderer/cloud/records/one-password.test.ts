/*
 * Checks accepted and refused forms of a reference. Each list is filtered down to the texts that
 * were judged wrongly, so a failure shows exactly those.
 */
import { expect, test } from 'vitest'
import { isOnePasswordReference } from './one-password.ts'

test('a reference names vault, item and field, and perhaps a section', () => {
  const references = ['op://v/i/f', 'op://My vault/i/s/f', 'op://v/i/f?attribute=otp']
  expect(references.filter((text) => !isOnePasswordReference(text))).toEqual([])
  const others = [
    ...['op://v/i', 'op://v/i/s/f/x', 'op://v//f', 'op://v/ i/f', 'op://v/i /f', 'op://v/i/f\n', ' op://v/i/f'],
    ...['op://v/i/f?Attribute=otp', 'op://v/i/f?a=b?c=d', 'op://v/$(id)/f'],
  ]
  expect(others.filter(isOnePasswordReference)).toEqual([])
})
