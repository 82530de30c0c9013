/*
 * Compares whole results, so a surplus defined member fails a case as much as a missing one.
 */
import { expect, test } from 'vitest'
import { decodeTurnStats } from './turn-stats.ts'

const none = { model: '', ttftMs: 0, decodeMs: 0, outputTokens: 0, tokPerSec: 0 }

// 100 tokens in 2000 ms make 50 a second. Decode time alone isn't a measurement, which is why the
// case with 900 ms gives null.
test.each([
  [
    { decodeMs: 2000, outputTokens: 100 },
    { ...none, decodeMs: 2000, outputTokens: 100, tokPerSec: 50 },
  ],
  [
    { tokPerSec: 41.26, avgAccept: 0, draftK: 0 },
    { ...none, tokPerSec: 41.3, avgAccept: 0 },
  ],
  [
    { ttftMs: 12.4, avgAccept: -0.5, duzezeActive: 'yes', fastPath: { ruleId: 'r', tier: 'x' } },
    { ...none, ttftMs: 12 },
  ],
  [
    { ttftMs: 5, fastPath: { ruleId: 'greet', tier: 'reflex_canned' } },
    {
      ...none,
      ttftMs: 5,
      fastPath: { ruleId: 'greet', tier: 'reflex_canned', elapsedMs: 5, prewarmTriggered: false },
    },
  ],
  [{ model: 'm', decodeMs: 900, tokPerSec: -1 }, null],
  [[], null],
])('%j', (told, stats) => {
  expect(decodeTurnStats(told)).toEqual(stats)
})
