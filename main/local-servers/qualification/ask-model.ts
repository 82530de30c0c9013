/*
 * Puts questions to the chat endpoint of a tested server and turns the answers into text, tool
 * calls and speeds. Both kinds of question run under the time that is left until the server's one
 * deadline, so a slow one leaves less for the next, and their failures come out as
 * `ModelQualificationError`. The speed test reads a stream line by line, or a whole JSON answer if
 * the server sends one, and fills the gaps in the server's own figures from the local clock.
 */
import { createInterface } from 'node:readline'
import { Readable } from 'node:stream'
import type { ReadableStream } from 'node:stream/web'
import { type JsonRecord, listOf, numberOf, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { isEventStream } from '../protocol/response-body.ts'
import { ModelQualificationError } from './qualification-error.ts'

/** A server whose model is tested, and the moment (of `performance.now`) at which the test has to be over. */
export interface TestedServer {
  /** Ends in `/v1`. */
  readonly v1Url: string
  /**
   * Called as a plain function, without its object, so it must not rely on `this`.
   */
  readonly fetch: typeof fetch
  readonly deadline: number
}

/** The same question gets the same answer. */
const repeatable = { temperature: 0, seed: 7 }

/**
 * Negative once the deadline has passed.
 */
export const timeLeft = ({ deadline }: TestedServer) => deadline - performance.now()

/** Ends a request that takes longer with `lateMessage`. */
export async function runWithinDeadline<Answer>(
  ms: number,
  lateMessage: string,
  request: (signal: AbortSignal) => Promise<Answer>,
): Promise<Answer> {
  // With no time left the request isn't even begun.
  if (ms <= 0) throw new ModelQualificationError(lateMessage)
  // Rounded up to whole milliseconds, so that 0.4 gives 1 and not 0. The request has to hand this
  // signal on, or nothing stops it.
  const late = AbortSignal.timeout(Math.ceil(ms))
  try {
    // Without `await` a rejection would slip past the catch below.
    return await request(late)
  } catch (cause) {
    // An abort may surface as various errors, so the signal decides which message is given. The
    // first error stays as the cause.
    throw new ModelQualificationError(late.aborted ? lateMessage : messageOf(cause), { cause })
  }
}

export function postJson({ fetch }: TestedServer, url: string, body: object, signal: AbortSignal): Promise<Response> {
  const headers = { 'content-type': 'application/json' }
  // `repeatable` comes last and wins over a temperature or seed in the body.
  return fetch(url, { method: 'POST', headers, body: JSON.stringify({ ...body, ...repeatable }), signal })
}

export interface ModelAnswer {
  readonly content: string
  /** Calls that the server itself has recognised. */
  readonly toolCalls: readonly ModelToolCall[]
  /** To the first token, or to the end when the server doesn't say. */
  readonly ttftMs: number
}

export interface ModelToolCall {
  readonly id: string
  readonly name: string
  /**
   * A text from the server is kept unparsed, so it need not be valid JSON.
   */
  readonly argumentsJson: string
}

/** Asks the model something and waits for the whole answer. */
export function runChatProbe(server: TestedServer, question: object): Promise<ModelAnswer> {
  const start = performance.now()
  return runWithinDeadline(timeLeft(server), 'Qualification deadline exceeded (90s budget).', async (signal) => {
    const response = await ask(server, { ...question, stream: false }, signal)
    const answer = recordOf(await response.json())
    const message = recordOf(recordOf(listOf(answer?.choices, recordOf)[0])?.message)
    return {
      content: textOf(message?.content) ?? '',
      toolCalls: readToolCalls(message?.tool_calls),
      ttftMs: numberOf(recordOf(answer?.quorlix_metrics)?.ttft_ms) ?? Math.max(0.1, performance.now() - start),
    }
  })
}

async function ask(server: TestedServer, question: object, signal: AbortSignal): Promise<Response> {
  const response = await postJson(server, `${server.v1Url}/chat/completions`, question, signal)
  if (response.ok) return response
  // If the body can't be read, the status is still reported.
  const reason = await response.text().catch(() => '')
  throw new Error(`HTTP ${response.status}: ${reason.slice(0, 200)}`)
}

const readToolCalls = (told: unknown): ModelToolCall[] =>
  listOf(told, recordOf).flatMap((call, index) => {
    // Missing arguments become `{}`, so a call without parameters still has JSON to parse.
    const { name, arguments: input = {} } = recordOf(call.function) ?? {}
    // Made from the position in the list, so the second call without an id is `call_2`, even if
    // the first is dropped for want of a name.
    const id = textOf(call.id) ?? `call_${index + 1}`
    return textOf(name) ? [{ id, name: `${name}`, argumentsJson: textOf(input) ?? JSON.stringify(input) }] : []
  })

export interface ModelSpeed {
  readonly warmTtftMs: number
  readonly prefillTokPerSec: number
  readonly decodeTokPerSec: number
}

/** Lets the model write a few tokens and measures how fast they come. */
export function runThroughputBenchmark(server: TestedServer, modelId: string): Promise<ModelSpeed> {
  const start = performance.now()
  return runWithinDeadline(timeLeft(server), 'Qualification deadline exceeded before P6 benchmark.', async (signal) => {
    const response = await ask(server, { ...counting, model: modelId }, signal)
    // A server may ignore `stream` and answer as a whole. Then no first token is seen, and its
    // time is a share of the total: 2000 ms without any figures give 500 ms to the prompt and 16
    // tokens in 1.5 s, or 10.67 per second.
    const measured =
      response.body && isEventStream(response)
        ? await readStream(response.body, start)
        : { prefillShare: 0.25, countedTokens: 16, told: [recordOf(await response.json()) ?? {}] }
    // Taken after the body has been read to its end, so it covers the whole answer.
    return speedOf({ ...measured, elapsedMs: Math.max(1, performance.now() - start) })
  })
}

const counting = {
  messages: [
    { role: 'system', content: 'You are a deterministic coding engine benchmark responder.' },
    { role: 'user', content: 'Count integers from 1 to 16 separated by single spaces.' },
  ],
  max_tokens: 64,
  chat_template_kwargs: { enable_thinking: false },
  stream: true,
}

interface Measured {
  /** How much of the time reading the prompt is thought to take when nobody has measured it. */
  readonly prefillShare: number
  /**
   * Missing when the answer came whole or no event brought text.
   */
  readonly firstTokenMs?: number
  readonly countedTokens: number
  /** Records in which the server may tell figures of its own. */
  readonly told: readonly JsonRecord[]
}

async function readStream(body: ReadableStream, start: number): Promise<Measured> {
  const told: JsonRecord[] = []
  let firstTokenMs: number | undefined
  let countedTokens = 0
  // Network chunks may end inside an event; reading by lines puts it together again.
  for await (const line of createInterface({ input: Readable.fromWeb(body) })) {
    const event = line.startsWith('data:') ? parseRecord(line.slice(5)) : undefined
    if (!event) continue
    const delta = recordOf(listOf(event.choices, recordOf)[0]?.delta)
    // Events that bring only a role or an empty text don't count. Thoughts do, as they take time
    // to write too.
    if (delta?.content || delta?.reasoning_content) {
      firstTokenMs ??= Math.max(0.1, performance.now() - start)
      // Counts events, not tokens, so it only stands in when the server tells no usage.
      countedTokens += 1
    }
    // Stands apart from the check for text, because figures may come in an event that has none.
    if (event.usage || event.quorlix_metrics) told.push(event)
  }
  return { prefillShare: 0.3, firstTokenMs, countedTokens: Math.max(1, countedTokens), told }
}

/** What the server tells goes before what was measured here. */
function speedOf({ prefillShare, firstTokenMs, countedTokens, told, elapsedMs }: Measured & { elapsedMs: number }) {
  // The last figure above zero wins; a zero counts as not told.
  const figure = (group: 'usage' | 'quorlix_metrics', name: string) =>
    told.map((record) => numberOf(recordOf(record[group])?.[name]) ?? 0).findLast((value) => value > 0)
  // The lower bound keeps a span of zero, as when all text comes at once, from dividing by zero.
  const perSecond = (tokens: number, ms: number) => tokens / Math.max(0.001, ms / 1000)
  const ttftMs = figure('quorlix_metrics', 'ttft_ms') ?? firstTokenMs ?? Math.max(0.5, elapsedMs * prefillShare)
  const prompt = figure('usage', 'prompt_tokens') ?? 24
  const completion = figure('usage', 'completion_tokens') ?? countedTokens
  // Writing is timed from the first token seen here, even if the server tells its own `ttft_ms`,
  // because `elapsedMs` is from the same clock. A first token at 200 ms of 1200 and 50 tokens give
  // 50 per second.
  return {
    warmTtftMs: rounded(ttftMs),
    prefillTokPerSec: rounded(figure('quorlix_metrics', 'prefill_tps') ?? perSecond(prompt, ttftMs)),
    decodeTokPerSec: rounded(
      figure('quorlix_metrics', 'decode_tps') ?? perSecond(completion, elapsedMs - (firstTokenMs ?? ttftMs)),
    ),
  }
}

/** With two decimals. */
export const rounded = (value: number): number => Math.round(value * 100) / 100
