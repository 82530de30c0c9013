import { Context, Data, Effect, Layer, Schedule, Schema } from 'effect'
import { redactSecrets } from '../text/redact.ts'

/** One request. `url` may be a path: it is then asked of the page's own origin, or of localhost outside a page. */
export interface ApiRequest {
  method?: string
  url: string
  headers?: Readonly<Record<string, string>>
  /** The body; the first of the three that is given counts. */
  jsonBody?: unknown
  textBody?: string
  rawBody?: string | URLSearchParams | Uint8Array<ArrayBuffer> | ArrayBuffer | FormData | null
  /** What a text is when no header says it. */
  textType?: string
  credentials?: RequestInit['credentials']
  cache?: RequestInit['cache']
  /** Limits each attempt, the answer's body included. */
  timeoutMs?: number
  /** How often an attempt is repeated that failed for the moment. */
  retries?: number
  /** The wait before the first repetition; it doubles each time. */
  retryBaseDelayMs?: number
}

export interface ApiResponse {
  status: number
  /** The status is one from 200 to 299. */
  ok: boolean
  headers: Headers
  bytes: Uint8Array<ArrayBuffer>
  text: string
  /** The body as JSON; null when it is none. */
  json(): unknown
}

/** What `fetch` takes, with a time limit and repetitions. */
export interface ApiFetchInit extends Pick<ApiRequest, 'method' | 'credentials' | 'cache' | 'timeoutMs' | 'retries'> {
  headers?: RequestInit['headers']
  body?: ApiRequest['rawBody']
}

/** A request that got no answer (`status` is null), or not the answer that was asked for. */
export class HttpApiError extends Data.TaggedError('HttpApiError')<{
  method: string
  /** Without the secrets that stood in it, as the message: both end up in logs. */
  url: string
  status: number | null
  body?: string
  message: string
}> {}

/** Any status is an answer here, unless repetitions were asked for and it is one that passes. */
const request = Effect.fnUntraced(function* (options: ApiRequest) {
  const { timeoutMs = 0, retries = 0, retryBaseDelayMs = 150 } = options
  const limited =
    timeoutMs > 0
      ? attempt(options).pipe(
          Effect.timeoutOrElse({
            duration: timeoutMs,
            orElse: () => Effect.fail(failure(options, null, `${named(options)} timed out after ${timeoutMs}ms`)),
          }),
        )
      : attempt(options)
  if (retries < 1) return yield* limited
  return yield* limited.pipe(
    Effect.filterOrFail(
      ({ status }) => !isTransientHttpStatus(status),
      ({ status, text }) =>
        failure(options, status, `Transient HTTP ${status} for ${methodOf(options)} ${options.url}`, text),
    ),
    Effect.retry({
      while: ({ status }) => isTransientHttpStatus(status),
      times: retries,
      schedule: Schedule.exponential(Math.max(10, retryBaseDelayMs)),
    }),
  )
})

/** The decoded body. Everything but a good answer of the right shape is a failure. */
const requestJson = Effect.fnUntraced(function* <Shape extends Schema.ConstraintDecoder<unknown>>(
  options: ApiRequest,
  shape: Shape,
) {
  const response = yield* request(options)
  const { status, text } = response
  if (!response.ok) {
    return yield* failure(options, status, `HTTP ${status} for ${methodOf(options)} ${options.url}`, text)
  }
  return yield* Schema.decodeUnknownEffect(shape)(response.json()).pipe(
    Effect.mapError((error) =>
      failure(options, status, `Schema decode failed for ${options.url}: ${error.message}`, text),
    ),
  )
})

/** The same request for callers that know `fetch`. */
const fetchCompat = Effect.fnUntraced(function* (url: string, init: ApiFetchInit = {}) {
  const { method = 'GET', headers, body, ...rest } = init
  const response = yield* request({
    ...rest,
    url,
    method: method.toUpperCase(),
    headers: Object.fromEntries(new Headers(headers)),
    rawBody: body,
  })
  const { status, bytes } = response
  // A status that allows no body doesn't allow an empty one either.
  return new Response(bytes.length > 0 ? bytes : null, { status, headers: response.headers })
})

const client = { request, requestJson, fetchCompat }

/** The one HTTP client for requests to the cloud, to providers and to servers on this machine. */
export class ApiHttpClient extends Context.Service<ApiHttpClient, typeof client>()('@vantrelinc/shared/ApiHttpClient') {
  static readonly layer = Layer.succeed(ApiHttpClient, client)
}

/** The client for code that is written with promises. They are rejected with an `HttpApiError`. */
export const apiHttpClientFacade = {
  fetch: (url: string, init?: ApiFetchInit) => Effect.runPromise(fetchCompat(url, init)),
  request: (options: ApiRequest) => Effect.runPromise(request(options)),
}

/** Whether a failure may pass by itself: no answer, too many requests, or a server that is busy or away. */
export function isTransientHttpStatus(status: number | null): boolean {
  return status === null || [429, 502, 503, 504].includes(status)
}

/** Sends the request once and reads the whole answer. */
const attempt = (options: ApiRequest) =>
  Effect.suspend(() => {
    let status: number | null = null
    return Effect.tryPromise({
      try: async (signal): Promise<ApiResponse> => {
        const response = await fetch(resolveRequestUrl(options.url), {
          method: methodOf(options),
          ...encodeBody(options),
          credentials: options.credentials,
          cache: options.cache,
          signal,
        })
        status = response.status
        const bytes = new Uint8Array(await response.arrayBuffer())
        const text = new TextDecoder().decode(bytes)
        const { ok, headers } = response
        return { status, ok, headers: new Headers(headers), bytes, text, json: () => parsedJson(text) }
      },
      catch: (error) => failure(options, status, messageOf(error)),
    })
  })

function resolveRequestUrl(url: string): string {
  if (/^https?:\/\//i.test(url)) return url
  const { location } = globalThis as { location?: { origin: string } }
  const origin = location && location.origin !== 'null' ? location.origin : 'http://localhost'
  return url.startsWith('/') ? origin + url : `${origin}/${url}`
}

function encodeBody(options: ApiRequest): { headers: Headers; body?: NonNullable<RequestInit['body']> } {
  const { jsonBody, textBody, rawBody, textType = 'text/plain' } = options
  const headers = new Headers()
  for (const [name, value] of Object.entries(options.headers ?? {})) headers.set(name, value)
  const typed = (body: NonNullable<RequestInit['body']>, type: string) => {
    if (!headers.has('content-type')) headers.set('content-type', type)
    return { headers, body }
  }

  if (jsonBody !== undefined) {
    headers.set('content-type', 'application/json')
    return { headers, body: JSON.stringify(jsonBody) }
  }
  const body = textBody ?? rawBody
  if (body === undefined || body === null) return { headers }
  if (typeof body === 'string') return typed(body, textType)
  if (body instanceof URLSearchParams) return typed(body.toString(), 'application/x-www-form-urlencoded')
  if (body instanceof FormData) {
    // Only fetch knows the boundary between the parts.
    headers.delete('content-type')
    return { headers, body }
  }
  return typed(body, 'application/octet-stream')
}

const methodOf = ({ method = 'GET' }: ApiRequest) => method
const named = (options: ApiRequest) => `HTTP ${methodOf(options)} ${options.url}`

function failure(options: ApiRequest, status: number | null, message: string, body?: string): HttpApiError {
  return new HttpApiError({
    method: methodOf(options),
    url: redactSecrets(options.url),
    status,
    body,
    message: redactSecrets(message),
  })
}

/** `fetch` says only "fetch failed"; why stands in the cause. */
function messageOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error)
  return error.cause instanceof Error && error.cause.message
    ? `${error.message}: ${error.cause.message}`
    : error.message
}

function parsedJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}
