import { Effect } from 'effect'
import { failureRecord } from '../failure-text.ts'
import { cloudRequest } from '../http-json.ts'
import { isBrowserOffline, isTransientNetworkError } from '../offline-errors.ts'
import type { OfflineOutbox } from '../sync/offline-outbox.ts'
import type { OutboxRequest } from '../sync/outbox-requests.ts'
import { WriteOutcome } from './write.ts'

/**
 * Sends a request at once. Without a network, or when others wait that come before it, it waits in the outbox, and the person
 * can go on. Both times it has the same key: when only the answer was lost, the cloud does it once. What the cloud refuses is
 * never kept.
 */
export const sendOrQueue = Effect.fnUntraced(function* (
  outbox: OfflineOutbox,
  request: OutboxRequest,
): Effect.fn.Return<WriteOutcome> {
  const { body, method, path } = request
  const idempotencyKey = crypto.randomUUID()
  const queue = Effect.match(
    Effect.tryPromise(() => outbox.enqueue(request, { idempotencyKey })),
    {
      onSuccess: () => WriteOutcome.Ok(),
      onFailure: () => WriteOutcome.Failed({ message: 'Sign in first.' }),
    },
  )
  const { entries } = outbox.snapshot
  const isBehindOthers = entries.some(({ scopeKey, status }) => scopeKey === request.scopeKey && status !== 'failed')
  if (isBrowserOffline() || isBehindOthers) return yield* queue
  return yield* cloudRequest(method, path, body, { idempotencyKey }).pipe(
    Effect.as(WriteOutcome.Ok()),
    Effect.catch((error) =>
      isTransientNetworkError(error)
        ? queue
        : Effect.succeed(WriteOutcome.Failed({ message: failureRecord(error, method, path) })),
    ),
  )
})
