import type { ProjectSummary, TeamDetails, TeamInvitation, TeamSummary } from '../../../cloud/records/teams.ts'

/** The account's teams: which one is active, who is in them, and what changes them. */
export interface TeamMessages {
  TpTeamsLiveSynced: {
    accountId: string
    teams: readonly TeamSummary[]
    pendingInvitations: readonly TeamInvitation[]
  }
  TpTeamDetailsLiveSynced: { accountId: string; details: TeamDetails }
  TpCachedReposLiveSynced: { accountId: string; cachedRepos: readonly string[] }

  TpOpenedTeams: {}
  TpBackToChat: {}
  TpRefreshedAll: {}
  /** Null for the person's own projects. */
  TpPickedTeamContext: { teamId: string | null }
  /** A list is null when it couldn't be loaded. */
  TpWorkspaceDataLoaded: {
    teams: readonly TeamSummary[] | null
    pendingInvitations: readonly TeamInvitation[]
    projects: readonly ProjectSummary[] | null
    cachedRepos: readonly string[] | null
    activeTeamId: string | null
    error: string | null
  }
  TpInspectedTeam: { teamId: string }
  TpStartedInvite: { teamId: string }
  TpTeamDetailsLoaded: { details: TeamDetails | null; error: string | null }

  TpStartedCreateTeam: {}
  TpStartedEditTeam: { teamId: string }
  TpCancelledTeamForm: {}
  TpTeamDraftChanged: { field: 'name' | 'description' | 'plan'; value: string }
  TpSubmittedTeamForm: {}
  TpArchivedTeam: { teamId: string }
  TpInviteFieldChanged: { field: 'email' | 'role'; value: string }
  TpSentTeamInvite: {}
  TpChangedMemberRole: { memberAccountId: string; role: string }
  TpRemovedMember: { memberAccountId: string }
  TpAcceptedInvite: { inviteId: string }
  TpRevokedInvite: { inviteId: string }
  TpTeamMutationSettled: {
    ok: boolean
    notice: string | null
    error: string | null
    /** The team that becomes the active one. */
    selectTeamId?: string
    /** The team whose members have changed. */
    reloadTeamId?: string
  }
}
