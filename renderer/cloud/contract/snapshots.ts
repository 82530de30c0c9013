/*
 * Declares one query that gives a live view everything it needs of a conversation, and a wide set
 * of internal calls for the backend. The record schemas mostly come from neighbouring contracts;
 * what is defined here is mainly the inputs and the outcomes. A conversation is ensured first,
 * turns are recorded under it, and events are appended one by one, imported in batches or applied
 * through sync. The snapshot itself is never null: its `conversation` and `latestTurn` are null
 * instead, beside lists that may be empty.
 */
import { Schema } from 'effect'
import { ConversationDoc, GitCheckpoint, TurnDoc, TurnRequest, WorkspaceSnapshot } from './conversations.ts'
import { group, internalMutation, internalQuery, query } from './define.ts'
import { controlFunctions, controlTables } from './desktop-control.ts'
import { EnvironmentDoc } from './environments.ts'
import { ChatEventKind, ChatEventUsage, ComputeKind, eventDetails, sealed, sealedWrite } from './events.ts'
import { flag, list, maybe, nullable, number, oneOf, orNull, record, text, texts } from './fields.ts'
import { GitHubStatusDoc } from './github.ts'
import { SyncReply, syncWrite } from './sync.ts'
import { ConversationAccess, ExecutionTarget, RepoRef } from './thread-settings.ts'
import { StreamDeltaDoc, TurnEventDoc } from './turn-events.ts'

/**
 * The whole of one conversation for a live view, and the backend's own way to the conversations, turns, environments and
 * computers of an account.
 */

/** The first of a long conversation's events: the rest is asked for. */
const CloudSessionSnapshot = record({
  conversation: orNull(ConversationDoc),
  events: list(TurnEventDoc),
  streamDeltas: list(StreamDeltaDoc),
  latestTurn: orNull(TurnDoc),
})

/**
 * Left as plain fields because `appendEventInternal` spreads them next to the conversation's ids,
 * while the batch import wraps them in a record for each event. Every event names its own
 * `turnId`, so one batch can cover several turns of a single conversation. `usage` can be absent
 * or null, and the two are distinct inputs.
 */
const importedEvent = {
  ...text('turnId'),
  kind: ChatEventKind,
  ...maybe({
    ...text('text'),
    ...eventDetails,
    compute: ComputeKind,
    ...text('model'),
    ...number('costMsat'),
    ...text('sourceDevice workspace'),
    ...nullable({ usage: ChatEventUsage }),
    ...text('stopReason'),
  }),
  ...sealedWrite,
  ...maybe(number('createdMs')),
}

/**
 * Narrower than an imported event: it has no `turnId`, `compute`, `model`, `sourceDevice` or
 * `workspace`, so a synced event can't set these for itself. A detail added to `eventDetails`
 * reaches both shapes, but one written into `importedEvent` does not.
 */
const SyncEvent = record({
  kind: ChatEventKind,
  ...maybe({
    ...text('text'),
    ...eventDetails,
    ...nullable({ usage: ChatEventUsage }),
    ...number('costMsat'),
    ...text('stopReason'),
  }),
  ...sealedWrite,
  ...maybe(number('createdMs')),
})

/**
 * For calls about events and turns. The calls that make, read, change or prune the conversation
 * record itself take `externalId` instead, so this pair doesn't fit them.
 */
const conversation = text('accountId conversationId')
/**
 * A turn is addressed without its conversation, so `turnId` has to identify it within the account.
 */
const turn = text('accountId turnId')

/**
 * `ok`, `status` and `message` are present in every outcome, but `code` is not: it covers two
 * refusals only, so test `ok` first and treat `code` as extra detail. For `EPOCH_STALE` the epoch
 * numbers can show the gap, for example a `currentEpoch` of 7 for a writer still at 6. `reply` has
 * to be given, as null if there is none.
 */
const SyncApplyOutcome = record({
  ...flag('ok'),
  ...number('status'),
  ...maybe({ code: oneOf('DEVICE_REVOKED EPOCH_STALE'), ...number('minWriteEpoch currentEpoch') }),
  ...text('message'),
  reply: orNull(SyncReply),
  events: list(TurnEventDoc),
})

/**
 * Compare `appendedCount` with the number of events sent to learn whether all of them were added.
 */
const EventImportResult = record(number('appendedCount lastEventSeq'))
/**
 * Read `authorized` before `effectiveTeamId`. A null team doesn't mean refusal by itself, since
 * the field is required and has to be null whenever no team applies.
 */
const ConversationTenantDecision = record({
  ...flag('authorized'),
  ...nullable(text('effectiveTeamId')),
  ...maybe(text('reason')),
})

/**
 * Only desktop control's tables are declared here, and its functions are spread last, so one of
 * the same name would replace an entry above it. When metadata is updated, leaving out
 * `branchName` and sending it as null are different requests, while `title` or `pinned` can be
 * replaced but not removed. Several turn writes answer with a boolean, which the caller has to
 * check because no refusal is declared. With turns at ordinals 0 to 4, rewinding to
 * `targetOrdinal` 2 keeps turn 2 and takes back 3 and 4, whose ids come back in
 * `rolledBackTurnIds`.
 */
export const snapshots = group('snapshots', {
  tables: controlTables,
  functions: {
    getSessionSnapshot: query(text('conversationId'), CloudSessionSnapshot),
    ensureConversationInternal: internalMutation(
      {
        ...text('accountId externalId'),
        ...maybe({
          ...text('title triageSummary blockedQuestion'),
          ...sealed,
          ...text('workspace sourceDevice teamId projectId'),
          access: ConversationAccess,
          ...texts('memberAccountIds'),
          ...flag('isShared'),
          ...text('forkedFromConversationId forkedAtTurnId parentSessionId'),
          ...flag('isSideChat'),
        }),
      },
      ConversationDoc,
    ),
    listConversationsInternal: internalQuery(
      {
        ...text('accountId'),
        ...maybe({ ...flag('includeArchived'), ...number('limit'), ...text('teamId projectId') }),
      },
      list(ConversationDoc),
    ),
    getConversationInternal: internalQuery(text('accountId externalId'), orNull(ConversationDoc)),
    /** A null removes the value. */
    updateConversationMetaInternal: internalMutation(
      {
        ...text('accountId externalId'),
        ...maybe({
          ...text('title'),
          ...flag('pinned archived'),
          ...nullable(number('archivedAtMs settledAtMs snoozedUntilMs')),
          ...flag('autoSettleOptOut'),
          ...number('lastReadAtMs'),
          ...flag('unread isSideChat'),
          ...nullable(text('parentSessionId teamId projectId')),
          access: ConversationAccess,
          ...texts('memberAccountIds'),
          ...flag('isShared'),
          executionTarget: ExecutionTarget,
          ...nullable(text('desktopHostId branchName triageSummary blockedQuestion')),
          ...sealed,
        }),
      },
      orNull(ConversationDoc),
    ),
    appendEventInternal: internalMutation({ ...conversation, ...importedEvent }, TurnEventDoc),
    listEventsInternal: internalQuery({ ...conversation, ...maybe(number('afterSeq limit')) }, list(TurnEventDoc)),
    /** Refusals are answers here, with the status of HTTP. */
    applySyncInternal: internalMutation(
      { ...text('accountId'), ...syncWrite, ...maybe({ events: list(SyncEvent) }) },
      SyncApplyOutcome,
    ),
    recordTurnStartInternal: internalMutation(
      {
        ...text('accountId turnId conversationId'),
        request: TurnRequest,
        compute: ComputeKind,
        ...text('model'),
        ...maybe({ ...text('sourceDevice workspace'), ...number('createdMs') }),
      },
      TurnDoc,
    ),
    markTurnStopRequestedInternal: internalMutation({ ...conversation, ...maybe(text('turnId')) }, Schema.Boolean),
    saveTurnCheckpointInternal: internalMutation({ ...turn, workspace: WorkspaceSnapshot }, Schema.Boolean),
    updateTurnStateInternal: internalMutation(
      { ...turn, ...maybe({ ...number('state'), ...text('stopReason error'), ...number('updatedMs') }) },
      Schema.Boolean,
    ),
    getTurnInternal: internalQuery(turn, orNull(TurnDoc)),
    getLatestTurnInternal: internalQuery(conversation, orNull(TurnDoc)),
    listTurnsInternal: internalQuery(conversation, list(TurnDoc)),
    saveTurnGitCheckpointInternal: internalMutation(
      { ...turn, ...text('checkpointRef'), gitCheckpoint: GitCheckpoint },
      Schema.Boolean,
    ),
    /** Takes back all turns after the one with the ordinal. */
    rewindConversationInternal: internalMutation(
      { ...conversation, ...number('targetOrdinal') },
      record({ ...flag('ok'), ...texts('rolledBackTurnIds'), ...number('removedEventCount lastEventSeq') }),
    ),
    pruneEmptyShadowConversationInternal: internalMutation(
      text('accountId externalId'),
      record({ ...flag('deleted'), ...text('reason') }),
    ),
    listEnvironmentsInternal: internalQuery(text('accountId'), list(EnvironmentDoc)),
    getEnvironmentInternal: internalQuery(text('accountId envId'), orNull(EnvironmentDoc)),
    upsertEnvironmentInternal: internalMutation(
      {
        ...text('accountId envId'),
        ...maybe(text('teamId')),
        ...text('name description image'),
        repos: list(RepoRef),
        ...text('setupCommand'),
        ...flag('isDefault'),
      },
      EnvironmentDoc,
    ),
    removeEnvironmentInternal: internalMutation(
      { ...text('accountId envId'), ...maybe(text('fallbackDefaultEnvId')) },
      Schema.Boolean,
    ),
    getGitHubStatusInternal: internalQuery(text('accountId'), orNull(GitHubStatusDoc)),
    disconnectGitHubInternal: internalMutation(text('accountId'), Schema.Null),
    resolveConversationTenantInternal: internalQuery(
      { ...text('accountId'), ...maybe({ ...text('teamId projectId'), ...flag('requireWrite') }) },
      ConversationTenantDecision,
    ),
    importEventsBatchInternal: internalMutation(
      { ...conversation, events: list(record(importedEvent)), ...maybe(text('workspace sourceDevice')) },
      EventImportResult,
    ),
    ...controlFunctions,
  },
})
