import type { Schema } from 'effect'
import { AgentRuntimeKind } from '#shared/contracts/agent-runtime.ts'
import { either, flag, list, maybe, nullable, number, oneOf, record, text, texts } from '../contract/fields.ts'
import { ExecutionTarget, HarnessKind, ThreadEffort } from '../contract/thread-settings.ts'

/** How the coordinator of a project turns what a person asks for into tasks, each for a thread of its own. */

export const PlannedTask = record({
  ...text('id title prompt branchName'),
  executionTarget: ExecutionTarget,
  ...maybe({
    ...nullable(text('desktopHostId providerAccountId runtimeId runtimeLabel')),
    runtimeKind: AgentRuntimeKind,
    ...nullable(text('model')),
    effort: ThreadEffort,
    harness: HarnessKind,
    ...nullable(text('executionWarning')),
    /** How many requests it was made of. */
    ...number('coalescedFromCount'),
    ...flag('deferred selected'),
  }),
})
export interface PlannedTask extends Schema.Schema.Type<typeof PlannedTask> {}

/** Choosing an option sends its `promptReply`. */
export const ClarifyingQuestion = record({
  ...text('id question'),
  options: list(record({ ...text('id label'), ...maybe(text('description')), ...text('promptReply') })),
})
export interface ClarifyingQuestion extends Schema.Schema.Type<typeof ClarifyingQuestion> {}

export const CoordinatorPlan = record({
  ...text('id summary'),
  ...number('rawIntentCount coalescedTaskCount'),
  tasks: list(PlannedTask),
  clarifyingQuestions: list(ClarifyingQuestion),
  ...number('createdAtMs'),
})
export interface CoordinatorPlan extends Schema.Schema.Type<typeof CoordinatorPlan> {}

/** What it has done in a turn. */
export const CoordinatorAction = record({
  action: either(
    oneOf('spawned_threads routed_followup replied_coordinator created_routine'),
    oneOf('updated_memory updated_preferences merged_prs paused'),
  ),
  ...text('coordinatorConversationId summary'),
  ...texts('spawnedThreadIds'),
  ...nullable(text('routedThreadId routineId')),
  ...texts('mergedPrIds'),
  ...maybe(nullable({ proposedPlan: CoordinatorPlan })),
})
export interface CoordinatorAction extends Schema.Schema.Type<typeof CoordinatorAction> {}
