/** How one model request went, as its provider measured it. Optional members are present only when they are known. */
export interface InferenceTelemetry {
  /** Tokens a second, with one decimal. */
  decodeTokPerSec: number
  promptTokens: number
  /** Prompt tokens that the server still had; never more than `promptTokens` when that is known. */
  cachedTokens: number
  /** 0 to 1, with four decimals. */
  cacheHitRate: number
  completionTokens: number
  reasoningTokens: number
  /** Time to the first token. */
  prefillMs: number
  /** From the first token to the last, at least 1. */
  decodeMs: number
  /** The whole request, at least 1. */
  elapsedMs: number
  /** Speculative decoding was at work. */
  duzezeActive: boolean
  costUsd: number
  /** When the record was made, in epoch milliseconds. */
  atMs: number
  modelId?: string
  sessionId?: string
  avgAccept?: number
  draftK?: number
  xmlSkippedTokens?: number
  visionTokens?: number
  /** Size of the request body before and after compression. */
  requestRawBytes?: number
  requestWireBytes?: number
  requestEncoding?: string
  compressMs?: number
}

/** How an answer comes along. */
export interface StreamProgress {
  readonly modelId?: string
  readonly sessionId?: string
  readonly isReasoning: boolean
  readonly isToolCall: boolean
  /** So far, as the two below. */
  readonly completionTokens: number
  readonly reasoningTokens: number
  readonly ttftMs: number
  /** Tokens a second, with one decimal. */
  readonly instantTokPerSec: number
  /** The beginning of the latest piece. */
  readonly latestPiece: string
  readonly atMs: number
}
