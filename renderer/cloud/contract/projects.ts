/*
 * Declares the shape of stored projects and their activity, and the calls that read and change
 * them. The table fields are the single source: the row schemas and the input of `upsert` are
 * derived from them, so a new table field reaches both unless it is taken out by name. Calls for a
 * signed-in user and twins of the same contracts are gathered into one group at the end. Public
 * readers get a separate, narrower record through two internal queries. Writes declare their
 * refusals as typed errors, while reads answer an unknown project with null.
 */
import { Schema } from 'effect'
import { docOf, group, internalQuery, mutation, query, refusal, table, twinsOf } from './define.ts'
import { either, flag, list, maybe, nullable, number, only, orNull, record, text, texts, without } from './fields.ts'
import {
  DefaultExecutionTarget,
  HarnessPreference,
  ProjectActivityAction,
  ProjectDependency,
  ProjectIssueQuery,
  ProjectVisibility,
  PublicMilestone,
} from './project-records.ts'
import { RepoRef, ThreadEffort } from './thread-settings.ts'

/** Projects of an account or a team: their agents, limits and rules, and what the public sees. */

const tables = {
  projects: table(
    {
      ...text('accountId projectId'),
      ...maybe(text('teamId parentProjectId')),
      ...text('name'),
      ...maybe({
        ...text('slug icon description publicSummary license'),
        ...texts('trackedPaths'),
        issueQuery: ProjectIssueQuery,
        dependencies: list(ProjectDependency),
        publicMilestones: list(PublicMilestone),
        ...text('goal'),
      }),
      ...text('githubRepo'),
      ...maybe({ repos: list(RepoRef) }),
      ...text('instructions'),
      ...maybe({
        ...text('coordinatorConversationId defaultEnvironmentId defaultModel'),
        ...text('coordinatorProviderAccountId coordinatorModel'),
        coordinatorEffort: ThreadEffort,
        coordinatorHarness: HarnessPreference,
        ...text('threadProviderAccountId threadModel'),
        threadEffort: ThreadEffort,
        threadHarness: HarnessPreference,
        defaultExecutionTarget: DefaultExecutionTarget,
        ...number('maxConcurrentThreads'),
        ...texts('allowedPathGlobs forbiddenPathGlobs'),
        ...number('maxFixIterationsPerPr maxThreadWallClockMs maxThreadCostUsd dailyBudgetUsd'),
        ...flag('planBeforeStart autoContinueOnLimitReset paused'),
        ...text('memoryDoc'),
        ...number('memoryUpdatedMs'),
        ...texts('defaultTools'),
        visibility: ProjectVisibility,
        ...flag('pinned archived'),
        ...number('revision targetLaunchMs availableEngineerDays riskBufferPct'),
        ...texts('defaultVaultIds defaultMemoryStoreIds'),
        ...text('createdByAccountId'),
      }),
      ...number('createdMs updatedMs'),
    },
    {
      by_account: 'accountId updatedMs',
      by_account_projectId: 'accountId projectId',
      by_account_repo: 'accountId githubRepo',
      by_team: 'teamId updatedMs',
      by_team_slug: 'teamId slug',
      by_visibility: 'visibility updatedMs',
      by_projectId: 'projectId',
    },
  ),
  projectActivity: table(
    {
      ...text('projectId'),
      ...maybe(text('teamId')),
      ...text('actorAccountId'),
      action: ProjectActivityAction,
      ...text('summary'),
      ...number('createdMs'),
    },
    { by_project: 'projectId createdMs', by_team: 'teamId createdMs' },
  ),
}
export const ProjectDoc = docOf(tables.projects)
export const ProjectActivityDoc = docOf(tables.projectActivity)

/**
 * Written out by hand instead of derived from the table, so a new project field stays out of the
 * public view until it is added here. Names differ from the row: `projectId` becomes `id`, and
 * `updatedMs` becomes `updatedAtMs`. Several fields that a row may lack, such as `slug`, `goal`,
 * `trackedPaths` and `pinned`, are required here, so whoever builds the record has to supply a
 * value for each.
 */
const PublicProject = record({
  ...text('id teamId teamSlug teamName'),
  ...nullable(text('parentProjectId')),
  ...text('slug name'),
  ...maybe(text('icon')),
  ...text('description publicSummary goal license githubRepo'),
  ...texts('trackedPaths'),
  ...maybe({ issueQuery: ProjectIssueQuery }),
  dependencies: list(ProjectDependency),
  publicMilestones: list(PublicMilestone),
  ...maybe(text('memoryDoc')),
  ...flag('pinned'),
  ...number('createdAtMs updatedAtMs'),
})

export const ProjectNotFoundError = refusal('ProjectNotFoundError', text('projectId'))
export const ProjectAccessDeniedError = refusal('ProjectAccessDeniedError', text('reason'))
/**
 * The full set of refusals for the writes below; `list` and `get` declare none. Only the invalid
 * case is kept local, the other two are exported for use elsewhere.
 */
const ProjectError = either(
  refusal('InvalidProjectError', text('reason')),
  ProjectNotFoundError,
  ProjectAccessDeniedError,
)

/** Without an id it makes a project. */
const upsert = {
  ...maybe(
    without(
      without(tables.projects.fields, 'accountId memoryUpdatedMs revision targetLaunchMs availableEngineerDays'),
      'riskBufferPct defaultVaultIds defaultMemoryStoreIds createdByAccountId createdMs updatedMs',
    ),
  ),
  ...text('name'),
}

/**
 * These five are kept apart because `twinsOf` takes them as one set; a call added straight to the
 * group below gets no twin. In `upsert` the required `name` is spread after the optional fields
 * and so replaces the optional `name` among them. `setArchived` changes one flag without the
 * caller having to send a name.
 */
const withTwin = {
  list: query(maybe({ ...text('teamId'), ...flag('includeArchived') }), list(ProjectDoc)),
  get: query(text('projectId'), orNull(ProjectDoc)),
  upsert: mutation(upsert, ProjectDoc, ProjectError),
  setArchived: mutation({ ...text('projectId'), ...flag('archived') }, ProjectDoc, ProjectError),
  remove: mutation(text('projectId'), Schema.Null, ProjectError),
}

/**
 * `project` can't be null in here, so an unknown project makes the whole answer null. A new
 * project without history is still a full record: an empty `activity` and a `threadCount` of 0.
 */
const ProjectDetails = record({ project: ProjectDoc, activity: list(ProjectActivityDoc), ...number('threadCount') })

/**
 * The five twinned calls are spread in two parts around `getDetails` and `matchByRepo`, so a sixth
 * one has to be named in one of the `only` lists as well, or just its twin would appear.
 * `getPublicBySlugInternal` needs both slugs because a project slug is indexed together with its
 * team, so two teams may use the same one.
 */
export const projects = group('projects', {
  tables,
  functions: {
    ...only(withTwin, 'list get'),
    getDetails: query(text('projectId'), orNull(ProjectDetails)),
    matchByRepo: query({ ...text('githubRepo'), ...maybe(text('teamId')) }, orNull(ProjectDoc)),
    ...only(withTwin, 'upsert setArchived remove'),
    ...twinsOf(withTwin),
    listPublicInternal: internalQuery(maybe(text('teamSlug')), list(PublicProject)),
    getPublicBySlugInternal: internalQuery(text('teamSlug projectSlug'), orNull(PublicProject)),
  },
})
