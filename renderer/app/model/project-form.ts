import { same } from '#platform/page/same.ts'
import type { ProjectSummary } from '../../cloud/records/teams.ts'

/** What people write about a project. */
interface ProjectDrafts {
  projectDraftName: string
  projectDraftGoal: string
  projectDraftDescription: string
  projectDraftInstructions: string
  projectDraftRepos: readonly string[]
  projectDraftVisibility: string
  projectDraftPinned: boolean
}

/** The form of a new project, of one in the list, or of the open one: then the mode is `none`. */
export interface ProjectForm extends ProjectDrafts {
  projectFormMode: 'none' | 'create' | 'edit'
  /** The project that the drafts belong to. */
  projectEditingId: string | null
  /** The drafts as the cloud told them last. What differs was typed here. */
  projectDraftsTold: Readonly<ProjectDrafts>
  /** A repository that is being typed. */
  projectRepoInput: string
  projectAdvancedOpen: boolean
}

const noDrafts: Readonly<ProjectDrafts> = {
  projectDraftName: '',
  projectDraftGoal: '',
  projectDraftDescription: '',
  projectDraftInstructions: '',
  projectDraftRepos: [],
  projectDraftVisibility: 'team',
  projectDraftPinned: false,
}

export const noProjectForm: Readonly<ProjectForm> = {
  projectFormMode: 'none',
  projectEditingId: null,
  ...noDrafts,
  projectDraftsTold: noDrafts,
  projectRepoInput: '',
  projectAdvancedOpen: false,
}

type FormChange = Partial<ProjectForm>

/** The form with what is known of a project, or empty. */
export function fillProjectForm(projectEditingId: string | null, project?: ProjectSummary): FormChange {
  const drafts = project ? draftsOf(project) : noDrafts
  return { projectEditingId, ...drafts, projectDraftsTold: drafts, projectRepoInput: '' }
}

/** What the form takes over of a project that has arrived: all but what the person has changed, if it's about this one. */
export function followProject(form: ProjectForm, project: ProjectSummary): FormChange {
  if (form.projectFormMode === 'create' || form.projectEditingId !== project.id) return {}
  const projectDraftsTold = draftsOf(project)
  const followed = Object.entries(projectDraftsTold).filter(([name]) => {
    const draft = name as keyof ProjectDrafts
    return same(form[draft], form.projectDraftsTold[draft])
  })
  return { ...Object.fromEntries(followed), projectDraftsTold }
}

const draftsOf = (project: ProjectSummary): ProjectDrafts => ({
  projectDraftName: project.name,
  projectDraftGoal: project.goal,
  projectDraftDescription: project.description,
  projectDraftInstructions: project.instructions,
  projectDraftRepos: project.repos,
  projectDraftVisibility: project.visibility,
  projectDraftPinned: project.pinned,
})
