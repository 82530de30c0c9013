/*
 * Describes conversations, the turns within them, and what is saved of a turn's working folder so
 * that it can be resumed. A turn holds its request and its snapshot, and the snapshot may hold
 * file contents, a git checkpoint, or both. Public mutations name a conversation by `externalId`
 * and mostly answer with its full document. Settling in bulk and deleting in batches are internal
 * calls. No call here writes a turn directly, though forking reports how many it copied.
 */
import { Schema } from 'effect'
import { docOf, group, internalMutation, mutation, query, refusal, table } from './define.ts'
import { ComputeKind, sealed, sealedWrite } from './events.ts'
import { flag, list, maybe, nullable, number, oneOf, orNull, record, storedFile, text, texts } from './fields.ts'
import {
  ConversationAccess,
  ExecutionTarget,
  HarnessKind,
  ProviderCapabilities,
  RepoRef,
  ThreadEffort,
  TriageState,
} from './thread-settings.ts'

/** Conversations as the backend keeps them, and the turns of agents in them. */

export const TurnRequest = record({
  ...text('task cwd'),
  ...maybe({
    ...flag('gated local'),
    ...text('model effort mode environmentId providerAccountId harness'),
    repos: list(RepoRef),
    ...text('setupCommand callbackUrl'),
  }),
})

const UntrackedFile = record(text('path content'))

/**
 * A git diff leaves out files that git does not track, so these are kept whole beside `patch`.
 * `headSha` tells which commit the folder stood on, without which the patch has no known base.
 * `truncated` marks a snapshot that does not hold everything.
 */
const RepoWorkspaceSnapshot = record({
  ...text('dir branch headSha patch'),
  untrackedFiles: list(UntrackedFile),
  ...maybe(flag('truncated')),
})

/** What a working folder holds beside its last commit. */
export const WorkspaceSnapshot = record({
  version: Schema.Literal(1),
  ...number('capturedAtMs'),
  reason: oneOf('periodic shutdown pre_exit'),
  repos: list(RepoWorkspaceSnapshot),
})

/**
 * The counts of changes are optional together with `baselineRef`, since they mean something only
 * against a baseline.
 */
const GitCheckpointRepo = record({
  ...text('dir ref commitSha headSha branch'),
  ...maybe({ ...text('baselineRef'), ...number('fileCount additions deletions') }),
})

/** The same as commits, in the repository itself. */
export const GitCheckpoint = record({
  ...text('ref'),
  ...maybe(text('baselineRef')),
  ...number('capturedAtMs'),
  status: oneOf('ready missing stale error'),
  source: oneOf('local cloud_sandbox desktop_host'),
  repos: list(GitCheckpointRepo),
  ...maybe(text('error')),
})

/**
 * `resumeAttempts` is required, so a turn that was not resumed still needs a number. The other
 * fields are missing until there is something to tell.
 */
export const TurnSnapshot = record({
  ...number('resumeAttempts'),
  ...maybe({
    ...number('lastResumeAtMs'),
    ...text('lastResumeReason'),
    workspace: WorkspaceSnapshot,
    gitCheckpoint: GitCheckpoint,
  }),
})

const ThreadRole = oneOf('standalone project_coordinator project_thread')

/**
 * In the sidebar indexes `archived` and `pinned` stand before `updatedMs`, so rows are grouped by
 * both flags and ordered by time within a group. For that the flags are required, while
 * `archivedAtMs` is an optional time beside them: a write that archives has to mind both.
 * `by_recovery` likewise puts `state` and `stopRequested` before time, which finds the turns in
 * one state that have gone longest without an update.
 */
const tables = {
  /** Clients know a conversation by its `externalId`. */
  conversations: table(
    {
      ...text('accountId externalId'),
      ...maybe({
        ...text('teamId projectId'),
        access: ConversationAccess,
        ...texts('memberAccountIds'),
        threadRole: ThreadRole,
        ...text('parentCoordinatorId branchName'),
        executionTarget: ExecutionTarget,
        ...text('desktopHostId'),
        triageState: TriageState,
        ...text('triageSummary blockedQuestion'),
        ...number('progressDone progressTotal'),
        ...text('threadModel'),
        threadEffort: ThreadEffort,
        ...text('providerAccountId'),
        harness: HarnessKind,
        providerCapabilities: ProviderCapabilities,
        ...flag('unread'),
        ...number('lastReadAtMs snoozedUntilMs settledAtMs'),
        ...flag('autoSettleOptOut'),
        ...text('forkedFromConversationId forkedAtTurnId'),
        ...number('archivedAtMs'),
        ...text('parentSessionId'),
        ...flag('isSideChat isShared'),
      }),
      ...text('title'),
      ...flag('pinned archived'),
      ...number('revision'),
      ...text('sourceDevice workspace'),
      ...number('lastEventSeq'),
      ...maybe({
        ...text('activeTurnId'),
        ...number('openInteractionCount'),
        ...texts('activeInteractionIds'),
        ...flag('deleting'),
      }),
      ...sealed,
      ...number('createdMs updatedMs'),
    },
    {
      by_account_externalId: 'accountId externalId',
      by_account_sidebar: 'accountId archived pinned updatedMs',
      by_team_sidebar: 'teamId archived pinned updatedMs',
      by_project: 'projectId updatedMs',
      by_externalId: 'externalId',
    },
  ),
  turns: table(
    {
      ...text('accountId turnId conversationId'),
      ...number('ordinal'),
      ...maybe(text('operation digest')),
      ...number('state'),
      ...flag('stopRequested'),
      request: TurnRequest,
      snapshot: TurnSnapshot,
      ...maybe({ ...text('checkpointRef'), ...storedFile('checkpointStorageId') }),
      ...text('model'),
      compute: ComputeKind,
      ...number('costMsat'),
      ...text('workspace stopReason error'),
      ...sealedWrite,
      ...number('createdMs updatedMs'),
    },
    {
      by_account_turnId: 'accountId turnId',
      by_turnId: 'turnId',
      by_conv_ordinal: 'accountId conversationId ordinal',
      by_conv_checkpointRef: 'accountId conversationId checkpointRef',
      by_recovery: 'state stopRequested updatedMs',
      by_updatedMs: 'updatedMs',
    },
  ),
}
/**
 * Public calls return this whole document, so a field added to the table reaches pages at once. A
 * field that must stay in the backend needs a narrower record here.
 */
export const ConversationDoc = docOf(tables.conversations)
export const TurnDoc = docOf(tables.turns)

const ConversationNotFoundError = refusal('ConversationNotFoundError', text('externalId'))

/** Which agent answers, and with what account. */
const agent = { ...text('providerAccountId'), harness: HarnessKind, providerCapabilities: ProviderCapabilities }

/**
 * Conversations that opted out are counted apart, so a caller can tell them from those that were
 * settled.
 */
const AutoSettleResult = record({
  ...number('settledCount'),
  ...texts('settledConversationIds'),
  ...number('skippedOptOutCount'),
})

/**
 * The answer says that deletion was scheduled, not that it is finished. The conversation may still
 * be there afterwards, and the flag `deleting` in the table exists for that time.
 */
const DeleteConversationResult = record({ ...flag('scheduled'), ...text('externalId') })
/**
 * One call removes a limited batch, so the caller repeats it until `done` is true; `deletedCount`
 * is for that batch alone.
 */
const DeleteCascadeBatchResult = record({ ...number('deletedCount'), ...flag('done') })

/**
 * `forkedAtTurnId` can be null here, whereas in the conversation's own document it is simply
 * missing.
 */
const ForkConversationResult = record({
  conversation: ConversationDoc,
  ...number('copiedTurns copiedEvents'),
  ...nullable(text('forkedAtTurnId')),
})

/**
 * In `updateMeta` the nullable fields are also optional, so three cases differ: `snoozedUntilMs`
 * may be missing, null or a number. `{ externalId: 'c', snoozedUntilMs: null }` is accepted, but
 * `{ externalId: 'c', title: null }` is not, as `title` may be missing but not null. In
 * `snoozeConversation` the same field must be given, and null ends the snooze. `ensure` requires
 * nothing, not even an `externalId`, and declares no refusal. `autoSettleInactiveInternal` can run
 * without an account, while the call for a merged pull request needs one.
 */
export const conversations = group('conversations', {
  tables,
  functions: {
    list: query(maybe({ ...flag('archived'), ...number('limit'), ...text('teamId projectId') }), list(ConversationDoc)),
    get: query(text('externalId'), orNull(ConversationDoc)),
    ensure: mutation(
      maybe({
        ...text('externalId teamId projectId'),
        access: ConversationAccess,
        ...texts('memberAccountIds'),
        ...flag('isShared'),
        ...text('title workspace sourceDevice'),
        ...agent,
        ...text('forkedFromConversationId forkedAtTurnId parentSessionId'),
        ...flag('isSideChat'),
      }),
      ConversationDoc,
    ),
    /** A null removes the value. */
    updateMeta: mutation(
      {
        ...text('externalId'),
        ...maybe({
          ...text('title'),
          ...flag('pinned archived'),
          ...nullable(number('archivedAtMs settledAtMs snoozedUntilMs')),
          ...flag('autoSettleOptOut'),
          ...number('lastReadAtMs'),
          ...flag('unread'),
          ...nullable(text('parentSessionId')),
          ...flag('isSideChat'),
          ...text('teamId projectId'),
          access: ConversationAccess,
          ...texts('memberAccountIds'),
          ...flag('isShared'),
          ...text('workspace sourceDevice'),
          ...agent,
        }),
      },
      ConversationDoc,
      ConversationNotFoundError,
    ),
    forkConversation: mutation(
      { ...text('sourceExternalId'), ...maybe(text('forkAtTurnId newExternalId title')) },
      ForkConversationResult,
      ConversationNotFoundError,
    ),
    settleConversation: mutation(
      { ...text('externalId'), ...flag('settled'), ...maybe({ ...flag('autoSettleOptOut'), ...number('nowMs') }) },
      ConversationDoc,
      ConversationNotFoundError,
    ),
    snoozeConversation: mutation(
      { ...text('externalId'), ...nullable(number('snoozedUntilMs')) },
      ConversationDoc,
      ConversationNotFoundError,
    ),
    markReadState: mutation(
      { ...text('externalId'), ...flag('unread'), ...maybe(number('readAtMs')) },
      ConversationDoc,
      ConversationNotFoundError,
    ),
    promoteSideChat: mutation(
      { ...text('externalId'), ...maybe(text('title')) },
      ConversationDoc,
      ConversationNotFoundError,
    ),
    deleteConversation: mutation(
      { ...text('externalId'), ...maybe(number('batchSize')) },
      DeleteConversationResult,
      ConversationNotFoundError,
    ),
    autoSettleInactiveInternal: internalMutation(
      maybe({ ...text('accountId'), ...number('inactiveDays nowMs limit') }),
      AutoSettleResult,
    ),
    autoSettleForMergedPrInternal: internalMutation(
      { ...text('accountId'), ...maybe({ ...text('conversationId branchName projectId'), ...number('nowMs') }) },
      AutoSettleResult,
    ),
    deleteCascadeBatch: internalMutation(
      { ...text('accountId externalId'), ...maybe(number('batchSize')) },
      DeleteCascadeBatchResult,
    ),
  },
})
