/*
 * Reads along while the body of an answer passes to its receiver unchanged, and reports its tokens
 * and speed. An event stream is cut into lines and a whole JSON completion is gathered up to a
 * limit; both feed one `AnswerMeter`. The meter counts pieces, keeps the provider's latest
 * figures, tells progress at intervals and makes at most one final record. Figures have to reach
 * it before `end`, since nothing is reported after that.
 */
import { type JsonRecord, parseRecord } from '#shared/json/fields.ts'
import type { InferenceTelemetry, StreamProgress } from '../../host/ipc/telemetry.ts'
import { filterText, isEventStream, type TextFilter } from '../../local-servers/protocol/response-body.ts'
import { buildInferenceTelemetry, type RequestFacts, rounded } from './build-telemetry.ts'
import { tell } from './callbacks.ts'
import { type ChunkPattern, classifyStreamDelta, deltaLike, patternOf, type StreamDelta } from './stream-delta.ts'
import { extractServerMetrics, extractUsageCounters, type ServerMetrics, type UsageCounters } from './usage.ts'

export interface StreamTelemetryOptions extends RequestFacts {
  readonly startPerfMs: number
  readonly isDuzezeActive?: boolean
  readonly onTelemetry?: (request: InferenceTelemetry) => void
  readonly onStreamProgress?: (progress: StreamProgress) => void
  /** Without figures of the provider, those that were counted are told. */
  readonly emitFallbackWithoutUsage?: boolean
}

const progressPauseMs = 75
/** An answer that comes as a whole is read up to this many characters. */
const MAX_JSON_TELEMETRY_BUFFER = 4_194_304

/** Measures an answer as it passes. */
export function captureStreamTelemetry(response: Response, options: StreamTelemetryOptions): Response {
  // A refusal holds no answer to measure and passes as it is.
  if (!response.ok) return response
  const meter = new AnswerMeter(options)
  return filterText(response, isEventStream(response) ? streamWatcher(meter) : completionWatcher(meter))
}

function streamWatcher(meter: AnswerMeter): TextFilter {
  let begun = ''
  let pattern: ChunkPattern | undefined
  const takeLine = (line: string) => {
    // The quick way skips `takeFigures` as well: whatever stands around the words was read when
    // the pattern's own line was parsed.
    const alike = pattern && deltaLike(pattern, line)
    if (alike) return meter.count(alike)
    // Trimming also takes off the carriage return of a line that ends in CRLF.
    const field = line.trim()
    if (!field.startsWith('data:')) return
    const data = field.slice(5).trim()
    if (data === '[DONE]') return meter.end()
    const chunk = parseRecord(data) ?? {}
    meter.takeFigures(chunk)
    const delta = classifyStreamDelta(chunk)
    if (!delta) return
    meter.count(delta)
    // Set anew after each parsed delta, even to undefined. A tool call, for one, has a fixed piece
    // that normally doesn't stand in its line, so the next line is parsed again.
    pattern = patternOf(line, delta)
  }
  return {
    take(text) {
      let start = 0
      // A line may be spread over several texts. After `data: {"a` comes `":1}` with a line break:
      // the two are joined into one line, and `begun` is emptied so that it isn't put before the
      // next one too.
      for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', start)) {
        takeLine(begun + text.slice(start, end))
        begun = ''
        start = end + 1
      }
      begun += text.slice(start)
      return text
    },
    stop() {
      // The last line may have come without a line break and would otherwise be lost.
      takeLine(begun)
      meter.end()
    },
  }
}

function completionWatcher(meter: AnswerMeter): TextFilter {
  let body: string | null = ''
  return {
    take(text) {
      // Null means that the body was too long. It stays null, so that later texts, however short,
      // aren't taken for the beginning of a body.
      if (body !== null) body = body.length + text.length > MAX_JSON_TELEMETRY_BUFFER ? null : body + text
      return text
    },
    stop() {
      meter.takeFigures(parseRecord(body ?? '') ?? {})
      meter.end()
    },
  }
}

class AnswerMeter {
  readonly #options: StreamTelemetryOptions
  #usage: UsageCounters | null = null
  #metrics: ServerMetrics | null = null
  #completionTokens = 0
  #reasoningTokens = 0
  #firstToken: number | undefined
  #lastToken: number | undefined
  /**
   * Lets the very first piece be told at once, whatever the clock says.
   */
  #toldAt = Number.NEGATIVE_INFINITY
  #hasEnded = false

  constructor(options: StreamTelemetryOptions) {
    this.#options = options
  }

  /** What the provider says itself of an answer or a part of it. */
  takeFigures(payload: JsonRecord): void {
    this.#metrics = extractServerMetrics(payload) ?? this.#metrics
    const usage = extractUsageCounters(payload)
    if (usage) {
      this.#usage = usage
      // The running count doesn't fall back. If 30 pieces were counted and the provider says 20,
      // progress goes on from 30, while the final record takes the 20.
      this.#completionTokens = Math.max(this.#completionTokens, usage.completionTokens)
      this.#reasoningTokens = Math.max(this.#reasoningTokens, usage.reasoningTokens)
    }
  }

  count(delta: StreamDelta): void {
    // One delta counts as one token, however long its text is, so this is an estimate until the
    // provider's figures come.
    this.#completionTokens += 1
    if (delta.isReasoning) this.#reasoningTokens += 1
    this.#lastToken = performance.now()
    this.#firstToken ??= this.#lastToken
    this.#tellProgress(delta, this.#firstToken, this.#lastToken)
  }

  #tellProgress({ isReasoning, isToolCall, piece }: StreamDelta, firstToken: number, now: number) {
    if (now - this.#toldAt < progressPauseMs) return
    const { onStreamProgress, startPerfMs, modelId, sessionId } = this.#options
    if (!onStreamProgress) return
    this.#toldAt = now
    // The floor of 10 ms avoids dividing by zero at the first token, where the speed is (1 - 1) /
    // 0.01 = 0. Eleven tokens within one second give 10.
    const seconds = Math.max(0.01, (now - firstToken) / 1000)
    const progress = {
      ...(modelId && { modelId }),
      ...(sessionId && { sessionId }),
      isReasoning,
      isToolCall,
      completionTokens: this.#completionTokens,
      reasoningTokens: this.#reasoningTokens,
      ttftMs: Math.round(firstToken - startPerfMs),
      instantTokPerSec: rounded((this.#completionTokens - 1) / seconds, 1),
      latestPiece: piece,
      atMs: Date.now(),
    }
    tell(() => onStreamProgress(progress))
  }

  end(): void {
    // Both `[DONE]` and the end of the body lead here; the first call makes the record.
    if (this.#hasEnded) return
    this.#hasEnded = true
    const usage = this.#usage ?? this.#counted()
    if (!usage) return
    // The listeners and switches are taken out so that `facts` holds the rest, which describes the
    // request.
    const { startPerfMs, onTelemetry, isDuzezeActive, onStreamProgress, emitFallbackWithoutUsage, ...facts } =
      this.#options
    const times = {
      start: startPerfMs,
      firstToken: this.#firstToken,
      lastToken: this.#lastToken,
      end: performance.now(),
    }
    const telemetry = buildInferenceTelemetry(usage, times, facts, this.#metrics ?? {}, isDuzezeActive)
    tell(() => onTelemetry?.(telemetry))
  }

  /**
   * Stands in for missing usage only if that was asked for and a piece or server metrics were
   * seen. The prompt can't be counted from the answer, so it is told as 0.
   */
  #counted(): UsageCounters | null {
    const hasSeen = this.#firstToken !== undefined || this.#metrics !== null
    if (!this.#options.emitFallbackWithoutUsage || !hasSeen) return null
    const [completionTokens, reasoningTokens] = [this.#completionTokens, this.#reasoningTokens]
    return { promptTokens: 0, cachedTokens: 0, completionTokens, reasoningTokens }
  }
}
