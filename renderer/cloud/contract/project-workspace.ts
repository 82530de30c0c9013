/*
 * Declares what surrounds a project's conversations: connectors, library items, pull requests,
 * routines with their runs, and the calls on them. The calls in `functions` are registered twice,
 * once as they are and once through `twinsOf`, so one declaration shapes both sets. Routine runs
 * have a further set of internal calls for claiming, attempting, retrying and completing, tied
 * together by `runId`. Merge queue calls work across projects and report counts.
 */
import { Schema } from 'effect'
import { ConversationDoc } from './conversations.ts'
import {
  docOf,
  group,
  internalAction,
  internalMutation,
  internalQuery,
  mutation,
  query,
  refusal,
  table,
  twinsOf,
} from './define.ts'
import {
  either,
  flag,
  list,
  maybe,
  nullable,
  number,
  oneOf,
  orNull,
  record,
  storedFile,
  text,
  texts,
} from './fields.ts'
import {
  LibraryComment,
  LibraryItemKind,
  ProjectVisibility,
  PullRequestStatus,
  RoutineOverlapPolicy,
} from './project-records.ts'
import { ProjectAccessDeniedError, ProjectActivityDoc, ProjectDoc, ProjectNotFoundError } from './projects.ts'
import { ExecutionTarget, HarnessKind, ProviderCapabilities, ThreadEffort, TriageState } from './thread-settings.ts'
import { workResult } from './work-result.ts'

/** What a project holds around its conversations: pull requests, a library, routines, connectors and a memory. */

const RoutineRunState = oneOf(
  'scheduled queued running verifying succeeded failed skipped_overlap skipped_misfire dead_letter',
)

/**
 * A routine is the standing plan, and `routineRuns` has a row for each run of it with its own
 * state, attempts and lease. `by_enabled_nextRun` finds enabled routines by due time,
 * `by_state_lease` finds runs in one state by lease end, and `by_idempotencyKey` finds a run that
 * already exists for a key. Pull requests can be found by repository with either a number or a
 * branch. Library comments sit in a list inside the item, so adding one changes the item's row.
 */
const tables = {
  projectConnectors: table(
    {
      ...text('connectorId projectId connectorSlug name category description'),
      ...flag('enabled'),
      ...text('configJson'),
      ...number('connectedMs updatedMs'),
    },
    { by_connectorId: 'connectorId', by_project_slug: 'projectId connectorSlug', by_project: 'projectId updatedMs' },
  ),
  projectLibraryItems: table(
    {
      ...text('itemId projectId'),
      kind: LibraryItemKind,
      ...text('folder title mimeType content summary'),
      ...maybe({
        ...text('sourceConversationId sourceTurnId sourceWorkflowRunId'),
        ...number('revision'),
        ...text('mcpAppMetaJson'),
        ...texts('linkedInteractionIds linkedWorkItemIds'),
        visibility: ProjectVisibility,
        ...text('storageId'),
        ...number('byteLength'),
        ...text('fileName'),
      }),
      ...flag('pinned'),
      comments: list(LibraryComment),
      ...text('createdByAccountId'),
      ...number('createdMs updatedMs'),
    },
    { by_itemId: 'itemId', by_project: 'projectId updatedMs' },
  ),
  projectPullRequests: table(
    {
      ...text('prId projectId conversationId repoSlug'),
      ...number('prNumber'),
      ...text('title url branchName'),
      status: PullRequestStatus,
      ...number('additions deletions ciPassed ciInProgress ciFailed'),
      ...flag('autoFixCi autoMerge'),
      ...number('createdMs updatedMs'),
    },
    {
      by_prId: 'prId',
      by_project: 'projectId updatedMs',
      by_conversation: 'conversationId updatedMs',
      by_repo_pr: 'repoSlug prNumber',
      by_repo_branch: 'repoSlug branchName',
    },
  ),
  /** A prompt that starts a conversation at set times. */
  projectRoutines: table(
    {
      ...text('routineId projectId name scheduleLabel cronExpression timezone prompt'),
      ...flag('enabled'),
      ...maybe(number('lastRunMs nextRunMs')),
      ...text('lastStatus'),
      ...maybe({
        ...text('lastSpawnedConversationId'),
        ...number('misfireWindowMs'),
        overlapPolicy: RoutineOverlapPolicy,
        ...number('maxRetries'),
      }),
      ...number('createdMs updatedMs'),
    },
    { by_routineId: 'routineId', by_project: 'projectId updatedMs', by_enabled_nextRun: 'enabled nextRunMs' },
  ),
  routineRuns: table(
    {
      ...text('runId routineId projectId accountId'),
      ...number('scheduledSlotUtc'),
      ...text('idempotencyKey'),
      state: RoutineRunState,
      ...number('attempt maxAttempts leaseExpiresMs'),
      ...maybe(text('workId conversationId error receiptSummary')),
      ...number('createdMs updatedMs'),
    },
    {
      by_runId: 'runId',
      by_idempotencyKey: 'idempotencyKey',
      by_routine_created: 'routineId createdMs',
      by_project_created: 'projectId createdMs',
      by_state_lease: 'state leaseExpiresMs',
    },
  ),
}
/**
 * Has a project and a conversation but no account. That is why `findPullRequestsByRepoInternal`,
 * which starts from a repository alone, adds `ownerAccountId` beside each one.
 */
const PullRequest = docOf(tables.projectPullRequests)
/**
 * Comes with its whole list of comments, so `addLibraryComment` can answer with the item and the
 * caller needs no second read. `revision` is optional here, though it is required on the rows of
 * `projectLibraryRevisions`.
 */
const LibraryItem = docOf(tables.projectLibraryItems)
/**
 * `lastStatus` is free text and required, even for a routine that hasn't run and so has no
 * `lastRunMs`. Code that branches on it can't rely on the closed set in `RoutineRunState`.
 */
const Routine = docOf(tables.projectRoutines)
/**
 * Keeps `attempt`, `maxAttempts` and `leaseExpiresMs` on the row, so the state of a retry outlives
 * the call that started it. `conversationId` and `error` are optional, as a run has neither at
 * first.
 */
const RoutineRun = docOf(tables.routineRuns)
/**
 * Requires a name, category, description and configuration, which `toggleConnector` leaves
 * optional. When that call creates a row for a new slug, values for these must come from somewhere
 * other than the arguments.
 */
const Connector = docOf(tables.projectConnectors)

/**
 * One union for all the mutations in `functions`, so callers handle the same three refusals
 * everywhere. The two queries there don't declare it: `getWorkspace` answers null instead, and
 * `listRoutineRuns` gives a list.
 */
const WorkspaceError = either(
  refusal('InvalidWorkspaceActionError', text('reason')),
  ProjectNotFoundError,
  ProjectAccessDeniedError,
)

/** How far a pull request is. */
const pullRequestState = {
  ...number('additions deletions ciPassed ciInProgress ciFailed'),
  ...flag('autoFixCi autoMerge'),
}

/**
 * Kept apart from the group because it is spread there and also passed to `twinsOf`. In the
 * upserts the row's own id is optional, so a caller can write without having one yet. In
 * `updateThreadState` a field may be absent, null or set, but null passes only where `nullable`
 * allows it: `snoozedUntilMs: null` is valid and `title: null` is not. `updatePullRequest` takes
 * no repository or number, so it can't move an entry to another pull request.
 */
const functions = {
  getWorkspace: query(
    text('projectId'),
    orNull(
      record({
        project: ProjectDoc,
        ...text('coordinatorConversationId'),
        threads: list(ConversationDoc),
        pullRequests: list(PullRequest),
        libraryItems: list(LibraryItem),
        routines: list(Routine),
        connectors: list(Connector),
        activity: list(ProjectActivityDoc),
        ...number('totalTurns'),
      }),
    ),
  ),
  ensureCoordinator: mutation(text('projectId'), Schema.String, WorkspaceError),
  spawnThread: mutation(
    {
      ...text('projectId'),
      ...maybe(text('externalId')),
      ...text('title'),
      ...maybe({
        ...text('branchName'),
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
      }),
    },
    ConversationDoc,
    WorkspaceError,
  ),
  /** A null removes the value. */
  updateThreadState: mutation(
    {
      ...text('projectId conversationId'),
      ...maybe({
        ...text('title branchName'),
        executionTarget: ExecutionTarget,
        ...nullable(text('desktopHostId')),
        triageState: TriageState,
        ...text('triageSummary'),
        ...nullable(text('blockedQuestion')),
        ...number('progressDone progressTotal'),
        ...text('threadModel'),
        threadEffort: ThreadEffort,
        ...nullable(text('providerAccountId')),
        harness: HarnessKind,
        providerCapabilities: ProviderCapabilities,
        ...flag('unread'),
        ...nullable(number('snoozedUntilMs settledAtMs')),
      }),
    },
    orNull(ConversationDoc),
    WorkspaceError,
  ),
  upsertPullRequest: mutation(
    {
      ...text('projectId'),
      ...maybe(text('prId')),
      ...text('conversationId repoSlug'),
      ...number('prNumber'),
      ...text('title'),
      ...maybe({ ...text('url branchName'), status: PullRequestStatus, ...pullRequestState }),
    },
    PullRequest,
    WorkspaceError,
  ),
  updatePullRequest: mutation(
    { ...text('projectId prId'), ...maybe({ status: PullRequestStatus, ...text('title'), ...pullRequestState }) },
    orNull(PullRequest),
    WorkspaceError,
  ),
  upsertLibraryItem: mutation(
    {
      ...text('projectId'),
      ...maybe(text('itemId')),
      kind: LibraryItemKind,
      ...maybe(text('folder')),
      ...text('title'),
      ...maybe(text('mimeType')),
      ...text('content'),
      ...maybe({
        ...text('summary sourceConversationId storageId'),
        ...number('byteLength'),
        ...text('fileName'),
        ...flag('pinned'),
      }),
    },
    LibraryItem,
    WorkspaceError,
  ),
  addLibraryComment: mutation(text('projectId itemId authorLabel text'), orNull(LibraryItem), WorkspaceError),
  removeLibraryItem: mutation(text('projectId itemId'), Schema.Boolean, WorkspaceError),
  upsertRoutine: mutation(
    {
      ...text('projectId'),
      ...maybe(text('routineId')),
      ...text('name'),
      ...maybe(text('scheduleLabel cronExpression timezone')),
      ...text('prompt'),
      ...maybe({
        ...flag('enabled'),
        ...number('nextRunMs misfireWindowMs'),
        overlapPolicy: RoutineOverlapPolicy,
        ...number('maxRetries'),
      }),
    },
    Routine,
    WorkspaceError,
  ),
  listRoutineRuns: query(
    { ...text('projectId'), ...maybe({ ...text('routineId'), ...number('limit') }) },
    list(RoutineRun),
  ),
  toggleRoutine: mutation({ ...text('projectId routineId'), ...flag('enabled') }, orNull(Routine), WorkspaceError),
  removeRoutine: mutation(text('projectId routineId'), Schema.Boolean, WorkspaceError),
  toggleConnector: mutation(
    { ...text('projectId connectorSlug'), ...flag('enabled'), ...maybe(text('name category description configJson')) },
    Connector,
    WorkspaceError,
  ),
  updateMemory: mutation(text('projectId memoryDoc'), ProjectDoc, WorkspaceError),
}

/**
 * All three are optional, so a scheduled call can pass an empty object. Claiming due routines
 * spells out its own arguments, because it has no use for a retry delay.
 */
const dispatch = maybe(number('nowMs limit retryInitialBackoffMs'))
/** The run that is due, and all that it takes. */
const dueRun = {
  ...text('runId routineId projectId accountId name prompt cronExpression timezone'),
  ...number('scheduledSlotUtc'),
  ...text('idempotencyKey'),
}

/**
 * Adds the attempt counts to what a run takes. `executeRoutineRunInternal` accepts `dueRun` and
 * `nextRunMs` without those counts; they are also given by `beginRoutineRunAttemptInternal`, which
 * needs only the `runId`.
 */
const DueRoutineRun = record({ ...dueRun, ...number('attempt maxAttempts nextRunMs') })

/**
 * Counts each way a due run can go, so skipped and deduplicated runs are visible and not just
 * missing from `enqueued`. Expired leases appear as two numbers only; their ids are given by
 * `RoutineLeaseReapResult`.
 */
const RoutineDispatchSummary = record({
  ...number('claimed enqueued deduplicated skippedMisfire skippedOverlap cancelledPrevious'),
  ...number('recoveredExpiredLeases deadLetteredExpiredLeases'),
  ...texts('enqueuedRunIds'),
})

/**
 * Separates runs whose lease ended and that go on from those that are given up as dead letters.
 * Each count has its own list of run ids next to it.
 */
const RoutineLeaseReapResult = record({
  ...number('recovered deadLettered'),
  ...texts('recoveredRunIds deadLetteredRunIds'),
})
/**
 * Says whether the attempt may start. The counts are required even when `proceed` is false, while
 * `reason` is optional, so a caller must not depend on an explanation being there.
 */
const RoutineAttemptDecision = record({
  ...flag('proceed'),
  ...number('attempt maxAttempts'),
  ...maybe(text('reason')),
})

/**
 * Has no `failed` outcome. An attempt's error is reported through
 * `recordRoutineRunAttemptErrorInternal`, together with `retryable`, so code reading this result
 * must not take the three outcomes for the full list of endings.
 */
const RoutineRunExecution = record({
  outcome: oneOf('succeeded skipped unconfigured'),
  ...text('runId'),
  ...number('attempt'),
  ...maybe({ ...number('httpStatus'), ...text('conversationId receiptSummary reason') }),
})

/**
 * Travels with the queued work and returns in `onRoutineWorkCompleteInternal`, which can then name
 * the run and its project without a lookup by `workId`. It calls the name `routineName`, where
 * `dueRun` has `name`, so one can't be passed as the other unchanged.
 */
const RoutineWorkContext = record({
  ...text('runId routineId projectId accountId routineName'),
  ...number('maxAttempts'),
})
/**
 * Gives the number of ready pull requests and not which they are, so whoever merges has to read
 * them for the project.
 */
const MergeQueueCandidate = record({ ...text('projectId accountId'), ...number('readyPrCount') })

/**
 * Unlike a routine run's result, this one can return `failed`. The three counts are required for
 * every outcome, so an `idle` tick still reports numbers, and `reason` may be absent even on
 * failure.
 */
const MergeQueueTickResult = record({
  outcome: oneOf('idle dispatched unconfigured failed'),
  ...number('checkedProjects dispatchedProjects mergedCount'),
  ...maybe(text('reason')),
})

/**
 * Properties written after the two spreads win, so an internal call added here under a name that
 * is already spread in would silently replace it. `recordRoutineRunInternal` answers with the
 * routine and not with a run. The completion call leaves `returnValue` unknown, so its content
 * must be checked before use. For a blob, `storageId` is declared through `storedFile`, whereas
 * the library calls take it as plain text. Both blob calls need account and project, and reading
 * the address can give null.
 */
export const projectWorkspace = group('projectWorkspace', {
  tables,
  functions: {
    ...functions,
    ...twinsOf(functions),
    recordRoutineRunInternal: internalMutation(
      {
        ...text('accountId projectId routineId status'),
        ...maybe({ ...text('spawnedConversationId'), ...number('nextRunMs') }),
      },
      orNull(Routine),
      WorkspaceError,
    ),
    claimDueRoutinesInternal: internalMutation(maybe(number('nowMs limit')), list(DueRoutineRun)),
    reapExpiredRoutineLeasesInternal: internalMutation(dispatch, RoutineLeaseReapResult),
    dispatchDueRoutinesInternal: internalMutation(dispatch, RoutineDispatchSummary),
    beginRoutineRunAttemptInternal: internalMutation(
      { ...text('runId'), ...maybe(number('nowMs')) },
      RoutineAttemptDecision,
    ),
    recordRoutineRunAttemptErrorInternal: internalMutation(
      { ...text('runId error'), ...flag('retryable'), ...maybe(number('nowMs')) },
      orNull(RoutineRun),
    ),
    executeRoutineRunInternal: internalAction({ ...dueRun, ...number('nextRunMs') }, RoutineRunExecution),
    onRoutineWorkCompleteInternal: internalMutation(
      {
        ...text('workId'),
        context: RoutineWorkContext,
        result: workResult(maybe({ returnValue: Schema.Unknown })),
      },
      Schema.Null,
    ),
    generateLibraryUploadUrlInternal: internalMutation(text('accountId projectId'), Schema.String, WorkspaceError),
    getLibraryBlobUrlInternal: internalQuery(
      { ...text('accountId projectId'), ...storedFile('storageId') },
      orNull(Schema.String),
    ),
    findPullRequestsByRepoInternal: internalQuery(
      { ...text('repoSlug'), ...maybe({ ...number('prNumber'), ...text('branchName') }) },
      list(record({ pr: PullRequest, ...text('ownerAccountId') })),
    ),
    listMergeQueueCandidateProjectsInternal: internalQuery(maybe(number('limit')), list(MergeQueueCandidate)),
    dispatchMergeQueueTickInternal: internalAction(maybe(number('limit')), MergeQueueTickResult),
  },
})
