import { Data, Effect, Schedule } from 'effect'
import { apiHttpClientFacade } from '#shared/http/api-http-client.ts'
import { type JsonRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { backendOf, type ConvexAccess } from '../convex-browser-client.ts'

/** A function of the realtime backend has refused, or was never reached. */
export class ConvexSyncError extends Data.TaggedError('ConvexSyncError')<{
  path: string
  message: string
  /** 0 when no answer came, 401 also when there was no token to ask with. */
  status: number
  /** The refusal as the function tells it, with a `_tag`. */
  errorData?: JsonRecord
  /** The backend has said nothing to it, so it may do it later. */
  isUnanswered?: boolean
}> {}

/** The same call may be taken later. */
export const mayPass = (error: ConvexSyncError): boolean =>
  error.isUnanswered === true ||
  isBusy(error) ||
  (error.status !== 403 && isTokenRefused(error.status, error.errorData))

const ANSWER_WITHIN_MS = 30_000
const RETRIES = 2
const FIRST_WAIT_MS = 300

export interface BackendCall {
  kind: 'query' | 'mutation'
  /** `group:name` */
  path: string
  args: JsonRecord
}

/**
 * Calls a function of the realtime backend, again when its failure may pass. Rejects with a `ConvexSyncError`. Each attempt is
 * made in the name of who is signed in by then, so what belongs to one person needs a `signal` that ends with them.
 */
export const callBackend = (
  access: ConvexAccess,
  call: BackendCall,
  { retries = RETRIES, signal }: { retries?: number; signal?: AbortSignal } = {},
): Promise<unknown> =>
  Effect.runPromise(
    Effect.retry(attempt(access, call), {
      times: retries,
      schedule: Schedule.exponential(FIRST_WAIT_MS),
      while: isBusy,
    }),
    { signal },
  )

/** The function itself has failed, and will do so again. */
const FUNCTION_FAILED = 560

const isBusy = ({ status }: ConvexSyncError) =>
  status === 0 || [408, 425, 429].includes(status) || (status >= 500 && status !== FUNCTION_FAILED)

const attempt = Effect.fnUntraced(function* (
  access: ConvexAccess,
  call: BackendCall,
  forceRefreshToken = false,
): Effect.fn.Return<unknown, ConvexSyncError> {
  const { kind, path, args } = call
  const token = yield* Effect.promise(() => access.fetchSyncToken({ forceRefreshToken }))
  if (!token) return yield* new ConvexSyncError({ path, status: 401, message: 'No sync token', isUnanswered: true })
  const { ok, status, json } = yield* Effect.tryPromise({
    try: () =>
      apiHttpClientFacade.request({
        method: 'POST',
        url: `${backendOf(token)}/api/${kind}`,
        headers: { accept: 'application/json', authorization: `Bearer ${token.token}` },
        jsonBody: { path, args, format: 'json' },
        timeoutMs: ANSWER_WITHIN_MS,
      }),
    catch: (error) => new ConvexSyncError({ path, status: 0, message: (error as Error).message, isUnanswered: true }),
  })
  const answer = recordOf(json())
  if (ok && answer?.status === 'success') return answer.value ?? null

  const errorData = recordOf(answer?.errorData)
  if (!forceRefreshToken && isTokenRefused(status, errorData)) return yield* attempt(access, call, true)
  const message = textOf(answer?.errorMessage) ?? `${path} failed (${status})`
  // Something else has answered in its place.
  const isUnanswered = !answer || (ok && answer.status === undefined)
  return yield* new ConvexSyncError({ path, status, message, errorData, isUnanswered })
})

/** A device that was revoked is refused with the same status, and no new token helps it. */
const isTokenRefused = (status: number, errorData: JsonRecord | undefined) =>
  errorData?.code !== 'DEVICE_REVOKED' &&
  errorData?._tag !== 'DeviceRevokedError' &&
  (status === 401 || status === 403 || errorData?._tag === 'UnauthenticatedError')
