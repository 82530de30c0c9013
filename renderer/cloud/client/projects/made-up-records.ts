/*
 * Builds full project and thread records on the page itself, for commands that have no cloud to
 * answer them. The caller's values come first and fixed defaults fill the rest, so what shows a
 * record finds the same fields as in a real one. Nothing is stored here: a second call with the
 * same input gives new random ids and times.
 */
import type { ProjectRecord, ThreadRecord } from '../../records/projects.ts'
import { LOCAL_ACCOUNT_ID, slugOf } from '../without-cloud.ts'

/** Projects and threads as commands answer them on a page without the cloud. */

export type ProjectDraft = { readonly [Name in keyof ProjectRecord]?: ProjectRecord[Name] | undefined } & {
  /**
   * The one field a draft must have. The others may also be given as undefined, so command
   * arguments fit as they are.
   */
  readonly name: string
}

/**
 * An empty id counts as none and gets a random one, while an empty description or goal stays as
 * given.
 */
export function madeUpProject({ id, name, icon, ...given }: ProjectDraft): ProjectRecord {
  // Without a team the project is private, with one it is seen by the team, unless a visibility is
  // given. The first of the repos also serves as githubRepo when that is missing.
  const { teamId = null, repos = [] } = given
  const nowMs = Date.now()
  return {
    id: id || crypto.randomUUID(),
    accountId: LOCAL_ACCOUNT_ID,
    createdByAccountId: LOCAL_ACCOUNT_ID,
    teamId,
    name,
    slug: slugOf(name) || 'project',
    ...(icon !== undefined && { icon }),
    description: given.description ?? '',
    goal: given.goal ?? '',
    instructions: given.instructions ?? '',
    memoryDoc: given.memoryDoc ?? '',
    githubRepo: given.githubRepo ?? repos[0]?.slug ?? '',
    repos: [...repos],
    coordinatorConversationId: crypto.randomUUID(),
    defaultEnvironmentId: given.defaultEnvironmentId ?? null,
    defaultModel: given.defaultModel ?? null,
    coordinatorProviderAccountId: given.coordinatorProviderAccountId ?? null,
    coordinatorModel: given.coordinatorModel ?? null,
    coordinatorEffort: given.coordinatorEffort ?? 'low',
    coordinatorHarness: given.coordinatorHarness ?? 'auto',
    threadProviderAccountId: given.threadProviderAccountId ?? null,
    threadModel: given.threadModel ?? null,
    threadEffort: given.threadEffort ?? 'medium',
    threadHarness: given.threadHarness ?? 'auto',
    defaultExecutionTarget: given.defaultExecutionTarget ?? 'auto',
    maxConcurrentThreads: given.maxConcurrentThreads ?? 5,
    planBeforeStart: given.planBeforeStart ?? false,
    autoContinueOnLimitReset: given.autoContinueOnLimitReset ?? true,
    paused: given.paused ?? false,
    memoryUpdatedAtMs: null,
    defaultTools: [],
    visibility: given.visibility ?? (teamId ? 'team' : 'private'),
    pinned: given.pinned ?? false,
    archived: given.archived ?? false,
    createdAtMs: nowMs,
    updatedAtMs: nowMs,
  }
}

/**
 * Counts the slug alone: with the prefix "vx/" a branch name has at most 35 characters.
 */
const LONGEST_BRANCH = 32

/**
 * The changes are spread last and win over all defaults, the ids and times too. A key given as
 * undefined would also replace its default.
 */
export function madeUpThread(projectId: string, title: string, changes: Partial<ThreadRecord> = {}): ThreadRecord {
  const nowMs = Date.now()
  return {
    conversationId: crypto.randomUUID(),
    projectId,
    teamId: null,
    title,
    branchName: `vx/${slugOf(title).slice(0, LONGEST_BRANCH) || 'task'}`,
    executionTarget: 'cloud',
    desktopHostId: null,
    triageState: 'working',
    triageSummary: 'Running',
    blockedQuestion: null,
    progressDone: 0,
    progressTotal: 0,
    model: '',
    effort: 'medium',
    artifactCount: 0,
    unread: false,
    prs: [],
    createdAtMs: nowMs,
    updatedAtMs: nowMs,
    ...changes,
  }
}
