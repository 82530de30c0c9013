/*
 * Checks the figures derived from raw counters, and which layers count as sparse. Each row of the
 * table lays a few counters over an idle turn and names just the metrics of interest.
 */
import { expect, test } from 'vitest'
import { isQsaLayer, normalizeInferenceTelemetry } from './qwen4-telemetry.ts'

const idle = {
  promptTokens: 0,
  cachedTokens: 0,
  completionTokens: 0,
  reasoningTokens: 0,
  ttftMs: 0,
  mtpEnabled: false,
  mtpActive: false,
  visionReady: false,
}

// In the second row, 10,500 tokens would make 2625 blocks of 4, capped at 512; sparsity is 1 -
// 2048 / 10,500, or 80.5%.
test.each([
  [{}, { cacheHitRate: 0, qsaActiveBlocks: 0, draftK: 0, speculativeSpeedup: 1, activeWeightsGb: 1.85 }],
  [
    { promptTokens: 10_000, completionTokens: 500 },
    { qsaActiveBlocks: 512, qsaBudgetTokens: 2048, qsaSparsityPct: 80.5, pleStreamedKb: 84_000 },
  ],
  [
    { promptTokens: 3000.4, cachedTokens: 3300 },
    { promptTokens: 3000, cachedTokens: 3000, cacheHitRate: 1 },
  ],
  [
    { mtpActive: true, draftK: 9 },
    { draftK: 4, avgAccept: 0 },
  ],
  [
    { mtpActive: true, avgAccept: 2.7 },
    { draftK: 2, avgAccept: 2, speculativeSpeedup: 3 },
  ],
  [{ visionReady: true, imageCount: 2 }, { visionTokens: 512 }],
  [
    { ttftMs: 20.6, decodeMs: -5, decodeTokPerSec: Number.NaN },
    { prefillMs: 21, decodeMs: 0, elapsedMs: 21, decodeTokPerSec: 0 },
  ],
])('%j gives %j', (counters, metrics) => {
  expect(normalizeInferenceTelemetry({ ...idle, ...counters })).toMatchObject(metrics)
})

test('every fourth layer has sparse attention', () => {
  // 43 leaves 3 when divided by 4 as well, so only the upper bound excludes it.
  expect([3, 39, 1, 40, 43, 3.5, -1].map(isQsaLayer)).toEqual([true, true, false, false, false, false, false])
})
