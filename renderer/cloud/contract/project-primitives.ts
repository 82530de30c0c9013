/*
 * Declares the tables and calls for questions put to people, work items, library revisions and the
 * rules that route attention. The row shapes derived from the tables serve as results, while the
 * upserts subtract from the same fields what a caller may not set. Work items and library
 * revisions carry a revision number, which a writer can send back as `expectedRevision` to detect
 * a write in between. Calls made with `query` read by project or inbox; every write is an internal
 * mutation.
 */
import { Schema } from 'effect'
import {
  AttentionRoutingRule,
  InteractionChoice,
  InteractionExternalBinding,
  InteractionKind,
  InteractionLink,
  InteractionResumeMode,
  InteractionState,
  InteractionTargetKind,
} from '#shared/contracts/interactions.ts'
import { docOf, group, internalMutation, internalQuery, query, refusal, table } from './define.ts'
import { flag, list, maybe, number, oneOf, orNull, record, text, texts, without } from './fields.ts'

/** What a project asks of people, what is to be done in it, and the versions of what lies in its library. */

const WorkItemKind = oneOf('work initiative project milestone cycle decision')
/**
 * Required on each work item, unlike `disposition`, which is a separate and optional judgement. An
 * item can be `open` and marked `defer` at once, so neither can be derived from the other.
 */
const WorkItemState = oneOf('open in_progress blocked resolved cancelled superseded archived')
/**
 * Has its own index, `by_project_disposition`, next to the one for kind and state. An item without
 * a disposition is valid, so readers must handle its absence.
 */
const WorkItemDisposition = oneOf('keep_full keep_reduced defer cut accepted rejected')
/**
 * Read from the item that holds the relation towards its target: `blocks` on item A with target B
 * means that A blocks B. The schema has no opposite value such as "blocked by", so the direction
 * matters when writing one.
 */
const WorkItemRelationType = oneOf('parent blocks related duplicate supersedes')

/**
 * Stored as a list inside the work item's own row. No index covers `targetWorkItemId`, so finding
 * the items that point at a given one means reading the project's items. The target is plain text,
 * and this shape doesn't check that such an item exists.
 */
const WorkItemRelation = record({
  type: WorkItemRelationType,
  ...text('targetWorkItemId'),
  ...maybe(texts('evidenceRefs')),
})
/** The issue elsewhere that a piece of work mirrors. */
const ExternalSource = record({
  system: oneOf('github linear nostr_nip34 spec_import'),
  ...text('externalId'),
  ...maybe(text('url revision')),
})

/**
 * The state indexes end in `updatedMs`, so one state's entries can be read by their latest change.
 * Library revisions have only `createdMs` and no `updatedMs`, as each revision is a row of its own
 * under an `itemId` and a number. The routing rules take their fields straight from the shared
 * contract, so `ruleId`, `accountId` and `updatedMs` must keep those names there or the indexes
 * here no longer match.
 */
const tables = {
  interactions: table(
    {
      ...text('interactionId'),
      ...maybe(text('projectId teamId')),
      ...text('accountId'),
      ...maybe(text('recipientAccountId recipientRef')),
      targetKind: InteractionTargetKind,
      ...text('targetId'),
      ...maybe(text('targetSubId')),
      kind: InteractionKind,
      state: InteractionState,
      ...text('title prompt'),
      choices: list(InteractionChoice),
      ...flag('allowFreeform'),
      ...maybe({
        ...flag('requireReason'),
        contextLinks: list(InteractionLink),
        ...text('draftPayloadJson contextArtifactId'),
      }),
      resumeMode: InteractionResumeMode,
      externalBindings: list(InteractionExternalBinding),
      ...maybe({
        ...text('primaryReplyTokenDigest resolutionJson resolvedByAccountId resolvedByLabel'),
        ...number('deadlineMs'),
      }),
      ...number('createdMs updatedMs'),
      ...maybe(number('resolvedMs')),
    },
    {
      by_interactionId: 'interactionId',
      by_project_state: 'projectId state updatedMs',
      by_account_state: 'accountId state updatedMs',
      by_recipient_state: 'recipientAccountId state updatedMs',
      by_target: 'targetKind targetId createdMs',
      by_replyTokenDigest: 'primaryReplyTokenDigest',
    },
  ),
  workItems: table(
    {
      ...text('workItemId projectId'),
      ...maybe(text('teamId')),
      ...number('revision'),
      kind: WorkItemKind,
      ...text('title body'),
      ...maybe(text('accountableAccountId')),
      state: WorkItemState,
      ...maybe({ disposition: WorkItemDisposition, ...text('frame acceptance') }),
      relations: list(WorkItemRelation),
      ...texts('resources labels'),
      ...maybe({ ...number('dueAtMs timeboxEstimateDays'), externalSource: ExternalSource }),
      ...text('createdByAccountId'),
      ...number('createdMs updatedMs'),
    },
    {
      by_workItemId: 'workItemId',
      by_project_updated: 'projectId updatedMs',
      by_project_kind_state: 'projectId kind state updatedMs',
      by_project_disposition: 'projectId disposition updatedMs',
      by_accountable: 'accountableAccountId state updatedMs',
    },
  ),
  projectLibraryRevisions: table(
    {
      ...text('revisionId itemId projectId'),
      ...number('revision'),
      ...text('title mimeType content'),
      ...maybe(text('storageId')),
      ...text('sha256'),
      ...number('byteLength'),
      ...maybe(text('mcpAppMetaJson bridgeActionSummary sourceConversationId sourceTurnId sourceWorkflowRunId')),
      ...text('createdByAccountId'),
      ...number('createdMs'),
    },
    { by_revisionId: 'revisionId', by_item_revision: 'itemId revision', by_project_created: 'projectId createdMs' },
  ),
  attentionRoutingRules: table(AttentionRoutingRule.fields, {
    by_ruleId: 'ruleId',
    by_account_updated: 'accountId updatedMs',
  }),
}
/**
 * Includes the outcome fields, `resolutionJson` to `resolvedMs`, which are optional because an
 * interaction exists before it is resolved. The upsert doesn't accept them; they belong to
 * `resolveInteractionInternal`.
 */
const Interaction = docOf(tables.interactions)
/**
 * Carries `revision`, the number a caller can return as `expectedRevision` on its next write. That
 * makes the result of one upsert enough to prepare the following one.
 */
const WorkItem = docOf(tables.workItems)
/**
 * Has no `summary`, although `appendLibraryRevisionInternal` requires one. The column of that name
 * is on `projectLibraryItems`, so a reader of old revisions can't expect a summary for each.
 */
const LibraryRevision = docOf(tables.projectLibraryRevisions)
const RoutingRule = docOf(tables.attentionRoutingRules)

/** Somebody else has written meanwhile. */
const RevisionConflictError = refusal('RevisionConflictError', {
  ...text('resourceId'),
  ...number('expectedRevision currentRevision'),
})
/**
 * Declared by the three queries that take a `projectId`. `listAttentionInbox` takes no project or
 * account and declares no refusal.
 */
const PrimitiveAccessDeniedError = refusal('PrimitiveAccessDeniedError', text('reason'))

/**
 * Supplies creator and time for work items and library revisions, whose own columns for these
 * aren't accepted as arguments. Interactions and routing rules take `nowMs` without an actor.
 */
const byActor = { ...text('actorAccountId'), ...number('nowMs') }

/**
 * The two nested `without` calls on interactions act as one list of eight removed fields.
 * `expectedRevision` is optional in both writes that know it, so a caller may write without
 * stating what it has read. On a conflict the refusal carries both numbers, for instance expected
 * 3 and current 4, which tells the caller to read again before retrying. Resolving answers null as
 * well as a row, while deleting a rule answers only with a boolean. Each list but the reply token
 * lookup takes an optional `limit`.
 */
export const projectPrimitives = group('projectPrimitives', {
  tables,
  functions: {
    upsertInteractionInternal: internalMutation(
      {
        ...without(
          without(tables.interactions.fields, 'requireReason contextLinks resolutionJson resolvedByAccountId'),
          'resolvedByLabel createdMs updatedMs resolvedMs',
        ),
        ...number('nowMs'),
      },
      Interaction,
    ),
    resolveInteractionInternal: internalMutation(
      {
        ...text('interactionId'),
        state: InteractionState,
        ...maybe(text('resolutionJson resolvedByAccountId resolvedByLabel')),
        ...number('nowMs'),
      },
      orNull(Interaction),
    ),
    getInteractionByReplyTokenInternal: internalQuery(text('replyTokenDigest'), orNull(Interaction)),
    listProjectInteractions: query(
      { ...text('projectId'), ...maybe({ state: InteractionState, ...number('limit') }) },
      list(Interaction),
      PrimitiveAccessDeniedError,
    ),
    listAttentionInbox: query(maybe({ state: InteractionState, ...number('limit') }), list(Interaction)),
    upsertWorkItemInternal: internalMutation(
      {
        ...text('workItemId projectId'),
        ...maybe({ ...text('teamId'), ...number('expectedRevision') }),
        ...without(tables.workItems.fields, 'revision createdByAccountId createdMs updatedMs'),
        ...byActor,
      },
      WorkItem,
      RevisionConflictError,
    ),
    listProjectWorkItems: query(
      {
        ...text('projectId'),
        ...maybe({ kind: WorkItemKind, state: WorkItemState, disposition: WorkItemDisposition, ...number('limit') }),
      },
      list(WorkItem),
      PrimitiveAccessDeniedError,
    ),
    appendLibraryRevisionInternal: internalMutation(
      {
        ...text('revisionId itemId projectId'),
        ...maybe(number('expectedRevision')),
        ...text('title mimeType content summary'),
        ...maybe(text('storageId')),
        ...text('sha256'),
        ...number('byteLength'),
        ...maybe(text('mcpAppMetaJson bridgeActionSummary sourceConversationId sourceTurnId sourceWorkflowRunId')),
        ...byActor,
      },
      LibraryRevision,
      RevisionConflictError,
    ),
    listLibraryRevisions: query(
      { ...text('projectId itemId'), ...maybe(number('limit')) },
      list(LibraryRevision),
      PrimitiveAccessDeniedError,
    ),
    listWorkItemsByProjectInternal: internalQuery({ ...text('projectId'), ...maybe(number('limit')) }, list(WorkItem)),
    listLibraryRevisionsInternal: internalQuery(
      { ...text('itemId'), ...maybe(number('limit')) },
      list(LibraryRevision),
    ),
    upsertAttentionRoutingRuleInternal: internalMutation(
      { ...without(AttentionRoutingRule.fields, 'createdMs updatedMs'), ...number('nowMs') },
      RoutingRule,
    ),
    listAttentionRoutingRulesInternal: internalQuery(
      { ...text('accountId'), ...maybe(number('limit')) },
      list(RoutingRule),
    ),
    deleteAttentionRoutingRuleInternal: internalMutation(text('accountId ruleId'), Schema.Boolean),
  },
})
