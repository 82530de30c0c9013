import { Context, Data, Effect, Layer, ManagedRuntime } from 'effect'
import { ApiHttpClient, type ApiRequest } from '#shared/http/api-http-client.ts'
import { type JsonRecord, parseRecord } from '#shared/json/fields.ts'
import { hasGameServer } from './own-server.ts'

export interface GameRequest extends Pick<ApiRequest, 'method' | 'timeoutMs' | 'retries' | 'retryBaseDelayMs'> {
  readonly headers?: RequestInit['headers']
  /** A text counts as JSON when no header says what it is. */
  readonly body?: ApiRequest['rawBody']
}

/** A request without an answer (`status` is null), or one whose answer couldn't be read. */
export class WorldwrightHttpError extends Data.TaggedError('WorldwrightHttpError')<{
  readonly method: string
  readonly url: string
  readonly status: number | null
  readonly message: string
}> {}

interface GameHttp {
  /** Like `fetch`, with a time limit and repetitions. A path is asked of the page's own origin. */
  fetchCompat(url: string, request?: GameRequest): Effect.Effect<Response, WorldwrightHttpError>
}

/** The one way of the game's page to a game server. */
export class WorldwrightHttpClient extends Context.Service<WorldwrightHttpClient, GameHttp>()(
  '@vantrelinc/worldwright/WorldwrightHttpClient',
) {
  static readonly layer = Layer.effect(
    WorldwrightHttpClient,
    Effect.map(ApiHttpClient, (client) => ({
      fetchCompat: Effect.fnUntraced(function* (url: string, init: GameRequest = {}) {
        const { body, retryBaseDelayMs = 100, ...limits } = init
        const method = (init.method ?? 'GET').toUpperCase()
        const fail = (status: number | null, message: string) =>
          new WorldwrightHttpError({ method, url, status, message })
        if (!/^https?:\/\//i.test(url) && !hasGameServer()) return yield* fail(null, 'This page has no game server.')

        const headers = new Headers(init.headers)
        if (body === undefined || body === null) headers.delete('content-type')
        const request = { ...limits, method, url, headers: Object.fromEntries(headers), rawBody: body }
        const answer = yield* client
          .request({ ...request, textType: 'application/json', retryBaseDelayMs })
          .pipe(Effect.mapError(({ status, message }) => fail(status, message)))
        // A status that allows no body doesn't allow an empty one either.
        return new Response(answer.bytes.length > 0 ? answer.bytes : null, answer)
      }),
    })),
  )
}

const runtime = ManagedRuntime.make(WorldwrightHttpClient.layer.pipe(Layer.provide(ApiHttpClient.layer)))

/** The client for code that is written with promises. They are rejected with a `WorldwrightHttpError`. */
export const worldwrightHttpBoundary = {
  fetch: (url: string, request?: GameRequest): Promise<Response> =>
    runtime.runPromise(WorldwrightHttpClient.use(({ fetchCompat }) => fetchCompat(url, request))),
  dispose: () => runtime.dispose(),
}

export interface ServerQuestion {
  /** Another server than the one that the page came from. */
  readonly origin?: string
  /** Sent as JSON. */
  readonly json?: object
  readonly timeoutMs?: number
}

export interface ServerAnswer {
  readonly ok: boolean
  readonly status: number
  /** Nothing when the body is no JSON object. */
  readonly body: JsonRecord | undefined
}

/** Asks with GET, and with POST when there is something to send. Rejected when no answer comes, whatever its status. */
export async function askServer(path: string, question: ServerQuestion = {}): Promise<ServerAnswer> {
  const { origin = '', json, timeoutMs } = question
  const sent = json && { method: 'POST', body: JSON.stringify(json) }
  const response = await worldwrightHttpBoundary.fetch(withoutSlash(origin) + path, { ...sent, timeoutMs })
  return { ok: response.ok, status: response.status, body: parseRecord(await response.text()) }
}

/** The path of what a server keeps of a world. */
export const worldPath = (worldId: string, rest = '') => `/api/worlds/${encodeURIComponent(worldId)}${rest}`

export const withoutSlash = (origin: string) => origin.replace(/\/+$/, '')
