import type { Tokens } from '#platform/engine/index.ts'
import type { TurnStats } from '#shared/contracts/turn-stats.ts'
import type { InferenceTelemetry } from '../../host/ipc/telemetry.ts'
import { streamedTime } from '../../inference/kit/build-telemetry.ts'

/** What is noted while a turn runs. Times are those of the monotonic clock, in milliseconds. */
export interface TurnPerfRecord {
  readonly startedAt: number
  /** Arrival of the first and of the latest piece of text or reasoning. */
  firstDeltaAt: number | null
  lastDeltaAt: number | null
  deltas: number
  /** Told before the first word. A request that was stopped has no figures with its name. */
  servedName?: string
  /** The model requests as their provider measured them. Not every provider does. */
  readonly requests: InferenceTelemetry[]
  /** The same requests as the engine counted them. */
  readonly usage: Tokens[]
}

export const newTurnPerfRecord = (now: number): TurnPerfRecord => ({
  startedAt: now,
  firstDeltaAt: null,
  lastDeltaAt: null,
  deltas: 0,
  requests: [],
  usage: [],
})

export function recordTurnDelta(perf: TurnPerfRecord, now: number): void {
  perf.firstDeltaAt ??= now
  perf.lastDeltaAt = now
  perf.deltas += 1
}

/** The figures under an answer. Nothing for a turn in which nothing could be measured. */
export function turnStats(perf: TurnPerfRecord, model: string, now: number): TurnStats | undefined {
  return perf.requests.length > 0 ? measuredStats(perf, model) : observedStats(perf, model, now)
}

function measuredStats(perf: TurnPerfRecord, model: string): TurnStats | undefined {
  const { requests } = perf
  const counted = countedTokens(perf)
  const outputTokens = total(requests, 'completionTokens') || counted.output || perf.deltas
  const ttftMs = Math.round(requests[0]!.prefillMs) || timeToFirstDelta(perf)
  if (outputTokens === 0 && ttftMs === 0) return

  const decodeMs = requests.reduce((sum, { decodeMs }) => sum + Math.max(1, Math.round(decodeMs)), 0)
  const { servedName = perf.servedName } = requests.at(-1)!
  const sized = requests.filter(({ requestRawBytes = 0 }) => requestRawBytes > 0)
  return {
    model,
    ...(servedName && { servedName }),
    ttftMs,
    decodeMs,
    outputTokens,
    tokPerSec: tokensPerSecond(outputTokens, decodeMs, requests.length === 1),
    ...positive({
      reasoningTokens: total(requests, 'reasoningTokens') || counted.reasoning,
      promptTokens: latest(requests, 'promptTokens') || counted.prompt,
      cachedTokens: latest(requests, 'cachedTokens') || counted.cached,
      avgAccept: latest(requests, 'avgAccept'),
      draftK: latest(requests, 'draftK'),
      xmlSkippedTokens: total(requests, 'xmlSkippedTokens'),
      visionTokens: latest(requests, 'visionTokens'),
    }),
    ...(requests.some(({ duzezeActive }) => duzezeActive) && { duzezeActive: true }),
    ...(sized.length > 0 && {
      requestRawBytes: total(sized, 'requestRawBytes'),
      requestWireBytes: sized.reduce(
        (sum, { requestWireBytes, requestRawBytes = 0 }) => sum + (requestWireBytes ?? requestRawBytes),
        0,
      ),
      compressMs: Math.round(total(sized, 'compressMs') * 100) / 100,
    }),
  }
}

/** When the provider measures nothing: by the pieces of text that arrived. */
function observedStats(perf: TurnPerfRecord, model: string, now: number): TurnStats | undefined {
  if (perf.firstDeltaAt === null || perf.lastDeltaAt === null) return
  const { output, reasoning, prompt, cached } = countedTokens(perf)
  const outputTokens = output || perf.deltas
  const { servedName } = perf
  const streamedMs = Math.round(streamedTime(outputTokens, perf.firstDeltaAt, perf.lastDeltaAt) ?? 0)
  const decodeMs = streamedMs || Math.max(1, Math.round(now - perf.startedAt))
  return {
    model,
    ...(servedName && { servedName }),
    ttftMs: timeToFirstDelta(perf),
    decodeMs,
    outputTokens,
    tokPerSec: tokensPerSecond(outputTokens, decodeMs, streamedMs > 0),
    ...positive({ reasoningTokens: reasoning, promptTokens: prompt, cachedTokens: cached }),
  }
}

/** Decoding is timed from the first token on, which therefore doesn't count, unless there were pauses between requests. */
function tokensPerSecond(tokens: number, decodeMs: number, oneStretch: boolean): number {
  const timed = oneStretch && tokens > 1 && decodeMs >= 5 ? tokens - 1 : tokens
  return Math.round((timed / decodeMs) * 10_000) / 10
}

const timeToFirstDelta = ({ firstDeltaAt, startedAt }: TurnPerfRecord) =>
  firstDeltaAt === null ? 0 : Math.round(firstDeltaAt - startedAt)

const countedTokens = ({ usage }: TurnPerfRecord) => ({
  output: usage.reduce((sum, { output, reasoning }) => sum + output + reasoning, 0),
  reasoning: usage.reduce((sum, { reasoning }) => sum + reasoning, 0),
  prompt: usage.findLast(({ input }) => input > 0)?.input ?? 0,
  cached: usage.findLast(({ cache }) => cache.read > 0)?.cache.read ?? 0,
})

type Figure = {
  [Key in keyof InferenceTelemetry]-?: NonNullable<InferenceTelemetry[Key]> extends number ? Key : never
}[keyof InferenceTelemetry]

const total = (requests: readonly InferenceTelemetry[], figure: Figure) =>
  requests.reduce((sum, request) => sum + (request[figure] ?? 0), 0)

/** Zero says that nothing was reported. */
const latest = (requests: readonly InferenceTelemetry[], figure: Figure) =>
  requests.findLast((request) => request[figure])?.[figure]

function positive<Key extends string>(figures: Record<Key, number | undefined>): { [K in Key]?: number } {
  return Object.fromEntries(Object.entries<number | undefined>(figures).filter(([, value]) => value)) as {
    [K in Key]?: number
  }
}
