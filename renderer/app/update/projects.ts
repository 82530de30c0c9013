/*
 * Keeps the projects part of the model: the list, the form, the open project with its workspace,
 * its coordinator and its threads. Mutations, coordinator messages and new threads share the busy
 * flag: a request sets it and is refused while it is set, and the settled message clears it and is
 * ignored without it. Workspaces arrive by a fetch or by live sync, and both go through
 * receiveWorkspace, which drops those of projects that aren't open. The form belongs to
 * projectEditingId, which may differ from the open project, so each change of project decides
 * through showInForm whether the typed words stay.
 */
import { set } from '#platform/page/index.ts'
import { repoSlugFromSpec } from '../../cloud/records/github-repo.ts'
import { isOfAccount } from '../model/account.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppHandlers, AppStep } from '../model/app-shape.ts'
import {
  FetchAppProjectWorkspace,
  RunAppProjectMutation,
  SendAppCoordinatorMessage,
  SpawnAppProjectThread,
} from '../model/commands/teams.ts'
import type { ProjectMessages } from '../model/messages/projects.ts'
import { fillProjectForm, followProject } from '../model/project-form.ts'
import { showChat, showConversation } from '../model/show-conversation.ts'
import type { TeamsProjectsState } from '../model/teams-projects.ts'
import { noTexts, setTp } from '../model/teams-projects.ts'
import { proposePrompt } from './submit-prompt.ts'
import { fetchTeams, loadTeams } from './teams.ts'

/**
 * Leads from the field name in a message to the key in the state, so one handler serves all six
 * inputs.
 */
const draftFields = {
  name: 'projectDraftName',
  goal: 'projectDraftGoal',
  description: 'projectDraftDescription',
  instructions: 'projectDraftInstructions',
  repoInput: 'projectRepoInput',
  visibility: 'projectDraftVisibility',
} as const

/**
 * A draft with another value than these is sent as team by bodyOf.
 */
const visibilities = ['private', 'public', 'team']

/**
 * Spread over the state once a thread has started; after a failure the form keeps its words for
 * another try.
 */
const noThreadForm = { threadFormOpen: false, threadDraftTitle: '', threadDraftPrompt: '' }

/** Projects of the active team: their list, the form, and the open one with its coordinator and threads. */
export const projectHandlers: AppHandlers<ProjectMessages> = {
  // A list that was synced for another account or team than the present one is ignored, or it
  // would replace the list on screen.
  TpProjectsLiveSynced: (model, { accountId, teamId, projects }) =>
    isOfAccount(model, accountId) && teamId === model.tp.activeTeamId
      ? setTp(model, { loading: false, projects })
      : model,
  TpProjectWorkspaceLiveSynced: (model, { accountId, workspace }) =>
    isOfAccount(model, accountId) ? receiveWorkspace(model, workspace) : model,

  // Three steps build on each other: the chat with its proposed prompt, the closed form, then the
  // loading of teams. Both requests are returned beside the last model.
  TpOpenedProjects: (model, _, { page }) => {
    const [chat, prefill] = proposePrompt(model, 'List my projects', page)
    const [next, load] = loadTeams(setTp(chat, { projectFormMode: 'none' }))
    return [next, prefill, load]
  },
  TpToggledProjectsGroup: (model) => setTp(model, { projectsCollapsed: !model.tp.projectsCollapsed }),
  TpProjectSearchChanged: (model, { value }) => setTp(model, { projectSearch: value }),
  TpToggledShowArchived: (model, { checked }) => setTp(model, { showArchivedProjects: checked }),
  // On a narrow page the chat info is closed, on a wide one it is opened with the right pane
  // closed. The project is then opened on top of that.
  TpOpenedProject: (model, { projectId }, { page }) => {
    const chatInfo = page.narrow() ? { chatInfoOpen: false } : { chatInfoOpen: true, rightPaneMode: 'closed' as const }
    return openProject(set(showChat(model, page), chatInfo), projectId)
  },

  TpStartedNewProject: (model, _, { page }) => {
    const [chat, prefill] = proposePrompt(model, 'Create a new project', page)
    const projectDraftVisibility = model.tp.activeTeamId ? 'team' : 'private'
    // The mode and the visibility stand after the emptied form, because later fields win. With an
    // active team a new project begins as team, without one as private.
    const form = { ...fillProjectForm(null), projectFormMode: 'create', projectDraftVisibility } as const
    return [setTp(chat, { ...form, ...noTexts }), prefill]
  },
  TpStartedEditProject: (model, { projectId }) => {
    // A project that isn't in the list can't be edited, and the click changes nothing.
    const project = model.tp.projects.find(({ id }) => id === projectId)
    if (!project) return model
    return setTp(model, { ...fillProjectForm(projectId, project), projectFormMode: 'edit', ...noTexts })
  },
  // Fills the form from the open project again, whichever project was being edited. Otherwise the
  // next save would still go to the abandoned one.
  TpCancelledProjectForm: (model) => {
    const { activeProjectId: id } = model.tp
    return setTp(model, { ...fillProjectForm(id, knownProject(model.tp, id)), projectFormMode: 'none', error: null })
  },
  TpProjectDraftChanged: (model, { field, value }) => setTp(model, { [draftFields[field]]: value }),
  TpProjectPinnedToggled: (model, { checked }) => setTp(model, { projectDraftPinned: checked }),
  TpProjectAdvancedToggled: (model, { open }) => setTp(model, { projectAdvancedOpen: open }),
  TpProjectRepoAdded: (model, { slug: given }) => {
    const { projectDraftRepos: repos, projectRepoInput } = model.tp
    // The typed input is read when no slug is given at all; an empty slug that is given counts as
    // given.
    const slug = repoSlugFromSpec(given ?? projectRepoInput)
    if (!slug) return setTp(model, { error: 'Enter a GitHub repo like owner/repo.' })
    // A repository that is already there isn't an error: the list stays the same, while the input
    // and the old error are cleared.
    const projectDraftRepos = repos.includes(slug) ? repos : [...repos, slug]
    return setTp(model, { projectDraftRepos, projectRepoInput: '', error: null })
  },
  TpProjectRepoRemoved: (model, { slug }) =>
    setTp(model, { projectDraftRepos: model.tp.projectDraftRepos.filter((repo) => repo !== slug) }),
  TpSavedProject: (model) => {
    const { tp } = model
    const name = tp.projectDraftName.trim()
    if (!name) return model
    // Without an id the save creates a project. That holds in create mode, even if an id is left
    // in projectEditingId, and also when the form belongs to no project.
    const projectId = tp.projectFormMode === 'create' ? null : tp.projectEditingId
    const body = { ...bodyOf(tp), name }
    return projectId
      ? change(model, { method: 'PATCH', path: projectPath(projectId), body, successNotice: `Saved "${name}".` })
      : change(model, {
          method: 'POST',
          path: projectPath(),
          body: { ...body, teamId: tp.activeTeamId },
          successNotice: `Created project "${name}".`,
          openReturnedProject: true,
        })
  },
  // Archiving the open project closes it once that has succeeded; restoring closes nothing.
  TpToggledArchiveProject: (model, { projectId, archived }) =>
    change(model, {
      method: 'PATCH',
      path: projectPath(projectId),
      body: { archived },
      successNotice: archived ? 'Project archived.' : 'Project restored.',
      closedProject: archived && projectId === model.tp.activeProjectId,
    }),
  TpDeletedProject: (model, { projectId }) =>
    change(model, {
      method: 'DELETE',
      path: projectPath(projectId),
      successNotice: 'Project deleted.',
      closedProject: projectId === model.tp.activeProjectId,
    }),
  TpProjectMutationSettled: (model, { ok, notice, error, openProjectId, closedProject }) => {
    const { tp } = model
    if (!tp.busy) return model
    if (!ok) return setTp(model, { busy: false, error, notice: null })
    // A closed project leaves none open. Otherwise the id that came back wins over the open one:
    // with a open and new returned, new is opened.
    const projectId = closedProject ? null : (openProjectId ?? tp.activeProjectId)
    // Both helpers read tp as it was before the change, since showInForm has to see the old mode
    // and the old projectEditingId to tell whether the form must be refilled.
    const settled = setTp(model, {
      busy: false,
      error: null,
      notice,
      ...activeProject(tp, projectId),
      ...showInForm(tp, projectId),
    })
    // The lists are fetched again after every success, the workspace just when a project remains
    // open.
    return [
      set(settled, { activeView: 'chat' }),
      fetchTeams(tp),
      projectId !== null && FetchAppProjectWorkspace({ projectId }),
    ]
  },

  TpWorkspaceTabSelected: (model, { tab }) => {
    const { tp } = model
    // The settings show the form of the loaded project. As long as no workspace is there, the form
    // is left as it is.
    const form = tab === 'settings' && tp.workspace ? showInForm(tp, tp.workspace.project.id) : {}
    return setTp(model, { workspaceTab: tab, ...noTexts, ...form })
  },
  TpRefreshedProjectWorkspace: (model) =>
    model.tp.activeProjectId ? loadWorkspace(model, model.tp.activeProjectId) : model,
  TpProjectWorkspaceLoaded: (model, { workspace, error }) => {
    // A load without an error keeps an error that is already shown. An answer without a workspace
    // ends the loading but leaves the old workspace in place.
    const settled = setTp(model, { workspaceLoading: false, error: error ?? model.tp.error })
    return workspace ? receiveWorkspace(settled, workspace) : settled
  },

  TpCoordinatorDraftChanged: (model, { value }) => setTp(model, { coordinatorDraft: value }),
  TpSentCoordinatorMessage: (model) => {
    const { activeProjectId: projectId, busy, coordinatorDraft } = model.tp
    const text = coordinatorDraft.trim()
    // Needs an open project, some text and no other request under way. The draft stays in its
    // field until the answer is there.
    if (!projectId || !text || busy) return model
    return [setTp(model, { busy: true, ...noTexts }), SendAppCoordinatorMessage({ projectId, text })]
  },
  TpCoordinatorMessageSettled: (model, { ok, summary, error }) => {
    const { activeProjectId: projectId, busy, coordinatorDraft } = model.tp
    if (!busy) return model
    // The draft is emptied on success and kept on failure, so that it can be sent again.
    return [
      setTp(model, { busy: false, error, coordinatorReply: summary, coordinatorDraft: ok ? '' : coordinatorDraft }),
      // It may have started threads.
      ok && projectId !== null && FetchAppProjectWorkspace({ projectId }),
    ]
  },
  TpThreadFormToggled: (model, { open }) => setTp(model, { threadFormOpen: open, error: null }),
  TpThreadDraftChanged: (model, { field, value }) =>
    setTp(model, field === 'title' ? { threadDraftTitle: value } : { threadDraftPrompt: value }),
  TpSpawnedProjectThread: (model) => {
    const { activeProjectId: projectId, busy, threadDraftTitle, threadDraftPrompt } = model.tp
    // A title or a prompt is enough; if both are blank, nothing is sent.
    const [title, prompt] = [threadDraftTitle.trim(), threadDraftPrompt.trim()]
    if (!projectId || !(title || prompt) || busy) return model
    return [setTp(model, { busy: true, ...noTexts }), SpawnAppProjectThread({ projectId, title, prompt })]
  },
  TpSpawnedThreadSettled: (model, { ok, conversationId, error }, { page }) => {
    const { activeProjectId: projectId, busy } = model.tp
    if (!busy) return model
    if (!ok) return setTp(model, { busy: false, error })
    const started = setTp(model, { busy: false, error: null, ...noThreadForm })
    // With a conversation id the new thread is shown at once, without one a notice takes its
    // place. The project's workspace is fetched in both cases, for its threads have changed.
    const [next, ...requests] = conversationId
      ? showConversation(started, { id: conversationId }, page)
      : [setTp(started, { notice: 'Thread started.' })]
    return [next, ...requests, projectId !== null && FetchAppProjectWorkspace({ projectId })]
  },
}

/** Opens a project, also in the form. A new one that is being written there stays. */
export function openProject(model: AppModel, projectId: string): AppStep {
  // In create mode the condition is false, and spreading false adds nothing, so the form is left
  // out of the change.
  const { tp } = model
  const opened = setTp(model, {
    ...activeProject(tp, projectId),
    workspaceTab: 'coordinator',
    coordinatorReply: null,
    ...(tp.projectFormMode !== 'create' && showInForm(tp, projectId)),
  })
  return loadWorkspace(opened, projectId)
}

/**
 * A workspace is kept just for its own project. Opening b while a is loaded gives null, so that
 * a's threads don't appear under b.
 */
const activeProject = ({ workspace }: TeamsProjectsState, projectId: string | null) => ({
  activeProjectId: projectId,
  workspace: workspace?.project.id === projectId ? workspace : null,
})

/**
 * Texts from the last action are cleared as the loading begins, before the result can bring a new
 * error.
 */
const loadWorkspace = (model: AppModel, projectId: string): AppStep => [
  setTp(model, { workspaceLoading: true, ...noTexts }),
  FetchAppProjectWorkspace({ projectId }),
]

/** What arrives for another project than the open one comes too late. */
function receiveWorkspace(model: AppModel, workspace: NonNullable<TeamsProjectsState['workspace']>): AppModel {
  const { tp } = model
  // Also drops a workspace that arrives when no project is open, as its id can't equal null.
  if (workspace.project.id !== tp.activeProjectId) return model
  return setTp(model, { workspaceLoading: false, workspace, ...followProject(tp, workspace.project) })
}

/** The open project's own form. What was typed about it stays there. */
function showInForm(tp: TeamsProjectsState, projectId: string | null) {
  // If the form already belongs to this project, just the mode is reset and the typed words stay.
  // In create mode, or for another project, it is filled anew.
  if (tp.projectFormMode !== 'create' && tp.projectEditingId === projectId) return { projectFormMode: 'none' } as const
  return { ...fillProjectForm(projectId, knownProject(tp, projectId)), projectFormMode: 'none' } as const
}

/**
 * The loaded workspace is asked before the list, so its version of the project wins. A project
 * just created may be in neither, and the result is undefined.
 */
const knownProject = ({ projects, workspace }: TeamsProjectsState, projectId: string | null) =>
  [workspace?.project, ...projects].find((project) => project?.id === projectId)

/**
 * The first repository is sent a second time as githubRepo: o/r and o/s give both in repos and o/r
 * alone there. Without any it is empty. The name is left to the caller, who has checked that it
 * isn't blank.
 */
const bodyOf = (tp: TeamsProjectsState) => ({
  goal: tp.projectDraftGoal.trim(),
  description: tp.projectDraftDescription.trim(),
  instructions: tp.projectDraftInstructions.trim(),
  repos: tp.projectDraftRepos.map((slug) => ({ slug })),
  githubRepo: tp.projectDraftRepos[0] ?? '',
  visibility: visibilities.includes(tp.projectDraftVisibility) ? tp.projectDraftVisibility : 'team',
  pinned: tp.projectDraftPinned,
})

/** One at a time. */
const change = (model: AppModel, mutation: Parameters<typeof RunAppProjectMutation>[0]): AppStep =>
  model.tp.busy ? [model] : [setTp(model, { busy: true, ...noTexts }), RunAppProjectMutation(mutation)]

/**
 * Each id is encoded, so one with a slash stays a single segment. No ids give /api/projects, and
 * "a b" gives /api/projects/a%20b.
 */
const projectPath = (...ids: readonly string[]) => ['/api/projects', ...ids.map(encodeURIComponent)].join('/')
