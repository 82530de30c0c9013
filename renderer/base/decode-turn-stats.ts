/*
 * Turns an unknown value into the statistics of a turn, field by field, so that malformed input
 * gives zeros, absent members or null and not an error. Counts pass through `count`, and optional
 * ones appear only when they are above zero. The fast path is decoded apart and left out when it
 * is incomplete.
 */
import type { FastPathInfo, TurnStats } from '#shared/contracts/turn-stats.ts'
import { numberOf, recordOf, textOf } from '#shared/json/fields.ts'

/** Reads how a turn went. Null when nothing was measured. */
export function decodeTurnStats(value: unknown): TurnStats | null {
  const stats = recordOf(value)
  if (!stats) return null
  const ttftMs = count(stats.ttftMs)
  const decodeMs = count(stats.decodeMs)
  const outputTokens = count(stats.outputTokens)
  const told = rounded(numberOf(stats.tokPerSec) ?? 0, 1)
  // A speed that was told wins. Otherwise it is worked out: 50 tokens in 2,000 ms make 25 a
  // second. Without a decode time there is nothing to divide by, and a negative speed becomes 0.
  const tokPerSec = told > 0 || decodeMs === 0 ? Math.max(0, told) : rounded((outputTokens / decodeMs) * 1000, 1)
  // None of the three can be negative, so the sum is zero only when each is. A decode time alone
  // doesn't count as measured.
  if (ttftMs + outputTokens + tokPerSec === 0) return null

  // -1 stands for a missing value, so that a real 0 is kept.
  const avgAccept = numberOf(stats.avgAccept) ?? -1
  const fastPath = decodeFastPath(stats.fastPath, ttftMs)
  return {
    model: textOf(stats.model) ?? '',
    ttftMs,
    decodeMs,
    outputTokens,
    tokPerSec,
    ...measured('reasoningTokens', stats.reasoningTokens),
    ...measured('promptTokens', stats.promptTokens),
    ...measured('cachedTokens', stats.cachedTokens),
    ...measured('draftK', stats.draftK),
    ...measured('visionTokens', stats.visionTokens),
    ...(avgAccept >= 0 && { avgAccept: rounded(avgAccept, 2) }),
    ...(stats.duzezeActive === true && { duzezeActive: true }),
    ...(fastPath && { fastPath }),
  }
}

const tiers = ['reflex_canned', 'lookup_template', 'micro_classified'] as const

function decodeFastPath(value: unknown, ttftMs: number): FastPathInfo | null {
  const info = recordOf(value)
  const ruleId = textOf(info?.ruleId)
  const tier = tiers.find((known) => known === info?.tier)
  if (!info || !ruleId || !tier) return null
  const lookupProvider = textOf(info.lookupProvider)
  return {
    ruleId,
    tier,
    ...(lookupProvider && { lookupProvider }),
    elapsedMs: Math.max(0, numberOf(info.elapsedMs) ?? ttftMs),
    prewarmTriggered: info.prewarmTriggered === true,
  }
}

/** A member that is there only when something was counted. */
const measured = <Name extends keyof TurnStats>(name: Name, value: unknown): { [N in Name]?: number } =>
  count(value) > 0 ? ({ [name]: count(value) } as { [N in Name]?: number }) : {}

/**
 * Missing and negative values become 0, and 2.6 becomes 3.
 */
const count = (value: unknown) => Math.max(0, Math.round(numberOf(value) ?? 0))

function rounded(value: number, decimals: number): number {
  const scale = 10 ** decimals
  return Math.round(value * scale) / scale
}
