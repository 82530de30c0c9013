/*
 * Turns a workspace told by the realtime backend into a `WorkspaceRecord`. `toProjectWorkspace` is
 * the way in: it converts the project first, then the rows that belong to it, and last the
 * threads, which inherit settings from the project and gather their own pull requests and library
 * items. Along the way ids become `id`, times get names ending in `AtMs`, and many absent fields
 * get a default. The usage figures are counted from the converted lists, except for the turns,
 * which are told.
 */
import { Struct } from 'effect'
import type { ConversationDoc } from '../../contract/conversations.ts'
import type { projectWorkspace } from '../../contract/project-workspace.ts'
import type { ProjectDoc } from '../../contract/projects.ts'
import type { ProjectRecord, ThreadRecord, WorkspaceRecord } from '../../records/projects.ts'
import { slugOf } from '../without-cloud.ts'

/** Projects as the realtime backend keeps them, made into the records that the cloud's own answers have. */

export type ToldWorkspace = NonNullable<typeof projectWorkspace.functions.getWorkspace.result.Type>
type ToldThread = typeof ConversationDoc.Type

/**
 * Absent settings become null or a set default. `??` is used for these so that a told `false`, 0
 * or empty string survives: a `maxConcurrentThreads` of 0 stays 0 and doesn't become 5.
 */
export function toProjectRecord(told: typeof ProjectDoc.Type): ProjectRecord {
  const { accountId, githubRepo, name, projectId, teamId } = told
  // These get no default, unlike the settings below. `as const` keeps the names literal, without
  // which the type of the picked object would lose its exact keys.
  const limits = Struct.pick(told, [
    ...(['icon', 'goal', 'allowedPathGlobs', 'forbiddenPathGlobs', 'maxFixIterationsPerPr'] as const),
    ...(['maxThreadWallClockMs', 'maxThreadCostUsd', 'dailyBudgetUsd'] as const),
  ])
  // Without a told slug, one is made from the name, less one dash at either end: `-my-app-`
  // becomes `my-app`. If nothing remains, as with a lone `-`, `||` puts in `project`, where `??`
  // would keep the empty string. `repos` falls back to the single `githubRepo`, but a told empty
  // list stays empty. Visibility without a told value follows the team: `team` with one, `private`
  // without.
  return {
    ...limits,
    id: projectId,
    accountId,
    teamId: teamId ?? null,
    name,
    slug: told.slug ?? (slugOf(name).replace(/^-|-$/g, '') || 'project'),
    description: told.description ?? '',
    githubRepo,
    repos: told.repos ?? (githubRepo ? [{ slug: githubRepo }] : []),
    instructions: told.instructions,
    coordinatorConversationId: told.coordinatorConversationId ?? null,
    defaultEnvironmentId: told.defaultEnvironmentId ?? null,
    defaultModel: told.defaultModel ?? null,
    coordinatorProviderAccountId: told.coordinatorProviderAccountId ?? null,
    coordinatorModel: told.coordinatorModel ?? null,
    coordinatorEffort: told.coordinatorEffort ?? 'low',
    coordinatorHarness: told.coordinatorHarness ?? 'auto',
    threadProviderAccountId: told.threadProviderAccountId ?? null,
    threadModel: told.threadModel ?? null,
    threadEffort: told.threadEffort ?? 'medium',
    threadHarness: told.threadHarness ?? 'auto',
    defaultExecutionTarget: told.defaultExecutionTarget ?? 'auto',
    maxConcurrentThreads: told.maxConcurrentThreads ?? 5,
    planBeforeStart: told.planBeforeStart ?? false,
    autoContinueOnLimitReset: told.autoContinueOnLimitReset ?? true,
    paused: told.paused ?? false,
    memoryDoc: told.memoryDoc ?? '',
    memoryUpdatedAtMs: told.memoryUpdatedMs ?? null,
    defaultTools: told.defaultTools ?? [],
    visibility: told.visibility ?? (teamId ? 'team' : 'private'),
    pinned: told.pinned ?? false,
    archived: told.archived ?? false,
    createdByAccountId: told.createdByAccountId ?? accountId,
    ...times(told),
  }
}

export function toProjectWorkspace(told: ToldWorkspace): WorkspaceRecord {
  const project = toProjectRecord(told.project)
  // `row` still has `createdMs` and `updatedMs`, so the record carries the times under both the
  // old and the new names. The same goes for library items and routines.
  const pullRequests = told.pullRequests.map(({ prId, ...row }) => ({ ...row, id: prId, ...times(row) }))
  // An item that came from no conversation gets null, which equals no thread's id, so it counts
  // for the project but for no thread.
  const libraryItems = told.libraryItems.map(({ itemId, sourceConversationId = null, ...row }) => ({
    ...row,
    id: itemId,
    sourceConversationId,
    ...times(row),
  }))
  const routines = told.routines.map(({ routineId, lastRunMs, nextRunMs, lastSpawnedConversationId, ...row }) => ({
    ...row,
    id: routineId,
    lastRunAtMs: lastRunMs ?? null,
    nextRunAtMs: nextRunMs ?? null,
    lastSpawnedConversationId: lastSpawnedConversationId ?? null,
    ...times(row),
  }))
  // `times` doesn't fit here, as the first time of a connector is `connectedMs`. Both old names
  // are taken out of `row`.
  const connectors = told.connectors.map(({ connectorId, connectedMs, updatedMs, ...row }) => ({
    ...row,
    id: connectorId,
    connectedAtMs: connectedMs,
    updatedAtMs: updatedMs,
  }))
  // Has to come after `pullRequests` and `libraryItems`, which are matched to a thread by its
  // conversation id. Rows of a thread that is filtered out stay in the workspace's own lists and
  // counts.
  const threads = told.threads
    .filter((thread) => isShown(thread, told.coordinatorConversationId))
    .map((thread) => ({
      ...toThread(thread, project),
      artifactCount: countOf(libraryItems, (item) => item.sourceConversationId === thread.externalId),
      prs: pullRequests.filter(({ conversationId }) => conversationId === thread.externalId),
    }))
  // Counts shown threads after `toThread` has set an absent state to `idle`. Idle ones are in
  // `totalThreads` but in none of the four states below: of five threads with two working, one
  // resolved and two idle, the figures are 5, 2, 0, 0 and 1.
  const inState = (state: ThreadRecord['triageState']) => countOf(threads, ({ triageState }) => triageState === state)
  return {
    project,
    threads,
    pullRequests,
    libraryItems,
    routines,
    connectors,
    coordinatorConversationId: told.coordinatorConversationId,
    activity: told.activity.map(({ teamId, createdMs, ...row }) => ({
      ...row,
      teamId: teamId ?? null,
      createdAtMs: createdMs,
    })),
    usage: {
      totalThreads: threads.length,
      workingThreads: inState('working'),
      waitingThreads: inState('waiting_on_user'),
      reviewThreads: inState('ready_for_review'),
      resolvedThreads: inState('resolved'),
      openPrs: countOf(pullRequests, ({ status }) => ['draft', 'open', 'approved'].includes(status)),
      mergedPrs: countOf(pullRequests, ({ status }) => status === 'merged'),
      artifactCount: countOf(libraryItems, ({ kind }) => kind === 'artifact'),
      activeRoutines: countOf(routines, ({ enabled }) => enabled),
      connectedServices: countOf(connectors, ({ enabled }) => enabled),
      totalTurns: told.totalTurns,
    },
  }
}

const countOf = <Item>(items: readonly Item[], isCounted: (item: Item) => boolean) => items.filter(isCounted).length

const times = ({ createdMs, updatedMs }: { readonly createdMs: number; readonly updatedMs: number }) => ({
  createdAtMs: createdMs,
  updatedAtMs: updatedMs,
})

/** Not the coordinator's own conversation, and none in which nothing was ever to be done. */
function isShown({ externalId, lastEventSeq, threadRole, title }: ToldThread, coordinatorId: string): boolean {
  // Either sign is enough: the id that the workspace names, or the role on the thread itself.
  if (externalId === coordinatorId || threadRole === 'project_coordinator') return false
  // A `project_thread` with a title is shown before its first event. With `lastEventSeq` 0 and a
  // title of blanks it is hidden; from the first event on, the title no longer matters.
  return lastEventSeq > 0 || (threadRole === 'project_thread' && title.trim() !== '')
}

/**
 * A blank title falls back to the branch without its prefix, so `vx/fix-login` shows as
 * `fix-login`. A missing branch is named after the last eight characters of the id, but that
 * made-up name isn't used for the title, which is then `Project thread`. Model, effort and
 * provider account come from the thread first, then from the project. The two omitted fields are
 * added by the caller, which has the lists to fill them from.
 */
const toThread = (told: ToldThread, project: ProjectRecord): Omit<ThreadRecord, 'artifactCount' | 'prs'> => ({
  conversationId: told.externalId,
  projectId: told.projectId ?? project.id,
  teamId: told.teamId ?? project.teamId,
  title: told.title.trim() || told.branchName?.replace(/^vx\//, '') || 'Project thread',
  branchName: told.branchName ?? `vx/${told.externalId.slice(-8)}`,
  executionTarget: told.executionTarget ?? 'cloud',
  desktopHostId: told.desktopHostId ?? null,
  triageState: told.triageState ?? 'idle',
  triageSummary: told.triageSummary ?? '',
  blockedQuestion: told.blockedQuestion ?? null,
  progressDone: told.progressDone ?? 0,
  progressTotal: told.progressTotal ?? 0,
  model: told.threadModel ?? project.threadModel ?? project.defaultModel ?? '',
  effort: told.threadEffort ?? project.threadEffort ?? 'medium',
  providerAccountId: told.providerAccountId ?? project.threadProviderAccountId ?? null,
  ...Struct.pick(told, ['harness', 'providerCapabilities']),
  unread: told.unread ?? false,
  ...times(told),
})
