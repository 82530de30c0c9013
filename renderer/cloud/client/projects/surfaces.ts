/*
 * Describes the data that goes back and forth about surfaces: their revisions, the actions that
 * they ask for and the answers to these. The schemas check values at run time, and the interfaces
 * of the same names give their types. `SurfaceRevision` is the shared piece, used in the list, in
 * the bridge's answer and in `readSurfaceRevision`.
 */
import { Schema } from 'effect'
import { flag, list, maybe, nullable, number, oneOf, record, text, texts } from '../../contract/fields.ts'
import { Disposition, WorkItemState } from './work-graph.ts'

/** Pages in a project's library that agents draw and people work with: each change makes a new revision. */

export const SurfaceRevision = record({
  ...text('revisionId itemId projectId'),
  ...number('revision'),
  ...text('title mimeType content summary sha256'),
  ...number('byteLength'),
  ...maybe(text('mcpAppMetaJson bridgeActionSummary sourceConversationId')),
  ...text('actorAccountId'),
  ...number('createdMs'),
})
export interface SurfaceRevision extends Schema.Schema.Type<typeof SurfaceRevision> {}

/**
 * `itemId` stands beside the list, so an empty list still tells whose it is.
 */
export const SurfaceRevisionList = record({ ...text('itemId'), revisions: list(SurfaceRevision) })
export interface SurfaceRevisionList extends Schema.Schema.Type<typeof SurfaceRevisionList> {}

/** What a surface asks of its project. */
export const SurfaceBridgeAction = record({
  action: oneOf('resolve_interactions submit_turn patch_work_items'),
  ...maybe({
    ...number('expectedRevision'),
    ...text('summaryNote'),
    interactions: list(record({ ...text('interactionId'), ...maybe(text('choiceId freeformText')) })),
    workPatches: list(
      record({
        ...text('workItemId'),
        ...maybe({ disposition: Disposition, state: WorkItemState, ...number('timeboxEstimateDays') }),
      }),
    ),
    ...text('turnText targetConversationId nextContent'),
  }),
})
export interface SurfaceBridgeAction extends Schema.Schema.Type<typeof SurfaceBridgeAction> {}

/**
 * `revision` isn't optional here: an answer without a whole one doesn't fit the schema, so code
 * that has decoded it can read `revision` without a check.
 */
export const SurfaceBridgeAnswer = record({
  ...flag('ok'),
  ...text('action itemId'),
  revision: SurfaceRevision,
  ...texts('resolvedInteractionIds patchedWorkItemIds'),
  ...nullable(text('submittedConversationId')),
})

/** Null for what isn't one. */
export const readSurfaceRevision = (value: unknown): SurfaceRevision | null =>
  Schema.is(SurfaceRevision)(value) ? value : null
