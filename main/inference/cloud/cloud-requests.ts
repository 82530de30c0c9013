/*
 * Sends the engine's requests to the cloud and mends refusals before the engine sees them.
 * `prepare` finds the account's header, writes the body, possibly in a thread and compressed, and
 * files what it sent under the new `Request`; `receive` looks that up, lets `#repair` send again
 * where it helps, and wraps a good answer for cancelling, signatures and telemetry. Both work on
 * the same `SentRequest`, so a new header or a plain body holds for the steps that follow.
 * Endpoints that refuse compression are remembered for as long as the object lives.
 */
import { engineNames, modelFetch, type SessionHooks } from '#platform/engine/index.ts'
import { textLength } from '#platform/engine/store/json-in-pieces.ts'
import { isLoopbackHost } from '#shared/net/loopback.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { runInThread } from '../../base/thread.ts'
import type { AnswerGuard, ProviderCallbacks } from '../kit/callbacks.ts'
import { createPreemption, type PreemptibleRequest, wrapPreemptibleStream } from '../kit/preemptible-stream.ts'
import { captureStreamTelemetry } from '../kit/stream-telemetry.ts'
import { withoutKey } from '../kit/tracked-fetch.ts'
import { buildUpstreamHeaders } from '../kit/upstream-headers.ts'
import { type CompressedBody, isCompressionRejected, plainBody, readBody } from './compress-body.ts'
import { resolveCloudInferenceUrl } from './inference-url.ts'
import { isMalformedMediaRejection } from './media/sanitize-media.ts'
import { withoutMedia, writeBody } from './prepare-body.ts'
import { markThoughtSignatures } from './signatures/response-signatures.ts'
import { normalizeSignatureModelId, type SignatureWriter } from './signatures/signature.ts'
import { isVertexEndpoint, mapReasoningEffortToThinkingLevel } from './vertex-request.ts'

export interface CloudRequestOptions
  extends AnswerGuard,
    Pick<ProviderCallbacks, 'onTelemetry' | 'registerActiveStreamCanceller'> {
  readonly getApiOrigin: () => string
  /** When inference is elsewhere. */
  readonly getInferenceUrl?: () => string | undefined
  /** Of the account that is signed in. */
  readonly getAuthHeader: () => string | null
  /** Asks the account for a header that is still good; with `force` for another one. */
  readonly refreshAuthHeader?: (options: { readonly force: boolean }) => Promise<string | null>
  /** False for an endpoint that anybody may use. */
  readonly requireAuth?: boolean
  readonly onAuthLost?: (loss: { readonly status: 401; readonly reason: AuthLoss; readonly sessionId: string }) => void
  /** By default large requests are compressed, unless they stay on this computer. */
  readonly enableRequestCompression?: boolean
}

/**
 * `refresh_failed`: no new header could be had. `retry_unauthorized`: there was one, and it was
 * refused too. `unauthorized`: there is no way to ask for one.
 */
export type AuthLoss = 'refresh_failed' | 'retry_unauthorized' | 'unauthorized'

/** What is kept of a request until its answer comes. Whatever is sent again is noted here. */
interface SentRequest {
  readonly url: string
  /**
   * For a request of a turn this is the signal of `running`. Whatever is sent again uses it too,
   * so one cancel ends whichever sending is under way.
   */
  readonly signal: AbortSignal
  readonly sessionId: string
  readonly writer: SignatureWriter
  /**
   * Taken after the body has been written, so it leaves out the time for compression, which is
   * told separately as `compressMs`.
   */
  readonly startPerfMs: number
  /** Absent for what is asked beside a turn, such as a title. */
  readonly running?: PreemptibleRequest
  /**
   * Without the headers on encoding, which `wireRequest` adds for each sending. A renewed session
   * puts its authorization here.
   */
  readonly headers: Headers
  /**
   * What was sent last. `sendPlain` replaces it, and telemetry then tells the size and encoding of
   * the request that was really answered.
   */
  sent: CompressedBody
}

/** In characters. To check the media of a longer request, write and compress it would hold up every window. */
const longBody = 1_000_000
const inThread = runInThread<typeof import('./prepare-body.ts')>(new URL('./prepare-body.ts', import.meta.url), {
  isKept: true,
})

const sessionExpired = 'Your session expired. Log in again.'
const noCredits = 'No credits left. Add some in Mesh, under Credits.'

/** Sends requests to the cloud, and repairs those that it refuses for a reason that can be put right. */
export class CloudRequests {
  readonly #options: CloudRequestOptions
  readonly #preemptible: ReturnType<typeof createPreemption>
  /**
   * Keyed by the request object that the engine hands back with the answer. The keys are held
   * weakly, so a request that gets no answer leaves nothing behind.
   */
  readonly #requests = new WeakMap<Request, SentRequest>()
  /** Endpoints that can't read compressed requests. */
  readonly #plainOnly = new Set<string>()

  constructor(options: CloudRequestOptions) {
    this.#options = options
    this.#preemptible = createPreemption(options.registerActiveStreamCanceller)
  }

  async prepare(event: SessionHooks['http.request']): Promise<void> {
    const { body, kind, sessionID: sessionId, request } = event
    const { getApiOrigin, getInferenceUrl } = this.#options
    // First of all, so that without an account no body is written and the turn fails before
    // anything goes out.
    const apiKey = await this.#authorize(sessionId)
    const url = resolveCloudInferenceUrl(getApiOrigin(), getInferenceUrl?.())
    // A body of exactly 1,000,000 characters is still written here; one more sends it to the
    // thread.
    const sent = await (textLength(body) > longBody ? writeInThread : writeBody)(body, url, this.#mayCompress(url))
    // The person may have stopped the turn during the awaits above. This has to come before the
    // canceller is registered, or one would stay behind for a request that isn't sent.
    request.signal.throwIfAborted()

    // Requests of any other kind run beside the turn and get no canceller, so steering doesn't end
    // them.
    const running = kind === 'primary' ? this.#preemptible(sessionId, request.signal) : undefined
    const outgoing: SentRequest = {
      url,
      signal: running?.signal ?? request.signal,
      sessionId,
      writer: {
        modelId: normalizeSignatureModelId(body.model),
        thinkingLevel: mapReasoningEffortToThinkingLevel(body.reasoning_effort) ?? 'MEDIUM',
      },
      startPerfMs: performance.now(),
      running,
      headers: buildUpstreamHeaders(request.headers, {
        stripAuthorization: true,
        apiKey,
        clientHeader: engineNames.clientID,
      }),
      sent,
    }
    event.request = new Request(url, wireRequest(outgoing))
    this.#requests.set(event.request, outgoing)
  }

  async receive(event: SessionHooks['http.response']): Promise<void> {
    const request = this.#requests.get(event.request)
    // Not one that `prepare` has filed, so its answer stays as it came.
    if (!request) return
    const { onTelemetry, guardAnswer } = this.#options
    const { running, sessionId, writer, startPerfMs } = request
    const answer = await this.#repair(request, event.response)
    if (!answer.ok) {
      // A failed answer isn't wrapped by `wrapPreemptibleStream`, so its canceller has to be
      // withdrawn here.
      running?.end()
      // Uses the header that was sent last: after a renewal that is the new one, which the refusal
      // might repeat.
      event.response = withoutKey(answer, request.headers.get('authorization'))
      return
    }
    // The wrappers go from the inside out: cancelling sits at the source, then signatures are
    // marked, then `guardAnswer` may replace the answer, and telemetry reads what is left. If the
    // guard gives nothing, the marked answer is used.
    const marked = markThoughtSignatures(running ? wrapPreemptibleStream(answer, running) : answer, writer)
    event.response = captureStreamTelemetry(guardAnswer?.(marked, sessionId) ?? marked, {
      startPerfMs,
      onTelemetry,
      emitFallbackWithoutUsage: true,
      modelId: writer.modelId,
      sessionId,
      requestRawBytes: request.sent.rawBytes,
      requestWireBytes: request.sent.wireBytes,
      requestEncoding: request.sent.encoding,
      compressMs: request.sent.compressMs,
    })
  }

  // The account

  async #authorize(sessionId: string): Promise<string | null> {
    const { getAuthHeader, refreshAuthHeader, requireAuth } = this.#options
    // A gentle refresh comes first. If it fails, gives nothing or gives only blanks, the header
    // that is already known is used.
    const header = (await this.#refresh(false)) || getAuthHeader()?.trim()
    // With `requireAuth` false a missing header is no failure: null is returned and the request
    // goes without one.
    if (header || requireAuth === false) return header || null
    if (!refreshAuthHeader) throw new Error('Log in to Vantrel to run Gemini 4 Neon inference.')
    // An account can be renewed here but gave no header in either way, which counts as a lost
    // session and not as a missing login.
    this.#loseAuth(sessionId, 'refresh_failed')
    throw new Error(sessionExpired)
  }

  /**
   * A failure is logged and looks like no header to the caller, so each caller needs its own way
   * on from there.
   */
  async #refresh(force: boolean): Promise<string | undefined> {
    try {
      return (await this.#options.refreshAuthHeader?.({ force }))?.trim()
    } catch (error) {
      logNonFatalError('agent/neon-provider', error, force ? 'auth-refresh-forced' : 'auth-refresh-soft')
    }
  }

  #loseAuth(sessionId: string, reason: AuthLoss) {
    this.#options.onAuthLost?.({ status: 401, reason, sessionId })
  }

  // What can be put right, each once

  async #repair(request: SentRequest, refused: Response): Promise<Response> {
    // Each step looks at the answer of the one before. A request can thus be sent up to four
    // times: first as it was, then with a new session, then uncompressed, then without media.
    let answer = refused
    if (answer.status === 401) answer = await this.#sendWithNewSession(request, answer)
    const isCompressed = request.sent.encoding !== 'identity'
    // For a successful answer `peek` gives an empty text and doesn't touch the stream, so it can
    // still be read as it arrives.
    if (isCompressed && isCompressionRejected(answer.status, await peek(answer))) {
      this.#plainOnly.add(request.url)
      // Only the compressed body was kept, so the text is read back out of it before it is sent
      // plain.
      answer = await sendPlain(request, await readBody(request.sent), answer)
    }
    if (isMalformedMediaRejection(answer.status, await peek(answer))) {
      const text = await readBody(request.sent)
      const bare = withoutMedia(text)
      // An unchanged text had no medium to take out. Sending it again would bring the same
      // refusal.
      if (bare !== text) answer = await sendPlain(request, bare, answer)
    }
    if (answer.status !== 402) return answer
    // The advice stands first because the person reads it; the cloud's own message follows on the
    // next line.
    const error = { message: `${noCredits}\n${await peek(answer)}`, type: 'billing_error', code: 'no_credits' }
    return Response.json({ error }, { status: 402 })
  }

  /**
   * Forces a new header and sends once more with it. Any answer but a 401 goes back to `#repair`,
   * even another refusal, which the later steps may still mend. Otherwise the loss is reported and
   * a 401 with a readable message takes the answer's place.
   */
  async #sendWithNewSession(request: SentRequest, refused: Response): Promise<Response> {
    const header = await this.#refresh(true)
    if (header) {
      // Set on the kept headers, so later sendings of this request use the new session as well.
      request.headers.set('authorization', header)
      const answer = await send(request, refused)
      if (answer.status !== 401) return answer
    }
    const reason = header ? 'retry_unauthorized' : this.#options.refreshAuthHeader ? 'refresh_failed' : 'unauthorized'
    this.#loseAuth(request.sessionId, reason)
    const error = { message: sessionExpired, type: 'authentication_error', code: 'session_expired' }
    return Response.json({ error }, { status: 401, statusText: 'Unauthorized' })
  }

  /**
   * An explicit option wins over the rule for this computer, so true compresses even for a
   * loopback address. It can't win over the last two conditions: Vertex endpoints, and those that
   * have refused compression, get plain bodies.
   */
  #mayCompress(url: string): boolean {
    const isHere = isLoopbackHost(URL.parse(url)?.hostname ?? '')
    const isWanted = this.#options.enableRequestCompression ?? !isHere
    return isWanted && !isVertexEndpoint(url) && !this.#plainOnly.has(url)
  }
}

/**
 * Has the same parameters and result as `writeBody`, so `prepare` can choose between them by
 * length alone.
 */
const writeInThread: typeof writeBody = (...request) => inThread('writeBody', request)

/**
 * Works on a copy of the headers. If the encoding were set on the kept ones, a plain body sent
 * later would still be announced as compressed.
 */
function wireRequest({ headers, sent, signal }: SentRequest) {
  const wireHeaders = new Headers(headers)
  if (sent.encoding !== 'identity') {
    wireHeaders.set('content-encoding', sent.encoding)
    wireHeaders.set('x-decoded-content-length', `${sent.rawBytes}`)
  }
  return { method: 'POST', headers: wireHeaders, body: sent.body, signal }
}

function sendPlain(request: SentRequest, text: string, refused: Response): Promise<Response> {
  // Before sending, because `send` builds the wire request from this field.
  request.sent = plainBody(text)
  return send(request, refused)
}

/** The engine takes what fails here as an answer that has broken off. */
async function send(request: SentRequest, refused: Response): Promise<Response> {
  // The refused answer won't be read any more, and cancelling it lets its connection go. A failure
  // to cancel makes no difference here and is dropped.
  refused.body?.cancel().catch(() => {})
  try {
    return await modelFetch(request.url, wireRequest(request))
  } catch (error) {
    // A `Response` made this way has status 200, so the remaining repairs pass it by and the error
    // appears when the body is read.
    return new Response(new ReadableStream({ start: (body) => body.error(error) }))
  }
}

/** What an endpoint says of a request that it refuses. The response can still be read afterwards. */
const peek = async (response: Response): Promise<string> =>
  response.ok
    ? ''
    : response
        .clone()
        .text()
        .catch(() => '')
