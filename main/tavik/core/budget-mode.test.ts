/*
 * Runs parseBudgetMode over a table of prompts with minimal-actions as the current mode, so a row
 * that expects that mode may match no request.
 */
import { expect, test } from 'vitest'
import { parseBudgetMode } from './budget-mode.ts'

test.each([
  ['/fast fix the test', 'fast'],
  ['/fastest route', 'minimal-actions'],
  ['please use Thorough   Mode', 'thorough'],
  ['/MINIMAL', 'minimal-actions'],
  ['in minimal actions mode, please', 'minimal-actions'],
  ['breakfast mode', 'minimal-actions'],
  ['[Objective Verification] Go on in fast mode.', 'thorough'],
])('%s', (prompt, mode) => {
  expect(parseBudgetMode(prompt, 'minimal-actions')).toBe(mode)
})
