import { Schema } from 'effect'

/** Set when a rule answered the turn instead of a model. */
export const FastPathInfo = Schema.Struct({
  ruleId: Schema.String,
  tier: Schema.Literals(['reflex_canned', 'lookup_template', 'micro_classified']),
  lookupProvider: Schema.optional(Schema.String),
  elapsedMs: Schema.Number,
  prewarmTriggered: Schema.Boolean,
})
export interface FastPathInfo extends Schema.Schema.Type<typeof FastPathInfo> {}

/** How a turn went. Optional members are present only when they are known. */
export interface TurnStats {
  model: string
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
