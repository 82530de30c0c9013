/*
 * Reads and changes the waiting queue of an agent session in the cloud. Every command ends in
 * `ask`, which gives either the queue as it is after the request or a failure sorted by how it
 * should be treated. Changes also send the revision they were based on, so the caller has to take
 * it from the queue it last saw.
 */
import { Effect } from 'effect'
import { command } from '#platform/page/index.ts'
import { extractErrorText } from '../../base/error-text.ts'
import type { HttpJsonError } from '../../cloud/http-json.ts'
import { type ActionScope, invokeAction } from '../../cloud/invoke-action.ts'
import { type Lane, readWaitingSnapshot, type WaitingSnapshot } from '../waiting-queue/waiting-snapshot.ts'

export interface Session extends ActionScope {
  readonly sessionId: string
}

/** The queue after a request, or why it is not known. */
export type WaitingAnswer =
  | { readonly ok: true; readonly queue: WaitingSnapshot }
  | {
      readonly ok: false
      readonly message: string
      /** Another device has changed the queue. */
      readonly isConflict: boolean
      /** Nobody needs to know unless they have asked: the cloud is away, or has no such session. */
      readonly isUsual: boolean
    }

export const LoadWaitingQueue = command('vantrel/LoadWaitingQueue', (session: Session) => ask('list', session, {}), {
  mode: 'switch',
})

/**
 * What each change needs besides its own arguments.
 */
interface Change extends Session {
  readonly revision: number
}

/**
 * Builds the commands that change the queue. The revision is written after the fields from
 * `inputOf`, so these can't replace it.
 */
const change = <Args extends object>(name: string, action: string, inputOf: (args: Args) => object) =>
  command(
    name,
    (args: Args & Change) => ask(action, args, { ...inputOf(args), expected_waiting_revision: args.revision }),
    { mode: 'queue' },
  )

export const EnqueueWaitingItem = change<{ lane: Lane; text: string }>(
  'vantrel/EnqueueWaitingItem',
  'enqueue',
  ({ lane, text }) => ({ lane, text }),
)

export const MoveWaitingItem = change<{ itemId: string; lane: Lane; index: number }>(
  'vantrel/MoveWaitingItem',
  'move',
  ({ itemId, lane, index }) => ({ item_id: itemId, target_lane: lane, target_index: index }),
)

export const RemoveWaitingItem = change<{ itemId: string }>('vantrel/RemoveWaitingItem', 'remove', ({ itemId }) => ({
  item_id: itemId,
}))

/**
 * Only `scope` and `scopeId` are passed on as the scope, since `session` may also hold the
 * arguments of a change. Failures become values, so the effect itself doesn't fail.
 */
const ask = (action: string, { scope, scopeId, sessionId }: Session, input: object): Effect.Effect<WaitingAnswer> =>
  Effect.match(
    invokeAction(`vantrel.agent_session.waiting_${action}`, { scope, scopeId }, { session_id: sessionId, ...input }),
    {
      onSuccess: (result) => ({ ok: true, queue: readWaitingSnapshot(result) }),
      // The two flags are set independently: status 409 gives a conflict, while 0, 401 and 404 are
      // usual.
      onFailure: (error) => ({
        ok: false,
        message: extractErrorText(error.message),
        isConflict: isConflict(error),
        isUsual: [0, 401, 404].includes(error.status),
      }),
    },
  )

/**
 * Any one sign is enough, so a message with `REVISION_CONFLICT` counts even under another status
 * and without a code.
 */
const isConflict = ({ code, message, status }: HttpJsonError) =>
  status === 409 || code === 'revision_conflict' || message.toLowerCase().includes('revision_conflict')
