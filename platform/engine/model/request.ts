import { Effect } from 'effect'
import type { AnswerPiece, EngineParts, ModelRequest, ModelRequests } from '../parts.ts'
import { collectAnswer } from './answer.ts'
import { connectionFailure, ModelFailure } from './failure.ts'
import { messagesToWire } from './messages-to-wire.ts'
import { askAlone, isAskedAlone, modelFetch } from './model-fetch.ts'
import { readResponse } from './read-response.ts'
import { toolParameters } from './tool-parameters.ts'
import { bytesPerToken, costOf, estimateTokens, readTokens } from './usage.ts'
import { wellFormed } from './well-formed.ts'

/** Room for the answer when the prompt seems to fill the window: the estimate may be too high. */
const smallestOutput = 256

export function makeModelRequests({ hooks }: Pick<EngineParts, 'hooks'>): ModelRequests {
  const exchange = Effect.fnUntraced(function* (
    request: ModelRequest,
    receive: (piece: AnswerPiece) => void,
    signal: AbortSignal,
  ) {
    const { sessionID, kind, to } = request
    const { body, promptTokens } = requestBody(request)
    const own = yield* buildRequest(to.provider.settings, body, signal)
    const outgoing = { sessionID, kind, body, request: own }
    yield* hooks
      .run('http.request', outgoing, to.provider.id)
      .pipe(Effect.mapError(({ message }) => new ModelFailure({ message, refused: true })))

    // From here on it is this very object: providers keep what they know of a request by it.
    const sent = outgoing.request
    const wasAlone = isAskedAlone(sent.url)
    const response = yield* attempt(() =>
      modelFetch(sent, sent === own ? { body: JSON.stringify(body) } : {}).catch((error) =>
        Promise.reject(connectionFailure(error, sent.signal)),
      ),
    )
    const incoming = { sessionID, kind, request: sent, response }
    yield* hooks.run('http.response', incoming, to.provider.id)

    const collector = collectAnswer(request.messageID, (piece) => signal.aborted || receive(piece))
    yield* attempt(() => readResponse(incoming.response, collector.take, sent.signal)).pipe(
      Effect.mapError((failure) => {
        if (wasAlone || !isCrowded(failure)) return failure
        askAlone(sent.url)
        // Without this status it would count as too long a request.
        return new ModelFailure({ ...failure, message: failure.message, status: 503, crowded: true })
      }),
    )
    const { usage, bytes, ...answer } = yield* attempt(async () => collector.end())
    if (!usage) return { ...answer, contextTokens: promptTokens + Math.ceil(bytes / bytesPerToken) }
    const tokens = readTokens(usage)
    return {
      ...answer,
      usage: { tokens, cost: costOf(tokens, to.model) },
      contextTokens: tokens.input + tokens.output + tokens.reasoning,
    }
  })

  return {
    send: (request, receive) =>
      Effect.suspend(() => {
        const abort = new AbortController()
        return exchange(request, receive, abort.signal).pipe(Effect.onInterrupt(() => Effect.sync(() => abort.abort())))
      }),
  }
}

/**
 * So a server speaks to all whom it is answering when the context that they share is full. Of a request that is too long by
 * itself, the status says that the client is at fault.
 */
const isCrowded = ({ message, status = 500 }: ModelFailure) =>
  status >= 500 && /context size has been exceeded/i.test(message)

function requestBody(request: ModelRequest) {
  const { capabilities, compatibility, id, limit } = request.to.model
  const tools = Object.entries(request.tools).map(([name, { description, input }]) => ({
    type: 'function',
    function: { name, description, parameters: toolParameters(input) },
  }))
  const prompt = {
    messages: messagesToWire(request),
    ...(capabilities.tools && tools.length > 0 && { tools }),
  }
  const promptTokens = estimateTokens(prompt)
  const room = Math.max(smallestOutput, limit.context - promptTokens)
  const body: Readonly<Record<string, unknown>> = wellFormed({
    model: id,
    ...prompt,
    stream: true,
    stream_options: { include_usage: true },
    [compatibility?.maxTokensField ?? 'max_tokens']: Math.min(limit.output, room),
  })
  return { body, promptTokens }
}

const buildRequest = (
  { baseURL, apiKey }: ModelRequest['to']['provider']['settings'],
  body: object,
  signal: AbortSignal,
) =>
  Effect.try({
    try: () =>
      new Request(`${baseURL.replace(/\/+$/, '')}/chat/completions`, {
        method: 'POST',
        headers: {
          'content-type': 'application/json',
          accept: 'text/event-stream',
          authorization: `Bearer ${apiKey}`,
        },
        body: writtenWhenRead(body),
        duplex: 'half',
        signal,
      }),
    catch: (error) => new ModelFailure({ message: `The model can't be asked: ${(error as Error).message}` }),
  })

/**
 * Most plugins make a request of their own from the value. Before them a long conversation isn't turned into a text that
 * nobody reads.
 */
const writtenWhenRead = (body: object) =>
  new ReadableStream<Uint8Array>(
    {
      pull(controller) {
        controller.enqueue(new TextEncoder().encode(JSON.stringify(body)))
        controller.close()
      },
    },
    { highWaterMark: 0 },
  )

/** Whatever isn't a `ModelFailure` is a fault of the program, not of the request. */
const attempt = <A>(run: () => Promise<A>): Effect.Effect<A, ModelFailure> =>
  Effect.tryPromise({ try: run, catch: (error) => error }).pipe(
    Effect.catch((error) => (error instanceof ModelFailure ? Effect.fail(error) : Effect.die(error))),
  )
