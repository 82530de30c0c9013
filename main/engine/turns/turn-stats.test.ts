/*
 * Pins down how the figures of a turn are worked out: from the telemetry of its requests if there
 * is any, else from the times at which text arrived and the usage reported. Times are plain
 * numbers counted from a start at 0, so the results don't depend on a clock.
 */
import { expect, test } from 'vitest'
import type { InferenceTelemetry } from '../../host/ipc/telemetry.ts'
import { newTurnPerfRecord, recordTurnDelta, turnStats } from './turn-stats.ts'

/**
 * Each request brings 1000 ms of decoding unless a test says otherwise; the cast covers the fields
 * that are left out.
 */
const request = (measured: Partial<InferenceTelemetry>) =>
  ({
    prefillMs: 120,
    decodeMs: 1000,
    completionTokens: 0,
    reasoningTokens: 0,
    promptTokens: 0,
    cachedTokens: 0,
    duzezeActive: false,
    ...measured,
  }) as InferenceTelemetry

/** The first token comes with the first byte, so it takes no time to decode; pauses between requests hide that. */
test.each([
  [[{ completionTokens: 100, decodeMs: 2000 }], 49.5],
  [[{ completionTokens: 50 }, { completionTokens: 50 }], 50],
  [[{ completionTokens: 1 }], 1],
  [[{ completionTokens: 10, decodeMs: 3 }], 3333.3],
])('%j: %d tokens a second', (measured, tokPerSec) => {
  // One request with 100 tokens in 2 s counts 99, which gives 49.5. Two with 50 each count all 100
  // in 2 s, so 50. A single token still counts as 1, and 10 in 3 ms give 3333.3.
  const perf = { ...newTurnPerfRecord(0), requests: measured.map(request) }
  expect(turnStats(perf, 'm', 0)).toMatchObject({ model: 'm', tokPerSec, ttftMs: 120 })
})

test('of several requests the latest prompt counts, and all that was sent', () => {
  const perf = {
    ...newTurnPerfRecord(0),
    requests: [
      request({ promptTokens: 900, cachedTokens: 800, requestRawBytes: 100, requestWireBytes: 40, compressMs: 0.123 }),
      request({ promptTokens: 1200, completionTokens: 5, duzezeActive: true, requestRawBytes: 50, servedName: 'a' }),
    ],
  }
  // The second request names no wire size, so its 50 raw bytes count there, too: 40 + 50 = 90. The
  // cached tokens stay at 800 though the latest request has none.
  expect(turnStats(perf, 'm', 0)).toEqual({
    model: 'm',
    servedName: 'a',
    ttftMs: 120,
    decodeMs: 2000,
    outputTokens: 5,
    tokPerSec: 2.5,
    promptTokens: 1200,
    cachedTokens: 800,
    duzezeActive: true,
    requestRawBytes: 150,
    requestWireBytes: 90,
    compressMs: 0.12,
  })
})

test('an answer that comes at once was not written at once', () => {
  const perf = newTurnPerfRecord(0)
  for (const now of [1990, 1992]) recordTurnDelta(perf, now)
  perf.usage.push({ input: 70, output: 80, reasoning: 0, cache: { read: 0, write: 0 } })
  // The deltas lie only 2 ms apart, so the whole 2000 ms since the start count: 80 tokens in 2 s.
  expect(turnStats(perf, 'm', 2000)).toMatchObject({ decodeMs: 2000, tokPerSec: 40 })
})

test('without measurements the arriving text tells', () => {
  const perf = newTurnPerfRecord(0)
  expect(turnStats(perf, 'm', 50)).toBeUndefined()
  for (const now of [100, 600, 1100]) recordTurnDelta(perf, now)
  // Each delta counts as a token here, and the first takes no time: 2 tokens between 100 and 1100
  // ms.
  expect(turnStats(perf, 'm', 2000)).toEqual({ model: 'm', ttftMs: 100, decodeMs: 1000, outputTokens: 3, tokPerSec: 2 })
  perf.usage.push({ input: 70, output: 8, reasoning: 3, cache: { read: 0, write: 0 } })
  // Reported usage replaces the count of deltas: 8 + 3 = 11 tokens, less the first, in the same
  // second.
  expect(turnStats(perf, 'm', 2000)).toMatchObject({
    outputTokens: 11,
    reasoningTokens: 3,
    promptTokens: 70,
    tokPerSec: 10,
  })
})
