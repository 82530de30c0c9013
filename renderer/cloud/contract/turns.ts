/*
 * Declares how a turn is recorded, stopped, checkpointed and resumed. Recovery takes two steps:
 * list the turns that could be resumed, then claim one before running it. Listing reserves
 * nothing, so a worker must go by the claim's answer and not by the list. The turn's own shape
 * comes from the conversation contract.
 */
import { GitCheckpoint, TurnDoc, TurnRequest, WorkspaceSnapshot } from './conversations.ts'
import { group, internalMutation, internalQuery, mutation, query, refusal } from './define.ts'
import { ComputeKind } from './events.ts'
import { either, flag, list, maybe, number, oneOf, orNull, record, storedFile, text } from './fields.ts'

/** Turns that run in the cloud or on a connected computer, and how one that broke off is taken up again. */

const TurnNotFoundError = refusal('TurnNotFoundError', text('turnId'))

/**
 * Both limits are optional, and the public and internal listings share them so that they select by
 * the same terms.
 */
const resumeLimits = maybe(number('maxAttempts maxAgeMs'))
/**
 * Shared by both claim calls; the internal one adds only the account.
 */
const claim = { ...text('turnId'), ...maybe({ ...text('reason'), ...number('maxAttempts cooldownMs') }) }
/**
 * `claimed` is the one success. The others say why the turn stays as it is, and only
 * `cooldown_active` passes with time alone.
 */
const TurnClaimReason = oneOf(
  'claimed not_found not_running stop_requested local_compute max_attempts_reached cooldown_active',
)

/**
 * A refused claim is a normal result and not an error, so callers must check `claimed` before they
 * run anything. `turn` can be null, as for `not_found`, while `attempt` is always given.
 */
const TurnClaimResult = record({
  ...flag('claimed'),
  reason: TurnClaimReason,
  ...number('attempt'),
  turn: orNull(TurnDoc),
})

/**
 * `recordStart` needs a request, model and compute kind; its cost is optional and is refused with
 * a reason if it does not suit the compute kind. In `updateCheckpoint` each part is optional, so a
 * workspace snapshot, a git checkpoint or a stored file can be saved separately. The internal
 * recovery list can also be capped with `limit`, and takes no account, whereas the internal claim
 * requires one.
 */
export const turns = group('turns', {
  tables: {},
  functions: {
    recordStart: mutation(
      {
        ...text('turnId conversationId'),
        ...maybe({ ...number('ordinal'), ...text('operation digest') }),
        request: TurnRequest,
        ...text('model'),
        compute: ComputeKind,
        ...maybe({ ...number('costMsat'), ...text('workspace') }),
      },
      TurnDoc,
      either(
        refusal('InvalidComputeCostError', { compute: ComputeKind, ...number('costMsat'), ...text('reason') }),
        refusal('TurnConversationNotFoundError', text('conversationId')),
      ),
    ),
    get: query(text('turnId'), orNull(TurnDoc)),
    listByConversation: query(text('conversationId'), list(TurnDoc)),
    requestStop: mutation({ ...text('turnId'), ...maybe(text('reason')) }, TurnDoc, TurnNotFoundError),
    updateCheckpoint: mutation(
      {
        ...text('turnId'),
        ...maybe({
          workspace: WorkspaceSnapshot,
          ...text('checkpointRef'),
          gitCheckpoint: GitCheckpoint,
          ...storedFile('checkpointStorageId'),
        }),
      },
      TurnDoc,
      either(TurnNotFoundError, refusal('CheckpointPayloadTooLargeError', number('byteLength maxBytes'))),
    ),
    listRecoverable: query(resumeLimits, list(TurnDoc)),
    claimTurnForResume: mutation(claim, TurnClaimResult),
    listRecoverableInternal: internalQuery({ ...resumeLimits, ...maybe(number('limit')) }, list(TurnDoc)),
    claimTurnForResumeInternal: internalMutation({ ...text('accountId'), ...claim }, TurnClaimResult),
  },
})
