/** Teams and projects of the cloud as the page holds them. */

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

export interface TeamMember {
  teamId: string
  accountId: string
  role: string
  email: string | null
  displayName: string | null
  joinedAtMs: number
}

export interface TeamInvitation {
  id: string
  teamId: string
  teamName: string
  email: string
  role: string
  status: string
  createdAtMs: number
}

export interface TeamDetails {
  teamId: string
  members: readonly TeamMember[]
  invitations: readonly TeamInvitation[]
}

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

export interface ProjectWorkspace {
  project: ProjectSummary
  coordinatorConversationId: string
  threads: readonly ProjectThread[]
  totalThreads: number
  workingThreads: number
  waitingThreads: number
  reviewThreads: number
}
