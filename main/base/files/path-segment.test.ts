/*
 * Pairs ids with their expected names: outer spaces go before the rest is replaced, and 200
 * characters become 128.
 */
import { expect, test } from 'vitest'
import { safePathSegment } from './path-segment.ts'

test.for([
  ['ses_1-a.b', 'ses_1-a.b'],
  [' a/b\\c d ', 'a_b_c_d'],
  ['..', '_'],
  ['', 'session'],
  ['x'.repeat(200), 'x'.repeat(128)],
] as const)('%j becomes %j', ([id, name]) => {
  expect(safePathSegment(id, 'session')).toBe(name)
})
