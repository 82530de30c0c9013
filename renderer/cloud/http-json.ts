import { Data, Effect } from 'effect'
import { unexplainedRefusal } from '#shared/http/unexplained-refusal.ts'
import { type JsonRecord, numberOf, parseRecord, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { askHost } from '../host-bridge/ask-host.ts'
import { hasDesktopBridge } from '../host-bridge/host-kind.ts'

/** The cloud did not do what was asked. `status` is 0 when no answer came at all. */
export class HttpJsonError extends Data.TaggedError('HttpJsonError')<{
  message: string
  status: number
  code?: string
  /** The answer's text. */
  body?: string
}> {}

export type HttpMethod = 'GET' | 'POST' | 'PATCH' | 'PUT' | 'DELETE'

export interface CloudRequestOptions {
  /** The cloud does what is asked with one key only once, however often it hears of it. */
  readonly idempotencyKey?: string
}

const ANSWER_WITHIN_MS = 25_000
/** Where a model works. */
const MODEL_ANSWER_WITHIN_MS = 90_000
/** The host waits as long for the cloud, and then needs a moment to say so. */
const HOST_SAYS_WITHIN_MS = 2000
const completionRoute = '/api/v1/chat/completions'

/**
 * Asks the cloud for JSON, as the person who is signed in. On the desktop the host holds the session and asks; a page of
 * the web asks its own origin.
 */
export const cloudRequest = (
  method: HttpMethod,
  path: string,
  body?: object,
  { idempotencyKey }: CloudRequestOptions = {},
): Effect.Effect<unknown, HttpJsonError> => {
  const withinMs = path === completionRoute ? MODEL_ANSWER_WITHIN_MS : ANSWER_WITHIN_MS
  const request = { method, path, body, idempotencyKey, withinMs }
  return hasDesktopBridge() ? askThroughHost(request) : askOwnOrigin(request)
}

interface Request {
  readonly method: HttpMethod
  readonly path: string
  readonly body: object | undefined
  readonly idempotencyKey: string | undefined
  readonly withinMs: number
}

const askThroughHost = Effect.fnUntraced(function* ({ method, path, body, idempotencyKey, withinMs }: Request) {
  const request = {
    httpMethod: method,
    path,
    ...(body && { payload: { ...body } }),
    ...(idempotencyKey && { idempotencyKey }),
  }
  const reply = yield* askHost('cloudApi', request, { withinMs: withinMs + HOST_SAYS_WITHIN_MS })
  if (reply.ok) return reply.data
  const told = recordOf(reply.data)
  return yield* refusal(numberOf(reply.status) ?? 0, told, told && JSON.stringify(told), trimmedTextOf(reply.error))
})

const askOwnOrigin = Effect.fnUntraced(function* ({ method, path, body, idempotencyKey, withinMs }: Request) {
  const { ok, status, text } = yield* Effect.tryPromise({
    async try(signal) {
      const response = await fetch(path, {
        method,
        credentials: 'same-origin',
        cache: 'no-store',
        headers: {
          accept: 'application/json',
          ...(body && { 'content-type': 'application/json' }),
          ...(idempotencyKey && { 'idempotency-key': idempotencyKey }),
        },
        body: body && JSON.stringify(body),
        signal: AbortSignal.any([signal, AbortSignal.timeout(withinMs)]),
      })
      return { ok: response.ok, status: response.status, text: await response.text() }
    },
    catch: (error) => new HttpJsonError({ message: messageOf(error), status: 0 }),
  })
  return ok ? parsed(text) : yield* refusal(status, parseRecord(text), text)
})

function refusal(status: number, told: JsonRecord | undefined, body: string | undefined, said?: string) {
  const message = said ?? trimmedTextOf(told?.error) ?? trimmedTextOf(told?.message)
  return new HttpJsonError({
    message: message ?? unexplainedRefusal(status),
    status,
    code: trimmedTextOf(told?.code),
    body,
  })
}

/** Not every good answer has a body. */
function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}
