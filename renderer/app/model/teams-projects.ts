import { set } from '#platform/page/index.ts'
import { PERSONAL } from '../../base/active-team.ts'
import type {
  ProjectSummary,
  ProjectWorkspace,
  TeamDetails,
  TeamInvitation,
  TeamSummary,
} from '../../cloud/records/teams.ts'
import type { AppModel } from './app-model.ts'
import { noProjectForm, type ProjectForm } from './project-form.ts'

/** The account's teams and projects, and the forms that change them. */
export interface TeamsProjectsState extends TeamForm, ProjectForm {
  /** False until the first list of teams. */
  loaded: boolean
  loading: boolean
  /** A change is on its way; no second one starts meanwhile. */
  busy: boolean
  error: string | null
  /** What the last change did. */
  notice: string | null
  /** Archived ones too, as with projects. */
  teams: readonly TeamSummary[]
  pendingInvitations: readonly TeamInvitation[]
  /** Of the active team. */
  projects: readonly ProjectSummary[]
  projectsCollapsed: boolean
  projectSearch: string
  showArchivedProjects: boolean
  /** Repositories that the cloud has at hand, `owner/name` each. */
  cachedRepos: readonly string[]
  /** Null for the person's own projects. */
  activeTeamId: string | null
  /** The one that this browser remembers from last time. The person may have left it since. */
  rememberedTeamId: string | null
  /** The team whose members are shown. */
  inspectedTeamId: string | null
  teamDetails: TeamDetails | null

  activeProjectId: string | null
  workspaceTab: 'coordinator' | 'threads' | 'settings'
  workspaceLoading: boolean
  workspace: ProjectWorkspace | null
  coordinatorDraft: string
  coordinatorReply: string | null
  threadFormOpen: boolean
  threadDraftTitle: string
  threadDraftPrompt: string
}

interface TeamForm {
  teamFormMode: 'none' | 'create' | 'edit'
  teamEditingId: string | null
  teamDraftName: string
  teamDraftDescription: string
  teamDraftPlan: string
  teamInviteEmail: string
  teamInviteRole: string
}

export const noTeamForm = {
  teamFormMode: 'none',
  teamEditingId: null,
  teamDraftName: '',
  teamDraftDescription: '',
  teamDraftPlan: 'free',
} as const satisfies Partial<TeamForm>

export const noTeamsProjects: Readonly<TeamsProjectsState> = {
  loaded: false,
  loading: false,
  busy: false,
  error: null,
  notice: null,
  teams: [],
  pendingInvitations: [],
  projects: [],
  projectsCollapsed: false,
  projectSearch: '',
  showArchivedProjects: false,
  cachedRepos: [],
  activeTeamId: null,
  rememberedTeamId: null,
  inspectedTeamId: null,
  teamDetails: null,
  ...noTeamForm,
  teamInviteEmail: '',
  teamInviteRole: 'member',

  ...noProjectForm,
  activeProjectId: null,
  workspaceTab: 'coordinator',
  workspaceLoading: false,
  workspace: null,
  coordinatorDraft: '',
  coordinatorReply: null,
  threadFormOpen: false,
  threadDraftTitle: '',
  threadDraftPrompt: '',
}

export const visibleTeams = (teams: readonly TeamSummary[]): readonly TeamSummary[] =>
  teams.filter(({ status }) => status !== 'archived')

/** The team that is active, and what to go by as long as there is none. */
export type TeamChoice = Pick<TeamsProjectsState, 'activeTeamId' | 'rememberedTeamId' | 'loaded'>

/**
 * The team to go on with; null stands for the person's own projects. Whoever has not seen their teams yet begins with
 * the one of last time, or else with one that has projects.
 */
export function chooseActiveTeam(teams: readonly TeamSummary[], choice: TeamChoice): string | null {
  const { activeTeamId, rememberedTeamId, loaded } = choice
  const visible = visibleTeams(teams)
  const withId = (wanted: string | null) => visible.find(({ id }) => id === wanted)
  if (activeTeamId || loaded) return withId(activeTeamId)?.id ?? null
  if (rememberedTeamId === PERSONAL) return null
  return (withId(rememberedTeamId) ?? visible.find(({ projectCount }) => projectCount > 0))?.id ?? null
}

/** The model with changes of its teams and projects. */
export const setTp = (model: AppModel, changes: Partial<TeamsProjectsState>): AppModel =>
  set(model, { tp: set(model.tp, changes) })

/** What the last change said is over. */
export const noTexts = { error: null, notice: null }
