/*
 * Declares the schemas of a project and of what belongs to it, and gathers them in
 * `WorkspaceRecord`. Records are built by spreading groups of fields: `text`, `number`, `flag` and
 * `texts` take several names in one string, `nullable` lets a value be null and `maybe` lets a key
 * be missing. The last schemas wrap the records in the envelopes that requests are answered with.
 * A schema has to stand above those that use it, since they are built while the module loads.
 */
import type { Schema } from 'effect'
import { AgentRuntimeKind } from '#shared/contracts/agent-runtime.ts'
import { flag, list, maybe, nullable, number, record, text, texts } from '../contract/fields.ts'
import {
  DefaultExecutionTarget,
  HarnessPreference,
  LibraryComment,
  LibraryItemKind,
  ProjectActivityAction,
  ProjectDependency,
  ProjectIssueQuery,
  ProjectVisibility,
  PublicMilestone,
  RoutineOverlapPolicy,
} from '../contract/project-records.ts'
import {
  ExecutionTarget,
  HarnessKind,
  ProviderCapabilities,
  RepoRef,
  ThreadEffort,
  TriageState,
} from '../contract/thread-settings.ts'
import { PullRequestRecord } from './pull-requests.ts'

/** Projects, and all that lies in them, as the cloud tells it to the page. */

export const ProjectRecord = record({
  ...text('id accountId'),
  ...nullable(text('teamId')),
  ...maybe(nullable(text('parentProjectId'))),
  ...text('name slug'),
  ...maybe(text('icon')),
  ...text('description'),
  ...maybe({
    ...text('publicSummary license'),
    ...texts('trackedPaths'),
    issueQuery: ProjectIssueQuery,
    dependencies: list(ProjectDependency),
    publicMilestones: list(PublicMilestone),
    ...text('goal'),
  }),
  ...text('githubRepo'),
  repos: list(RepoRef),
  ...text('instructions'),
  /** The conversation in which an agent shares out the work, and by what it and its threads run. */
  ...maybe(nullable(text('coordinatorConversationId'))),
  ...nullable(text('defaultEnvironmentId defaultModel')),
  ...maybe({
    ...nullable(text('coordinatorProviderAccountId coordinatorModel')),
    coordinatorEffort: ThreadEffort,
    coordinatorHarness: HarnessPreference,
    ...nullable(text('threadProviderAccountId threadModel')),
    threadEffort: ThreadEffort,
    threadHarness: HarnessPreference,
    defaultExecutionTarget: DefaultExecutionTarget,
    ...number('maxConcurrentThreads'),
    ...texts('allowedPathGlobs forbiddenPathGlobs'),
    ...number('maxFixIterationsPerPr maxThreadWallClockMs maxThreadCostUsd dailyBudgetUsd'),
    ...flag('planBeforeStart autoContinueOnLimitReset paused'),
    ...text('memoryDoc'),
    ...nullable(number('memoryUpdatedAtMs')),
  }),
  ...texts('defaultTools'),
  visibility: ProjectVisibility,
  ...flag('pinned archived'),
  ...text('createdByAccountId'),
  ...number('createdAtMs updatedAtMs'),
})
/**
 * Shares its name with the schema, so one name serves as type and as value. The fields follow from
 * the schema and are changed only there.
 */
export interface ProjectRecord extends Schema.Schema.Type<typeof ProjectRecord> {}

/** A conversation in which an agent works on a part of the project. */
export const ThreadRecord = record({
  ...text('conversationId projectId'),
  ...nullable(text('teamId')),
  ...text('title branchName'),
  executionTarget: ExecutionTarget,
  ...nullable(text('desktopHostId')),
  triageState: TriageState,
  ...text('triageSummary'),
  ...nullable(text('blockedQuestion')),
  ...number('progressDone progressTotal'),
  ...text('model'),
  effort: ThreadEffort,
  ...maybe({
    ...nullable({ ...text('providerAccountId runtimeId'), runtimeKind: AgentRuntimeKind, ...text('runtimeLabel') }),
    harness: HarnessKind,
    providerCapabilities: ProviderCapabilities,
  }),
  ...number('artifactCount'),
  ...flag('unread'),
  ...maybe(nullable(number('snoozedUntilMs settledAtMs'))),
  prs: list(PullRequestRecord),
  ...number('createdAtMs updatedAtMs'),
})
/**
 * `prs` can't be missing, so a thread without pull requests needs an empty list. The account and
 * runtime fields may be missing or null, and a reader has to cope with both.
 */
export interface ThreadRecord extends Schema.Schema.Type<typeof ThreadRecord> {}

/**
 * Nothing ties the three file fields together: each may be missing or null by itself, so a
 * `storageId` doesn't prove that there is a `byteLength`. `content` has to be a text either way.
 */
export const LibraryItemRecord = record({
  ...text('id projectId'),
  kind: LibraryItemKind,
  ...text('folder title mimeType content summary'),
  ...nullable(text('sourceConversationId')),
  ...maybe(nullable({ ...text('storageId'), ...number('byteLength'), ...text('fileName') })),
  ...flag('pinned'),
  comments: list(LibraryComment),
  ...text('createdByAccountId'),
  ...number('createdAtMs updatedAtMs'),
})
export interface LibraryItemRecord extends Schema.Schema.Type<typeof LibraryItemRecord> {}

/** A prompt that starts a conversation at set times. */
export const RoutineRecord = record({
  ...text('id projectId name scheduleLabel cronExpression timezone prompt'),
  ...flag('enabled'),
  ...nullable(number('lastRunAtMs nextRunAtMs')),
  ...text('lastStatus'),
  ...nullable(text('lastSpawnedConversationId')),
  ...maybe({ ...number('misfireWindowMs'), overlapPolicy: RoutineOverlapPolicy, ...number('maxRetries') }),
  ...number('createdAtMs updatedAtMs'),
})
/**
 * The run times and the last conversation must be present, with null for none, while the window,
 * the overlap policy and the retries may be missing. `lastStatus` can't be null, so a routine that
 * has never run needs a text there too.
 */
export interface RoutineRecord extends Schema.Schema.Type<typeof RoutineRecord> {}

/**
 * `configJson` is only checked to be a text. Whoever reads it has to parse it and be ready for a
 * text that doesn't parse.
 */
export const ProjectConnectorRecord = record({
  ...text('id projectId connectorSlug name category description'),
  ...flag('enabled'),
  ...text('configJson'),
  ...number('connectedAtMs updatedAtMs'),
})
export interface ProjectConnectorRecord extends Schema.Schema.Type<typeof ProjectConnectorRecord> {}

/**
 * An entry has no id of its own, and nothing keeps two entries from sharing a `createdAtMs`, so
 * that time alone can't serve as a key.
 */
export const ActivityRecord = record({
  ...text('projectId'),
  ...nullable(text('teamId')),
  ...text('actorAccountId'),
  action: ProjectActivityAction,
  ...text('summary'),
  ...number('createdAtMs'),
})
export interface ActivityRecord extends Schema.Schema.Type<typeof ActivityRecord> {}

/**
 * Pull requests occur twice, in the `prs` of each thread and in the flat `pullRequests`, and the
 * schema doesn't make the two agree. `coordinatorConversationId` is required here, whereas the
 * field of that name in `project` may be missing or null.
 */
export const WorkspaceRecord = record({
  project: ProjectRecord,
  ...text('coordinatorConversationId'),
  threads: list(ThreadRecord),
  pullRequests: list(PullRequestRecord),
  libraryItems: list(LibraryItemRecord),
  routines: list(RoutineRecord),
  connectors: list(ProjectConnectorRecord),
  activity: list(ActivityRecord),
  /** The lists may be cut; these count all. */
  usage: record({
    ...number('totalThreads workingThreads waitingThreads reviewThreads resolvedThreads openPrs mergedPrs'),
    ...number('artifactCount activeRoutines connectedServices totalTurns'),
  }),
})
export interface WorkspaceRecord extends Schema.Schema.Type<typeof WorkspaceRecord> {}

/** `confirmed` when the list came from the cloud, not from what was kept here. */
export const ProjectListRecord = record({ projects: list(ProjectRecord), ...maybe(flag('confirmed')) })
/**
 * A list without `confirmed` is valid too, and the flag then reads as undefined, not as false.
 */
export interface ProjectListRecord extends Schema.Schema.Type<typeof ProjectListRecord> {}

// What the cloud answers to requests.

export const ProjectsAnswer = record(maybe({ projects: list(ProjectRecord) }))
/**
 * An answer without the key decodes as well, so `project` can still be undefined after a
 * successful decoding.
 */
export const ProjectAnswer = record(maybe({ project: ProjectRecord }))
/** Null when the project has no workspace. */
export const WorkspaceAnswer = record(maybe(nullable({ workspace: WorkspaceRecord })))
/**
 * Decodes without a thread, unlike `StartedThreadAnswer`, where a missing thread makes the
 * decoding fail.
 */
export const ThreadAnswer = record(maybe({ thread: ThreadRecord }))
/** Of the commands that start a thread. */
export const StartedThreadAnswer = record({ thread: ThreadRecord })
