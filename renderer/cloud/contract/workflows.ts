/*
 * Describes the tables for workflows, their runs, their key-value entries and their signals, and
 * the calls that read and write them. The table fields are the one source: the row shapes are
 * derived from them, and several mutations take the same fields as arguments. A changed column
 * therefore changes what those calls accept and answer. One query is open to clients; the others
 * are internal to the backend.
 */
import { Schema } from 'effect'
import { WorkflowRunStatus } from '../records/workflows.ts'
import { docOf, group, internalMutation, internalQuery, query, table } from './define.ts'
import { either, flag, list, maybe, number, oneOf, orNull, record, text, texts, without } from './fields.ts'

/** A project's workflows and their runs, what they keep from one to the next, and the signals that wake them. */

const WorkflowSignalStatus = oneOf('buffered delivered expired')
/** A run that waits under a name, or a channel of a workflow. */
const address = text('targetRunId waitName workflowName channel')

/**
 * In an index the order of the fields counts: a lookup fixes them from the left and can take a
 * range on the next one. With `status resumesAtMs`, for example, one status is fixed and the runs
 * due before a given time are read. An index doesn't make its fields unique, so `workflowId
 * idempotencyKey` finds a run but doesn't by itself prevent a second. Columns that end in `Json`
 * are plain text here, so the schema doesn't check what is inside them.
 */
const tables = {
  projectWorkflows: table(
    {
      ...text('workflowId projectId accountId'),
      ...maybe(text('teamId')),
      ...text('name'),
      ...number('version'),
      ...text('description'),
      ...flag('enabled'),
      ...maybe(number('concurrency')),
      ...text('asksJson triggersJson'),
      ...maybe(text('webhookSecretHash')),
      ...text('definitionJson'),
      ...number('createdMs updatedMs'),
    },
    {
      by_workflowId: 'workflowId',
      by_project: 'projectId updatedMs',
      by_project_name_version: 'projectId name version',
      by_enabled: 'enabled updatedMs',
    },
  ),
  workflowKv: table(
    { ...text('projectId key valueJson'), ...number('version updatedMs') },
    { by_project_key: 'projectId key', by_project: 'projectId' },
  ),
  workflowRuns: table(
    {
      ...text('runId workflowId workflowName'),
      ...number('workflowVersion'),
      ...text('projectId accountId idempotencyKey'),
      ...maybe(text('parentRunId')),
      ...text('title'),
      status: WorkflowRunStatus,
      ...maybe(text('detail')),
      ...texts('tags'),
      ...maybe(text('subjectJson')),
      ...text('payloadJson'),
      ...maybe(text('resultJson')),
      ...text('stepsJson questionsJson journalJson'),
      ...number('pauses'),
      ...maybe(number('resumesAtMs')),
      ...number('startedMs'),
      ...maybe(number('endedMs')),
      ...number('updatedMs'),
    },
    {
      by_runId: 'runId',
      by_workflow_idempotency: 'workflowId idempotencyKey',
      by_project_updated: 'projectId updatedMs',
      by_project_status: 'projectId status updatedMs',
      by_status_resumesAt: 'status resumesAtMs',
      by_parentRunId: 'parentRunId',
    },
  ),
  workflowSignals: table(
    {
      ...text('signalId projectId'),
      ...maybe(address),
      ...text('payloadJson'),
      status: WorkflowSignalStatus,
      ...number('expiresAtMs createdMs'),
      ...maybe(number('deliveredMs')),
    },
    {
      by_signalId: 'signalId',
      by_project_run_wait: 'projectId targetRunId waitName status',
      by_project_workflow_channel: 'projectId workflowName channel status',
      by_status_expires: 'status expiresAtMs',
    },
  ),
}
/**
 * The whole row, `webhookSecretHash` included, so it belongs in answers of internal calls only.
 */
const Workflow = docOf(tables.projectWorkflows)
/**
 * `resultJson`, `endedMs` and `resumesAtMs` may be absent, so a reader can't count on them.
 */
const Run = docOf(tables.workflowRuns)
const Entry = docOf(tables.workflowKv)
/**
 * `deliveredMs` may be absent, and so may each part of the address, since a signal can name a run
 * or a channel.
 */
const Signal = docOf(tables.workflowSignals)

/**
 * This goes out to clients, so the hash of the webhook secret is taken off each workflow. A new
 * column reaches clients too unless it is left out here as well. Runs go out whole, with their
 * payload and journal.
 */
const ProjectWorkflowState = record({
  workflows: list(record(without(tables.projectWorkflows.fields, 'webhookSecretHash'))),
  runs: list(Run),
})

/**
 * `op` tells the two kinds of a batch apart: a `set` needs a `valueJson`, while a `delete` has
 * only the key.
 */
const WorkflowKvOp = record({ op: oneOf('set'), ...text('key valueJson') })

/**
 * Where fields are spread twice, the later spread wins. That is how `createdMs` and `updatedMs`,
 * required in the table, become optional for `upsertWorkflowInternal`, and `status` for
 * `enqueueSignalInternal`. A new signal can't carry `deliveredMs`; that time comes with
 * `consumeSignalInternal`. Calls with `orNull` answer null instead of a row, so callers have to
 * handle it, while the lists can simply be empty.
 */
export const workflows = group('workflows', {
  tables,
  functions: {
    listProjectWorkflowState: query(
      { ...text('projectId'), ...maybe(number('runLimit')) },
      orNull(ProjectWorkflowState),
    ),
    upsertWorkflowInternal: internalMutation(
      { ...tables.projectWorkflows.fields, ...maybe(number('createdMs updatedMs')) },
      Workflow,
    ),
    deleteWorkflowInternal: internalMutation(text('projectId workflowId'), Schema.Boolean),
    listWorkflowsInternal: internalQuery(text('projectId'), list(Workflow)),
    getWorkflowInternal: internalQuery(text('workflowId'), orNull(Workflow)),
    upsertRunInternal: internalMutation(tables.workflowRuns.fields, Run),
    getRunInternal: internalQuery(text('runId'), orNull(Run)),
    getRunByIdempotencyInternal: internalQuery(text('workflowId idempotencyKey'), orNull(Run)),
    listRunsInternal: internalQuery(
      { ...text('projectId'), ...maybe({ status: WorkflowRunStatus, ...number('limit') }) },
      list(Run),
    ),
    kvGetInternal: internalQuery(text('projectId key'), orNull(Entry)),
    kvSetInternal: internalMutation(text('projectId key valueJson'), Entry),
    kvDeleteInternal: internalMutation(text('projectId key'), Schema.Boolean),
    kvListInternal: internalQuery({ ...text('projectId'), ...maybe(text('prefix')) }, list(Entry)),
    kvApplyBatchInternal: internalMutation(
      {
        ...text('projectId'),
        ops: list(either(WorkflowKvOp, record({ op: oneOf('delete'), ...text('key') }))),
      },
      record(number('applied')),
    ),
    enqueueSignalInternal: internalMutation(
      { ...without(tables.workflowSignals.fields, 'deliveredMs'), ...maybe({ status: WorkflowSignalStatus }) },
      Signal,
    ),
    consumeSignalInternal: internalMutation({ ...text('signalId'), ...number('deliveredMs') }, orNull(Signal)),
    listBufferedSignalsInternal: internalQuery(
      { ...text('projectId'), ...maybe({ ...address, ...number('nowMs') }) },
      list(Signal),
    ),
  },
})
