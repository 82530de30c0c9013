/*
 * Runs the built-in functions through invokeExactFunction, with accepted and refused calls, and
 * then recomputes one receipt by hand.
 */
import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { invokeExactFunction } from './exact-functions.ts'

// For arith-budget the cost is 1 + 2 × 3 = 7, so 10 - 7 = 3 is left. The linked functions put a
// condition before another function: when it fails, as with 1, 0 for edit-anchor, a 0 replaces the
// first argument and the call is refused. Arguments are checked before their count, so 0.5 gives
// arg_out_of_range.
test.each([
  ['vx-exec-diff-verify', [3, 2, 3, 4, 10, 1, 1], 'ok', [1, 12, 2]],
  ['vx-exec-diff-verify', [10, 5, 10, 5, 12, 1, 1], 'constraint_refused', [0, 12, 0]],
  ['vx-exec-json-schema', [1, 2, 3, 1, 4, 1, 5, 9], 'ok', [1, 11, 1]],
  ['vx-exec-dep-sched', [0, 0, 2, 5, 3, 0], 'ok', [1, 3, 33]],
  ['vx-exec-arith-budget', [10, 2, 1, 9, 2, 3], 'ok', [1, 3, 7]],
  ['vx-exec-patch-rebase', [2, 1, 3, 5, 1, 2, 9], 'ok', [1, 7, 12]],
  ['vx-exec-glob-match', [7, 4, 1, 2, 2, 3, 3], 'ok', [1, 2, 1]],
  ['vx-exec-semver-solve', [1, 2, 3, 1, 2, 3, 2], 'ok', [1, 0, 1]],
  ['vx-exec-semver-solve', [1, 2, 3, 1, 3, 0, 2], 'constraint_refused', [0, 0, 0]],
  ['vx-exec-wire-bounds', [1, 2, 5, 3, 4, 9, 9], 'ok', [1, 3, 2]],
  ['vx-exec-regex-nfa', [3, 2, 5, 1, 1, 0], 'ok', [1, 2, 1]],
  ['vx-exec-conf-lint', [3, 2, 1, 1, 0, 0], 'constraint_refused', [0, 1, 0]],
  ['vx-exec-edit-anchor', [1, 0, 2, 1, 3, 5, 1, 2, 9], 'constraint_refused', [0, 0, 9]],
  ['vx-exec-schema-diff-linked', [1, 1, 1, 3, 2, 3, 4, 10, 1, 1], 'ok', [1, 12, 2]],
  ['vx-exec-wire-patch-linked', [1, 1, 0, 2, 1, 3, 5, 1, 2, 9], 'ok', [1, 7, 12]],
  ['vx-exec-conf-lint', [1], 'arity_mismatch', [0, 0, 0]],
  ['vx-exec-conf-lint', [0.5, 0, 0, 0, 0, 0], 'arg_out_of_range', [0, 0, 0]],
  ['vx-exec-anything', [1], 'unknown_module', []],
])('%s%j: %s', (name, numbers, code, outputs) => {
  expect(invokeExactFunction(name, numbers)).toMatchObject({ ok: code === 'ok', code, outputs })
})

test('the receipt covers the call and its outcome', () => {
  // The function's number (10), the count and values of its arguments, then the count and values
  // of its outputs. Reordering the table of functions would change the 10, and with it the
  // receipts.
  const words = new Uint32Array([10, 6, 3, 3, 1, 1, 0, 0, 3, 1, 0, 0])
  expect(invokeExactFunction('vx-exec-conf-lint', [3, 3, 1, 1, 0, 0]).sha256Receipt).toBe(
    createHash('sha256').update(words).digest('hex'),
  )
})
