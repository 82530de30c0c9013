/*
 * Sends project messages through tell and checks the model that results and the commands asked
 * for. Most cases start from one state in which project a is open and loaded. They guard the form
 * above all: what was typed must survive arriving data and must be saved to the project it was
 * typed for.
 */
import { expect, test } from 'vitest'
import { normalizeProjectWorkspace } from '../../cloud/records/teams.ts'
import { AppMsg } from '../model/messages.ts'
import { namesOf, signedIn, tell } from './tell.fixture.ts'

/**
 * Fields in more come last and so replace the default name and goal.
 */
const workspace = (id: string, more: object = {}) =>
  normalizeProjectWorkspace({ project: { id, name: `Project ${id}`, goal: 'Ship', ...more } })!
const loaded = (...told: Parameters<typeof workspace>) =>
  AppMsg.TpProjectWorkspaceLoaded({ workspace: workspace(...told), error: null })

/**
 * Opening comes first, because a workspace that arrives for a project that isn't open is dropped.
 */
const opened = tell(signedIn, AppMsg.TpOpenedProject({ projectId: 'a' })).model
const shown = tell(opened, loaded('a')).model

test('the form follows its project, but for what was typed', () => {
  expect(shown.tp).toMatchObject({ projectDraftName: 'Project a', projectDraftGoal: 'Ship' })
  const typed = tell(shown, AppMsg.TpProjectDraftChanged({ field: 'goal', value: 'Ship it well' })).model
  const renamed = tell(typed, loaded('a', { name: 'Renamed' })).model
  expect(renamed.tp).toMatchObject({ projectDraftName: 'Renamed', projectDraftGoal: 'Ship it well' })
  // Project a is open, so the workspace of b must change nothing at all.
  expect(tell(shown, loaded('b')).model).toEqual(shown)
})

test('a new project stays in the form while others arrive', () => {
  const begun = tell(shown, AppMsg.TpStartedNewProject()).model
  const typed = tell(begun, AppMsg.TpProjectDraftChanged({ field: 'name', value: 'New' })).model
  // Both a late workspace and the opening of another project could refill the form; the create
  // mode has to hold them off.
  const later = tell(tell(typed, loaded('a')).model, AppMsg.TpOpenedProject({ projectId: 'b' })).model
  const saved = tell(later, AppMsg.TpSavedProject())
  expect(saved.asked).toMatchObject([
    ['RunAppProjectMutation', { method: 'POST', body: { name: 'New', visibility: 'private', teamId: null } }],
  ])
  // The id given back decides what is opened, although b was opened in between. Its workspace
  // isn't there yet, hence null and the fetch.
  const settled = { ok: true, notice: 'Created project "New".', error: null, openProjectId: 'new' }
  const done = tell(saved.model, AppMsg.TpProjectMutationSettled(settled))
  expect(done.model.tp).toMatchObject({ activeProjectId: 'new', projectEditingId: 'new', workspace: null })
  expect(namesOf(done)).toEqual(['FetchAppTeamsProjects', 'FetchAppProjectWorkspace'])
})

test('what was typed about one project is never saved to another', () => {
  // Editing looks the project up in the list, so b has to be there while a stays open. Cancelling
  // fills the form with a again, and the next save goes to a.
  const listed = { ...shown, tp: { ...shown.tp, projects: [workspace('b').project] } }
  const editing = tell(listed, AppMsg.TpStartedEditProject({ projectId: 'b' })).model
  const typed = tell(editing, AppMsg.TpProjectDraftChanged({ field: 'name', value: 'B2' })).model
  const cancelled = tell(typed, AppMsg.TpCancelledProjectForm()).model
  const saved = (model: typeof typed) => tell(model, AppMsg.TpSavedProject()).asked[0]?.[1]
  expect(saved(typed)).toMatchObject({ path: '/api/projects/b', body: { name: 'B2' } })
  expect(saved(cancelled)).toMatchObject({ path: '/api/projects/a', body: { name: 'Project a' } })
})

test('a repository is added once, however it is written', () => {
  const add = (model = shown, slug?: string) => tell(model, AppMsg.TpProjectRepoAdded({ slug })).model
  // The address and the form with a branch both come down to o/r. The bare r is refused and leaves
  // the list as it was.
  const once = add(add(shown, 'https://github.com/o/r.git'), 'o/r@main')
  expect(once.tp).toMatchObject({ projectDraftRepos: ['o/r'], error: null })
  expect(add(once, 'r').tp).toMatchObject({ projectDraftRepos: ['o/r'], error: 'Enter a GitHub repo like owner/repo.' })
})

test('a thread that was started is shown; the turn that is left goes on', () => {
  // A result is ignored unless busy is set. The running turn of c must move to backgroundThreads
  // instead of being stopped.
  const talking = { ...shown, conversationId: 'c', streaming: true, tp: { ...shown.tp, busy: true } }
  const settled = AppMsg.TpSpawnedThreadSettled({ ok: true, conversationId: 't', error: null })
  const { model, asked } = tell(talking, settled)
  expect(model).toMatchObject({ conversationId: 't', streaming: false, backgroundThreads: { c: { streaming: true } } })
  expect(asked.at(-1)).toEqual(['FetchAppProjectWorkspace', { projectId: 'a' }])
})
