import { Data, Effect } from 'effect'
import { numberOf, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { askHost } from '../host-bridge/ask-host.ts'
import { getIdeBridge } from '../host-bridge/ide-bridge.ts'

/** The cloud did not do what was asked. `status` is 0 when no answer came at all. */
export class HttpJsonError extends Data.TaggedError('HttpJsonError')<{
  message: string
  status: number
  code?: string
}> {}

const ANSWER_WITHIN_MS = 25_000

/**
 * Asks the cloud for JSON, as the person who is signed in. On the desktop the host holds the session and asks; a page of
 * the web asks its own origin.
 */
export const cloudRequest = (
  method: 'GET' | 'POST' | 'PATCH' | 'PUT' | 'DELETE',
  path: string,
  body?: object,
): Effect.Effect<unknown, HttpJsonError> =>
  getIdeBridge() ? askThroughHost(method, path, body) : askOwnOrigin(method, path, body)

const askThroughHost = Effect.fnUntraced(function* (httpMethod: string, path: string, payload?: object) {
  const request = { httpMethod, path, ...(payload && { payload: { ...payload } }) }
  const reply = yield* askHost('cloudApi', request, { withinMs: ANSWER_WITHIN_MS })
  if (reply.ok) return reply.data
  const status = numberOf(reply.status) ?? 0
  return yield* new HttpJsonError({ message: trimmedTextOf(reply.error) ?? `Request failed (HTTP ${status}).`, status })
})

const askOwnOrigin = Effect.fnUntraced(function* (method: string, path: string, body?: object) {
  const response = yield* Effect.tryPromise({
    try: (signal) =>
      fetch(path, {
        method,
        credentials: 'same-origin',
        headers: { accept: 'application/json', ...(body && { 'content-type': 'application/json' }) },
        body: body && JSON.stringify(body),
        signal,
      }),
    catch: (error) => new HttpJsonError({ message: (error as Error).message, status: 0 }),
  })
  const { ok, status } = response
  const answer: unknown = yield* Effect.promise(() => response.json().catch(() => null))
  if (ok) return answer
  const told = recordOf(answer)
  const message = trimmedTextOf(told?.error) ?? trimmedTextOf(told?.message) ?? `Request failed (HTTP ${status}).`
  return yield* new HttpJsonError({ message, status, code: trimmedTextOf(told?.code) })
})
