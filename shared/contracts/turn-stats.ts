import { Schema } from 'effect'
import { numberOf, recordOf, textOf, trimmedTextOf } from '../json/fields.ts'

const tiers = ['reflex_canned', 'lookup_template', 'micro_classified'] as const

/** Set when a rule answered the turn instead of a model. */
export const FastPathInfo = Schema.Struct({
  ruleId: Schema.String,
  tier: Schema.Literals(tiers),
  lookupProvider: Schema.optional(Schema.String),
  elapsedMs: Schema.Number,
  prewarmTriggered: Schema.Boolean,
})
export interface FastPathInfo extends Schema.Schema.Type<typeof FastPathInfo> {}

/** How a turn went. Optional members are present only when they are known. */
export interface TurnStats {
  model: string
  /** What a server of another make calls the model that answered. */
  servedName?: string
  /** Time to the first token. */
  ttftMs: number
  decodeMs: number
  outputTokens: number
  /** Output tokens for each second of decoding, with one decimal. */
  tokPerSec: number
  reasoningTokens?: number
  promptTokens?: number
  cachedTokens?: number
  /** Speculative decoding was at work. */
  duzezeActive?: boolean
  /** Mean number of drafted tokens that the model accepted. */
  avgAccept?: number
  /** How many tokens were drafted at a time. */
  draftK?: number
  xmlSkippedTokens?: number
  visionTokens?: number
  /** Size of the request bodies before and after compression. */
  requestRawBytes?: number
  requestWireBytes?: number
  compressMs?: number
  fastPath?: FastPathInfo
}

/** Running totals of a session. */
export interface SessionUsage {
  sessionId: string
  model: string
  inputTokens: number
  outputTokens: number
  reasoningTokens: number
  cacheReadTokens: number
  cacheWriteTokens: number
  costUsd: number
}

/** Of a session that has asked no model yet. */
export const noUsage: Omit<SessionUsage, 'sessionId' | 'model'> = {
  inputTokens: 0,
  outputTokens: 0,
  reasoningTokens: 0,
  cacheReadTokens: 0,
  cacheWriteTokens: 0,
  costUsd: 0,
}

/** Reads how a turn went. Null when nothing was measured. */
export function decodeTurnStats(value: unknown): TurnStats | null {
  const stats = recordOf(value)
  if (!stats) return null
  const ttftMs = count(stats.ttftMs)
  const decodeMs = count(stats.decodeMs)
  const outputTokens = count(stats.outputTokens)
  const told = rounded(numberOf(stats.tokPerSec) ?? 0, 1)
  const tokPerSec = told > 0 || decodeMs === 0 ? Math.max(0, told) : rounded((outputTokens / decodeMs) * 1000, 1)
  if (ttftMs + outputTokens + tokPerSec === 0) return null

  const avgAccept = numberOf(stats.avgAccept) ?? -1
  const fastPath = decodeFastPath(stats.fastPath, ttftMs)
  const servedName = trimmedTextOf(stats.servedName)
  return {
    model: textOf(stats.model) ?? '',
    ...(servedName && { servedName }),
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

const count = (value: unknown) => Math.max(0, Math.round(numberOf(value) ?? 0))

function rounded(value: number, decimals: number): number {
  const scale = 10 ** decimals
  return Math.round(value * scale) / scale
}
