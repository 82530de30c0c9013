import type {
  ProjectSummary,
  ProjectWorkspace,
  TeamDetails,
  TeamInvitation,
  TeamSummary,
} from '../../cloud/records/teams.ts'

/** The account's teams and projects. */
export interface TeamsProjectsState {
  loaded: boolean
  loading: boolean
  error: string | null
  teams: readonly TeamSummary[]
  pendingInvitations: readonly TeamInvitation[]
  projects: readonly ProjectSummary[]
  /** Repositories that the cloud has at hand, `owner/name` each. */
  cachedRepos: readonly string[]
  /** Null for the person's own projects. */
  activeTeamId: string | null
  activeProjectId: string | null
  inspectedTeamId: string | null
  teamDetails: TeamDetails | null
  workspace: ProjectWorkspace | null
}

export const noTeamsProjects: Readonly<TeamsProjectsState> = {
  loaded: false,
  loading: false,
  error: null,
  teams: [],
  pendingInvitations: [],
  projects: [],
  cachedRepos: [],
  activeTeamId: null,
  activeProjectId: null,
  inspectedTeamId: null,
  teamDetails: null,
  workspace: null,
}
