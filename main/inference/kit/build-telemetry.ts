import type { InferenceTelemetry } from '../../host/ipc/telemetry.ts'
import type { ServerMetrics, UsageCounters } from './usage.ts'

/** When something happened, by the monotonic clock, in milliseconds. */
export interface RequestTimes {
  readonly start: number
  /** Of the answer. Absent for one that came as a whole. */
  readonly firstToken?: number
  readonly lastToken?: number
  readonly end: number
}

/** What is known of a request before its answer has come. */
export type RequestFacts = Pick<
  InferenceTelemetry,
  'modelId' | 'sessionId' | 'servedName' | 'requestRawBytes' | 'requestWireBytes' | 'requestEncoding' | 'compressMs'
>

/** Tokens a second. What seems faster has waited somewhere on its way and came at once. */
const FASTEST_MODEL = 5000

/** For how long tokens came one after the other; undefined when they didn't. */
export function streamedTime(tokens: number, fromMs: number, toMs: number): number | undefined {
  const streamed = toMs - fromMs
  return streamed > 0 && (tokens - 1) / (streamed / 1000) <= FASTEST_MODEL ? streamed : undefined
}

/** What was seen goes before what the server says of itself. */
export function buildInferenceTelemetry(
  usage: UsageCounters,
  times: RequestTimes,
  facts: RequestFacts,
  metrics: ServerMetrics = {},
  isDuzezeActive = false,
): InferenceTelemetry {
  const { start, firstToken, lastToken, end } = times
  const { promptTokens, completionTokens, reasoningTokens } = usage
  const total = Math.max(0, end - start)
  const streamed = firstToken === undefined ? undefined : streamedTime(completionTokens, firstToken, lastToken ?? end)
  const decodeMs = (streamed ?? metrics.decodeMs) || total
  const cached = usage.cachedTokens || metrics.cachedTokens || 0
  const cachedTokens = promptTokens > 0 ? Math.min(cached, promptTokens) : cached
  const { avgAccept, draftK, xmlSkippedTokens, visionTokens } = metrics
  return {
    decodeTokPerSec: rounded(tokensPerSecond(completionTokens, total, streamed, metrics.decodeTokPerSec), 1),
    promptTokens,
    completionTokens,
    reasoningTokens,
    cachedTokens,
    cacheHitRate: promptTokens > 0 ? rounded(cachedTokens / promptTokens, 4) : 0,
    prefillMs: Math.round(
      firstToken === undefined ? (metrics.ttftMs ?? metrics.prefillMs ?? 0) : Math.max(0, firstToken - start),
    ),
    decodeMs: Math.max(1, Math.round(decodeMs)),
    elapsedMs: Math.max(1, Math.round(total)),
    duzezeActive: metrics.mtpActive ?? metrics.duzezeActive ?? isDuzezeActive,
    costUsd: 0,
    atMs: Date.now(),
    ...known({ ...facts, avgAccept, draftK, xmlSkippedTokens, visionTokens }),
  }
}

/** The first token isn't timed: the clock starts with it. */
function tokensPerSecond(tokens: number, totalMs: number, streamedMs = 0, measured = 0): number {
  if (tokens > 1 && streamedMs >= 5) return (tokens - 1) / (streamedMs / 1000)
  return measured || tokens / Math.max(0.001, totalMs / 1000)
}

function known<Facts extends object>(facts: Facts): Facts {
  return Object.fromEntries(Object.entries(facts).filter(([, value]) => value !== undefined)) as Facts
}

export function rounded(value: number, digits: number): number {
  return Math.round(value * 10 ** digits) / 10 ** digits
}
