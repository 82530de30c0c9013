/*
 * Sends a prompt to the chat completions endpoint and reports the answer as news: pieces of text,
 * then a summary or a failure. For each run `completion` makes a `Meter` and picks `askWhole` or
 * `askInPieces`; both hand what they decode to `meter.read`, which counts it and emits its text.
 * The last message comes from `Effect.match` once the request is over, so a failure can still
 * follow text that has already been shown.
 */
import { Effect, Option, Schema } from 'effect'
import { subscription, type Tagged, tagged } from '#platform/page/index.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { extractErrorText } from '../base/error-text.ts'
import { formatUsdMicros } from '../base/format.ts'
import { askFor } from '../cloud/client/ask-for.ts'
import { eventTexts } from '../cloud/client/queries/event-stream.ts'
import type { MeshPrivacyTier } from '../cloud/contract/mesh-records.ts'
import { HttpJsonError } from '../cloud/http-json.ts'
import { estimateTokenCost } from '../cloud/records/token-cost.ts'
import { hasDesktopBridge } from '../host-bridge/host-kind.ts'
import { reasonOf } from './commands.ts'
import { ChatCompletionChunk } from './records.ts'

export interface CompletionRequest {
  /** Tells two runs of the same prompt apart. */
  readonly id: string
  readonly model: string
  readonly tier: MeshPrivacyTier
  readonly temperature: number
  readonly maxTokens: number
  readonly prompt: string
}

/**
 * The keys become the `_tag` of the messages, and the fields stand beside it.
 */
interface News {
  ReceivedPgDelta: { readonly text: string; readonly tokensPerSecond: number }
  CompletedPgStream: { readonly summary: string }
  FailedPgStream: { readonly reason: string }
}
export type CompletionNews = Tagged<News>
const News = tagged<News>()

/** The name by which the network finds a model on computers that are secured well enough. */
export const modelOnTier = ({ model, tier }: Pick<CompletionRequest, 'model' | 'tier'>): string =>
  tier === 'auto' ? model : `${model}@tier:${tier}`

const path = '/api/v1/chat/completions'

/**
 * The rest, `request`, still holds the run's `id`, but only model and tier are taken from it, so
 * the id isn't sent.
 */
const bodyOf = ({ temperature, maxTokens, prompt, ...request }: CompletionRequest) => ({
  model: modelOnTier(request),
  temperature,
  max_tokens: maxTokens,
  messages: [{ role: 'user', content: prompt }],
})

/** A model answers a prompt. In a program of the desktop the answer comes in one piece, on the web as it grows. */
export const completion = subscription<CompletionNews, CompletionRequest>('mesh/Completion', (emit, request) => {
  // The clock starts with the meter, so the wait for the first piece lowers the speed.
  const meter = new Meter(request)
  const asked = hasDesktopBridge() ? askWhole(request, meter, emit) : askInPieces(request, meter, emit)
  return Effect.match(asked, {
    onSuccess: () => emit(meter.end()),
    onFailure: (error) =>
      emit(News.FailedPgStream({ reason: reasonOf(error, 'Playground completion failed', 'plain') })),
  })
})

type Emit = (news: CompletionNews) => void

const askWhole = (request: CompletionRequest, meter: Meter, emit: Emit) =>
  Effect.map(askFor(ChatCompletionChunk, 'POST', path, { ...bodyOf(request), stream: false }), (answer) =>
    meter.read(answer, emit),
  )

const askInPieces = (request: CompletionRequest, meter: Meter, emit: Emit) =>
  Effect.tryPromise({
    // The signal aborts the request when the effect is interrupted, so a run that is given up
    // stops loading.
    async try(signal) {
      const response = await fetch(path, {
        method: 'POST',
        credentials: 'same-origin',
        headers: {
          accept: 'text/event-stream, application/json',
          'content-type': 'application/json',
          ...(request.tier !== 'auto' && { 'x-vantrel-min-tier': request.tier }),
        },
        body: JSON.stringify({ ...bodyOf(request), stream: true, stream_options: { include_usage: true } }),
        signal,
      })
      const { body, headers, ok, status } = response
      if (!ok) throw new HttpJsonError({ message: `HTTP ${status}`, status, body: await response.text() })
      // A server may answer with one piece of JSON although a stream was asked for.
      if (headers.get('content-type')?.toLowerCase().includes('application/json')) {
        const whole = Option.getOrNull(decode(await response.text()))
        // Here an unreadable answer is an error, while in the stream unreadable texts are skipped.
        // With status 200, `reasonOf` logs it and shows the general text.
        if (!whole) throw new HttpJsonError({ message: 'The answer has another form', status })
        meter.read(whole, emit)
      } else if (body) {
        for await (const text of eventTexts(closed(body))) {
          // Between the pieces stand texts of other kinds.
          const piece = Option.getOrNull(decode(text))
          // Has to come before the reading, or the run would end with a summary. A plain `Error`
          // gets status 0 below, so `reasonOf` doesn't take it for an unreadable answer.
          if (piece?.error) throw new Error(extractErrorText(text))
          if (piece) meter.read(piece, emit)
        }
      }
    },
    catch: (error) =>
      error instanceof HttpJsonError ? error : new HttpJsonError({ message: messageOf(error), status: 0 }),
  })

/**
 * Gives an empty Option instead of throwing, both for broken JSON and for another shape.
 */
const decode = Schema.decodeUnknownOption(Schema.fromJsonString(ChatCompletionChunk))

/** Not every server ends its last event. */
async function* closed(parts: AsyncIterable<Uint8Array<ArrayBuffer>>) {
  yield* parts
  // A blank line ends an event in this format, and two line breaks make one even after an
  // unfinished line.
  yield new TextEncoder().encode('\n\n')
}

const CHARACTERS_OF_A_TOKEN = 4
/**
 * Rounded up: 5 characters count as 2 tokens, none as 0.
 */
const tokensIn = (characters: number) => Math.ceil(characters / CHARACTERS_OF_A_TOKEN)

/** Counts what an answer has taken so far. Until the model tells, tokens are guessed by the length of the text. */
class Meter {
  readonly #begunAt = performance.now()
  #model: string
  #readTokens: number
  /**
   * What the model itself has told; 0 until then.
   */
  #writtenTokens = 0
  #characters = 0

  constructor({ model, prompt }: CompletionRequest) {
    this.#model = model
    this.#readTokens = tokensIn(prompt.length)
  }

  /**
   * Usage holds totals, so it replaces the earlier numbers, while characters are added up. All
   * counts are taken before the early return, because a chunk may bring usage without text.
   */
  read({ model, choices, usage }: ChatCompletionChunk, emit: Emit): void {
    this.#model = model || this.#model
    this.#readTokens = usage?.prompt_tokens ?? this.#readTokens
    this.#writtenTokens = usage?.completion_tokens ?? this.#writtenTokens
    // A whole answer has its text in `message`, a streamed piece in `delta`.
    const text = choices?.[0]?.message?.content ?? choices?.[0]?.delta?.content
    if (!text) return
    this.#characters += text.length
    emit(News.ReceivedPgDelta({ text, tokensPerSecond: this.#tokensPerSecond() }))
  }

  end(): CompletionNews {
    const cost = estimateTokenCost(this.#model, this.#readTokens, this.#tokens())
    return News.CompletedPgStream({ summary: `${this.#tokensPerSecond()} tok/s, ${formatUsdMicros(cost)}` })
  }

  #tokens() {
    // The larger number wins: 40 characters count as 10 tokens, even if the model has told only 7
    // so far.
    return Math.max(this.#writtenTokens, tokensIn(this.#characters))
  }

  #tokensPerSecond() {
    // The lower limit prevents a division by zero and absurd speeds: 10 tokens that arrive at once
    // show as 200 a second.
    const seconds = Math.max((performance.now() - this.#begunAt) / 1000, 0.05)
    return Math.round(this.#tokens() / seconds)
  }
}
