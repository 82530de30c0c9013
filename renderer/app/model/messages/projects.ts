/*
 * Maps each message about projects to its payload, without any logic. Lists and workspaces arrive
 * by live sync or by loading, the form is filled one field at a time, and requests that change
 * something are answered by a settled message with an error or null.
 */
import type { ProjectSummary, ProjectWorkspace } from '../../../cloud/records/teams.ts'
import type { TeamsProjectsState } from '../teams-projects.ts'

/** Projects of the active team: their list, the form, and the open one with its coordinator and threads. */
export interface ProjectMessages {
  /**
   * Names the account and team that the list belongs to, so that one arriving after a switch can
   * be told from the current one.
   */
  TpProjectsLiveSynced: { accountId: string; teamId: string | null; projects: readonly ProjectSummary[] }
  TpProjectWorkspaceLiveSynced: { accountId: string; workspace: ProjectWorkspace }

  TpOpenedProjects: {}
  TpToggledProjectsGroup: {}
  TpProjectSearchChanged: { value: string }
  TpToggledShowArchived: { checked: boolean }
  TpOpenedProject: { projectId: string }

  TpStartedNewProject: {}
  TpStartedEditProject: { projectId: string }
  TpCancelledProjectForm: {}
  /**
   * Only text fields go this way; pinning is a boolean and has its own message.
   */
  TpProjectDraftChanged: {
    field: 'name' | 'goal' | 'description' | 'instructions' | 'repoInput' | 'visibility'
    value: string
  }
  TpProjectPinnedToggled: { checked: boolean }
  TpProjectAdvancedToggled: { open: boolean }
  /** Without one, the repository that was typed. */
  TpProjectRepoAdded: { slug?: string }
  TpProjectRepoRemoved: { slug: string }
  TpSavedProject: {}
  TpToggledArchiveProject: { projectId: string; archived: boolean }
  TpDeletedProject: { projectId: string }
  TpProjectMutationSettled: {
    ok: boolean
    notice: string | null
    error: string | null
    /** The project to show from now on. */
    openProjectId?: string
    /** The shown project is gone. */
    closedProject?: boolean
  }

  TpWorkspaceTabSelected: { tab: TeamsProjectsState['workspaceTab'] }
  TpRefreshedProjectWorkspace: {}
  TpProjectWorkspaceLoaded: { workspace: ProjectWorkspace | null; error: string | null }
  TpCoordinatorDraftChanged: { value: string }
  TpSentCoordinatorMessage: {}
  TpCoordinatorMessageSettled: { ok: boolean; summary: string | null; error: string | null }
  TpThreadFormToggled: { open: boolean }
  TpThreadDraftChanged: { field: 'title' | 'prompt'; value: string }
  TpSpawnedProjectThread: {}
  /**
   * Even with `ok`, the conversation's id may be absent.
   */
  TpSpawnedThreadSettled: { ok: boolean; conversationId?: string; error: string | null }
}
