import { type JsonRecord, listOf, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { filterText, isEventStream, type TextFilter } from '../../local-servers/protocol/response-body.ts'
import type { InferenceTelemetry, StreamProgress } from '../telemetry.ts'
import { buildInferenceTelemetry, type RequestFacts, rounded } from './build-telemetry.ts'
import { tell } from './callbacks.ts'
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
  if (!response.ok) return response
  const meter = new AnswerMeter(options)
  return filterText(response, isEventStream(response) ? streamWatcher(meter) : completionWatcher(meter))
}

function streamWatcher(meter: AnswerMeter): TextFilter {
  let begun = ''
  const takeLine = (line: string) => {
    if (!line.startsWith('data:')) return
    const data = line.slice(5).trim()
    if (data === '[DONE]') meter.end()
    else meter.take(parseRecord(data) ?? {})
  }
  return {
    take(text) {
      const lines = (begun + text).split('\n')
      begun = lines.pop()!
      for (const line of lines) takeLine(line.trim())
      return text
    },
    stop() {
      takeLine(begun.trim())
      meter.end()
    },
  }
}

function completionWatcher(meter: AnswerMeter): TextFilter {
  let body: string | null = ''
  return {
    take(text) {
      if (body !== null) body = body.length + text.length > MAX_JSON_TELEMETRY_BUFFER ? null : body + text
      return text
    },
    stop() {
      meter.take(parseRecord(body ?? '') ?? {})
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
  #toldAt = Number.NEGATIVE_INFINITY
  #hasEnded = false

  constructor(options: StreamTelemetryOptions) {
    this.#options = options
  }

  take(payload: JsonRecord): void {
    this.#metrics = extractServerMetrics(payload) ?? this.#metrics
    const usage = extractUsageCounters(payload)
    if (usage) {
      this.#usage = usage
      this.#completionTokens = Math.max(this.#completionTokens, usage.completionTokens)
      this.#reasoningTokens = Math.max(this.#reasoningTokens, usage.reasoningTokens)
    }
    const delta = classifyStreamDelta(payload)
    if (!delta) return
    this.#completionTokens += 1
    if (delta.isReasoning) this.#reasoningTokens += 1
    this.#lastToken = performance.now()
    this.#firstToken ??= this.#lastToken
    this.#tellProgress(delta, this.#firstToken, this.#lastToken)
  }

  #tellProgress({ isReasoning, isToolCall, piece }: StreamDelta, firstToken: number, now: number) {
    const { onStreamProgress, startPerfMs, modelId, sessionId } = this.#options
    if (!onStreamProgress || now - this.#toldAt < progressPauseMs) return
    this.#toldAt = now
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
    if (this.#hasEnded) return
    this.#hasEnded = true
    const usage = this.#usage ?? this.#counted()
    if (!usage) return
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

  #counted(): UsageCounters | null {
    const hasSeen = this.#firstToken !== undefined || this.#metrics !== null
    if (!this.#options.emitFallbackWithoutUsage || !hasSeen) return null
    const [completionTokens, reasoningTokens] = [this.#completionTokens, this.#reasoningTokens]
    return { promptTokens: 0, cachedTokens: 0, completionTokens, reasoningTokens }
  }
}

export interface StreamDelta {
  readonly isReasoning: boolean
  readonly isToolCall: boolean
  /** The beginning of what came. */
  readonly piece: string
}

/** What a chunk brings, in either of the two formats that providers speak. Null when it's nothing of the answer. */
export function classifyStreamDelta(event: JsonRecord): StreamDelta | null {
  const typed = classifyTypedEvent(textOf(event.type), textOf(event.delta))
  if (typed) return typed
  const [choice] = listOf(event.choices, recordOf)
  const { reasoning_content, reasoning, tool_calls, content } = recordOf(choice?.delta) ?? {}
  const thought = textOf(reasoning_content) || textOf(reasoning)
  if (thought) return reasoningDelta(thought)
  if (Array.isArray(tool_calls) && tool_calls.length > 0) return toolCallDelta
  const text = textOf(content)
  return text ? textDelta(text) : null
}

function classifyTypedEvent(type: string | undefined, delta: string | undefined): StreamDelta | null {
  switch (type) {
    case 'response.reasoning_summary_text.delta':
    case 'response.reasoning_text.delta':
      return delta ? reasoningDelta(delta) : null
    case 'response.output_text.delta':
      return delta ? textDelta(delta) : null
    case 'response.function_call_arguments.delta':
    case 'response.function_call_arguments.done':
      return toolCallDelta
    default:
      return null
  }
}

const pieceLength = 20
const toolCallDelta: StreamDelta = { isReasoning: false, isToolCall: true, piece: '<tool_call>' }
const textDelta = (text: string) => ({ isReasoning: false, isToolCall: false, piece: text.slice(0, pieceLength) })
const reasoningDelta = (text: string) => ({ ...textDelta(text), isReasoning: true })
