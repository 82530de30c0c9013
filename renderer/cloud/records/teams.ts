/*
 * Reads teams, members, invitations, projects, threads and whole workspaces out of untyped
 * answers. A table of field readers first fills a complete record, and the function around it then
 * decides whether what came out is usable. Larger records are built with the readers of the
 * smaller ones, so a bad member or thread drops out of its list without spoiling the rest. Rules
 * that involve several fields, such as second names and fallbacks, stand in the functions, because
 * a field reader in the table gets only its own value.
 */
import { type JsonRecord, listOf, numberOf, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { flag, number, recordReader, text, textOrNull, trimmed } from '#shared/json/readers.ts'

/**
 * Teams and projects of the cloud as the page holds them. Each record has a function beside it that reads it from
 * whatever the cloud sent; null when even the id, or a name that people need, is missing.
 */

export interface TeamSummary {
  id: string
  name: string
  slug: string
  description: string
  plan: string
  /** `archived` marks a team that is no longer in use. */
  status: string
  role: string
  memberCount: number
  projectCount: number
  updatedAtMs: number
}

export function normalizeTeamRecord(value: unknown): TeamSummary | null {
  // `readTeam` is a `const` further down. That works because this body runs only when called,
  // after the module has loaded; a call at the top level above the table would throw.
  const team = readTeam(value)
  return team.id && team.name ? team : null
}

const readTeam = recordReader<TeamSummary>({
  id: trimmed(),
  name: trimmed(),
  slug: text(),
  description: text(),
  plan: text('free'),
  status: text('active'),
  role: text('member'),
  // A size that wasn't told becomes 1, while a told 0 stays 0, since `??` steps in only for null
  // and undefined.
  memberCount: (value) => numberOf(value) ?? 1,
  projectCount: number(),
  updatedAtMs: number(),
})

export interface TeamMember {
  teamId: string
  accountId: string
  role: string
  email: string | null
  displayName: string | null
  joinedAtMs: number
}

export function normalizeTeamMember(value: unknown): TeamMember | null {
  const member = readMember(value)
  // A member without a team id is kept, as `TeamDetails` holds the team's id for the whole list.
  return member.accountId ? member : null
}

const readMember = recordReader<TeamMember>({
  teamId: text(),
  accountId: trimmed(),
  role: text('member'),
  email: textOrNull,
  displayName: textOrNull,
  joinedAtMs: number(),
})

export interface TeamInvitation {
  id: string
  teamId: string
  teamName: string
  email: string
  role: string
  status: string
  createdAtMs: number
}

export function normalizeTeamInvitation(value: unknown): TeamInvitation | null {
  const invitation = readInvitation(value)
  // The name falls back to the team's id and then to `Team`, so there is something to show: with
  // `teamId` `t1` and no name it becomes `t1`.
  return invitation.id ? { ...invitation, teamName: invitation.teamName || invitation.teamId || 'Team' } : null
}

const readInvitation = recordReader<TeamInvitation>({
  id: trimmed(),
  teamId: text(),
  teamName: text(),
  email: text(),
  role: text('member'),
  status: text('pending'),
  createdAtMs: number(),
})

export interface TeamDetails {
  teamId: string
  members: readonly TeamMember[]
  invitations: readonly TeamInvitation[]
}

/** Reads the lists; whose they are says the one who asked. */
export const normalizeTeamDetails = (teamId: string, told: JsonRecord): TeamDetails => ({
  teamId,
  members: listOf(told.members, normalizeTeamMember),
  invitations: listOf(told.invitations, normalizeTeamInvitation),
})

export interface ProjectSummary {
  id: string
  /** Null for a project of one's own. */
  teamId: string | null
  name: string
  description: string
  goal: string
  instructions: string
  /** `owner/name` each. */
  repos: readonly string[]
  visibility: string
  pinned: boolean
  archived: boolean
  coordinatorConversationId: string | null
  updatedAtMs: number
}

export function normalizeProjectRecord(value: unknown): ProjectSummary | null {
  const told = recordOf(value) ?? {}
  // The table knows one name for each field, so second names are folded into a copy first. The
  // overrides must follow the spread, or the raw values would win. With a blank `id` and the
  // `projectId` `p1`, the project gets the id `p1`.
  const project = readProject({
    ...told,
    id: trimmedTextOf(told.id) ?? told.projectId,
    updatedAtMs: told.updatedAtMs || told.updatedMs,
  })
  if (!project.id || !project.name) return null
  // Read from the raw list, because the table doesn't read repositories. Entries without a usable
  // name drop out, and the single `githubRepo` counts only if none is left.
  const repos = listOf(told.repos, repoOf)
  return {
    ...project,
    repos: repos.length > 0 ? repos : listOf([told.githubRepo], trimmedTextOf),
    visibility: project.visibility || (project.teamId ? 'team' : 'private'),
  }
}

const readProject = recordReader<ProjectSummary>({
  id: trimmed(),
  teamId: textOrNull,
  name: trimmed(),
  description: text(),
  goal: text(),
  instructions: text(),
  // Only satisfies the type; `normalizeProjectRecord` replaces it in each project that it returns.
  repos: () => [],
  visibility: text(),
  pinned: flag(),
  archived: flag(),
  coordinatorConversationId: textOrNull,
  updatedAtMs: number(),
})

/** A repository stands there as its name, or in a record. */
function repoOf(entry: unknown): string | undefined {
  // A plain text is taken as it is, trimmed; in a record, `slug` goes before `repo`.
  const told = recordOf(entry)
  return trimmedTextOf(entry) ?? trimmedTextOf(told?.slug) ?? trimmedTextOf(told?.repo)
}

/** A conversation in which an agent works on a part of the project. */
export interface ProjectThread {
  conversationId: string
  title: string
  status: string
  triageState: string
  branchName: string
  model: string
  pendingQuestion: string
  updatedAtMs: number
}

export function normalizeProjectThread(value: unknown): ProjectThread | null {
  const told = recordOf(value) ?? {}
  // The first usable of `conversationId`, `externalId` and `id` names the thread. With `||`, a
  // time of 0 also gives way to the second name.
  const thread = readThread({
    ...told,
    conversationId: trimmedTextOf(told.conversationId) ?? trimmedTextOf(told.externalId) ?? told.id,
    // The realtime backend has names of its own.
    model: told.model || told.threadModel,
    pendingQuestion: told.pendingQuestion || told.blockedQuestion,
    updatedAtMs: told.updatedAtMs || told.updatedMs,
  })
  return thread.conversationId ? thread : null
}

const readThread = recordReader<ProjectThread>({
  conversationId: trimmed(),
  title: trimmed('Project thread'),
  status: text('idle'),
  triageState: text('idle'),
  branchName: text(),
  model: text(),
  pendingQuestion: text(),
  updatedAtMs: number(),
})

export interface ProjectWorkspace {
  project: ProjectSummary
  coordinatorConversationId: string
  threads: readonly ProjectThread[]
  totalThreads: number
  workingThreads: number
  waitingThreads: number
  reviewThreads: number
}

export function normalizeProjectWorkspace(value: unknown): ProjectWorkspace | null {
  const answer = recordOf(value)
  // The workspace may come wrapped in a `workspace` field or bare.
  const told = recordOf(answer?.workspace) ?? answer
  const project = normalizeProjectRecord(told?.project)
  if (!told || !project) return null

  const threads = listOf(told.threads, normalizeProjectThread)
  const count = (isCounted: (thread: ProjectThread) => boolean) => threads.filter(isCounted).length
  // The groups can overlap: a thread with the status `running` and the triage state
  // `waiting_on_user` is both working and waiting. So the three needn't add up to the total.
  const counts = {
    totalThreads: threads.length,
    workingThreads: count(({ status, triageState }) => triageState === 'working' || status === 'running'),
    waitingThreads: count(({ triageState }) => triageState === 'waiting_on_user'),
    reviewThreads: count(({ triageState }) => triageState === 'ready_for_review'),
  }
  // The list may be cut; the cloud has counted all of them.
  const usage = recordOf(told.usage)
  // Each count is settled on its own. With 3 threads in the list and a told `totalThreads` of 40
  // the result says 40, while a name that `usage` lacks keeps the count made here. Don't take
  // `totalThreads` for the length of `threads`.
  const toldCount = (name: keyof typeof counts) => numberOf(usage?.[name]) ?? counts[name]
  return {
    project,
    coordinatorConversationId: trimmedTextOf(told.coordinatorConversationId) ?? project.coordinatorConversationId ?? '',
    threads,
    totalThreads: toldCount('totalThreads'),
    workingThreads: toldCount('workingThreads'),
    waitingThreads: toldCount('waitingThreads'),
    reviewThreads: toldCount('reviewThreads'),
  }
}
