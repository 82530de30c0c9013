/*
 * Describes the workflows of a project as schemas and takes the TypeScript types from them, so
 * that one declaration serves both for the data and for the code that uses it. Small records are
 * nested in larger ones: triggers in a definition, steps and questions in a run, and all of these,
 * with the webhook deliveries, in the view of a project. The schemas are constants evaluated from
 * top to bottom, so one has to stand above those that use it.
 */
import { Schema } from 'effect'
import { AgentRuntimeKind } from '#shared/contracts/agent-runtime.ts'
import { flag, list, maybe, nullable, number, oneOf, record, text, textMap, texts } from '../contract/fields.ts'
import { ExecutionTarget, ThreadEffort } from '../contract/thread-settings.ts'
import { ProviderKind } from './provider-accounts.ts'

/**
 * Workflows of a project: set series of steps that start at set times, or when something happens elsewhere. Their runs can
 * take days, ask people and pause.
 */

export const WorkflowRunStatus = oneOf('running waiting queued paused completed stopped skipped cancelled')
/**
 * Shares its name with the schema above: the value goes into other schemas, the type into
 * annotations. A status added to the list reaches both.
 */
export type WorkflowRunStatus = typeof WorkflowRunStatus.Type

/** What it needs depends on its kind. */
export const WorkflowTrigger = record({
  ...text('id'),
  kind: oneOf('cron every daily webhook github_pr github_issue'),
  ...text('label'),
  ...maybe({
    ...text('cronExpression timezone'),
    ...number('intervalMs'),
    ...text('timeOfDay'),
    weekdays: list(Schema.Number),
    ...text('webhookName webhookPath'),
    signature: record({
      ...text('header'),
      ...maybe({ ...text('prefix'), encoding: oneOf('hex base64'), ...flag('required') }),
    }),
    ...text('repoSlug'),
    ...texts('eventActions labels'),
  }),
})
/**
 * Taken from the schema, so a field is added there and not here.
 */
export interface WorkflowTrigger extends Schema.Schema.Type<typeof WorkflowTrigger> {}

export const WorkflowDefinition = record({
  ...text('workflowId projectId name'),
  ...number('version'),
  ...text('description'),
  ...flag('enabled'),
  /** How many runs there can be at once. */
  ...nullable(number('concurrency')),
  asks: textMap,
  triggers: list(WorkflowTrigger),
  ...number('createdAtMs updatedAtMs'),
})
export interface WorkflowDefinition extends Schema.Schema.Type<typeof WorkflowDefinition> {}

/** A run waits for its answer. */
export const WorkflowQuestion = record({
  ...text('runId workflowId workflowName projectId stepName title'),
  ...maybe(text('body kind kindLabel')),
  choices: list(record({ ...text('value'), ...maybe({ ...text('description'), ...flag('requireReason') }) })),
  links: list(record(text('label url'))),
  ...maybe(text('dataJson threadId')),
  ...number('askedAtMs'),
  ...maybe(nullable(number('deadlineMs'))),
})
/**
 * A question names its run, workflow and project itself, because it is also listed outside its
 * run, in the view of the project.
 */
export interface WorkflowQuestion extends Schema.Schema.Type<typeof WorkflowQuestion> {}

/**
 * A step has fewer statuses than a run: waiting and pausing show in the status of the run. What is
 * known at the end of a step is nullable, and what concerns agents, child runs and queues is in
 * the optional group, since one shape serves all kinds of step.
 */
export const WorkflowStep = record({
  ...text('name'),
  kind: oneOf('step agent ask wait sleep queue run'),
  status: oneOf('running completed failed cancelled'),
  ...number('attempts startedAtMs'),
  ...nullable({ ...number('endedAtMs'), ...text('detail resultJson said') }),
  ...maybe({
    provider: ProviderKind,
    ...text('providerAccountId runtimeId'),
    runtimeKind: AgentRuntimeKind,
    ...text('runtimeLabel model'),
    effort: ThreadEffort,
    executionTarget: ExecutionTarget,
    ...text('threadId worktreeBranch childRunId poolName'),
    ...number('queueAhead'),
  }),
})
export interface WorkflowStep extends Schema.Schema.Type<typeof WorkflowStep> {}

/**
 * Payload and result are carried as JSON in a text, so this schema says nothing of what is in
 * them.
 */
export const WorkflowRun = record({
  ...text('runId workflowId workflowName'),
  ...number('workflowVersion'),
  ...text('projectId idempotencyKey'),
  ...nullable(text('parentRunId')),
  ...text('title'),
  status: WorkflowRunStatus,
  ...nullable(text('detail')),
  ...texts('tags'),
  /** What it is about. */
  ...nullable({
    subject: record({ kind: oneOf('issue pull_request thread url'), ...text('key title'), ...maybe(text('url')) }),
  }),
  ...text('payloadJson'),
  ...nullable(text('resultJson')),
  steps: list(WorkflowStep),
  openQuestions: list(WorkflowQuestion),
  ...number('pauses'),
  ...nullable(number('resumesAtMs')),
  ...number('startedAtMs'),
  ...nullable(number('endedAtMs')),
  ...number('updatedAtMs'),
})
export interface WorkflowRun extends Schema.Schema.Type<typeof WorkflowRun> {}

/** A call from outside that should start a run. */
export const WebhookDelivery = record({
  ...text('deliveryId projectId workflowId workflowName triggerName'),
  ...number('receivedAtMs'),
  status: oneOf('accepted deduplicated rejected_signature rate_limited filtered too_large'),
  ...nullable(text('runId')),
  headersRedacted: textMap,
  ...nullable(text('renderedPreview error')),
})
export interface WebhookDelivery extends Schema.Schema.Type<typeof WebhookDelivery> {}

/**
 * Open questions are here and in each run as well. Nothing in the schema ties the two lists
 * together, so whoever changes one has to think of the other.
 */
export const ProjectWorkflowsView = record({
  ...text('projectId'),
  workflows: list(WorkflowDefinition),
  runs: list(WorkflowRun),
  openQuestions: list(WorkflowQuestion),
  deliveries: list(WebhookDelivery),
  /** For the person. */
  ...nullable(text('error')),
})
export interface ProjectWorkflowsView extends Schema.Schema.Type<typeof ProjectWorkflowsView> {}

/**
 * Built from the fields of the view, so a field added there is part of the answer, too.
 */
export const ProjectWorkflowsAnswer = record(maybe(ProjectWorkflowsView.fields))

/**
 * Makes new arrays with each call, so callers don't share them. The return type demands every
 * required field: one that is added to the view has to be added here.
 */
export const emptyWorkflowsView = (projectId = ''): ProjectWorkflowsView => ({
  projectId,
  workflows: [],
  runs: [],
  openQuestions: [],
  deliveries: [],
  error: null,
})
