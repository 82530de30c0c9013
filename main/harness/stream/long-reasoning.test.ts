/*
 * Feeds made-up token counts and texts to the two functions, to check when a notice falls due and
 * how a request's size is split.
 */
import { expect, test } from 'vitest'
import type { LongReasoningNoticeState } from '../core/harness-session.ts'
import { estimateContextUsageBreakdown } from './context-usage.ts'
import { scheduleLongReasoningNotice } from './long-reasoning.ts'

// Exactly 8000 counts as long. With a delay of 1, the second 9000 only uses up the wait and starts
// no new one.
test.each([
  ['the request after a long step', 1, [9000, 9000, 100], [false, true, false]],
  ['also when that step tells no figure', 1, [8000, undefined, undefined], [false, true, false]],
  ['at once', 0, [7999, 8000], [false, true]],
])('the model is told: %s', (_case, delayCalls, steps, told) => {
  let pending: LongReasoningNoticeState | null = null
  const notices = steps.map((tokens) => {
    const { emitNow, nextState } = scheduleLongReasoningNotice(pending, tokens, { delayCalls, thresholdTokens: 8000 })
    pending = nextState
    return emitNow
  })
  expect(notices).toEqual(told)
})

test('a catalogue inside the system text counts once', () => {
  const catalogue = 'x'.repeat(4000)
  const system = `${catalogue}${'y'.repeat(6000)}`
  // Of 10000 bytes 6000 remain without the catalogue, which makes 1500 tokens at four bytes each;
  // 5 bytes round up to 2.
  expect(estimateContextUsageBreakdown({ system, catalogue, tools: 8, conversation: 5 })).toMatchObject({
    categories: { system_prompt: 1500, mcp: 1000, tools: 2, conversation: 2 },
    totalTokens: 2504,
  })
})
