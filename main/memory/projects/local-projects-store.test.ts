/*
 * Exercises the projects store in two ways. In memory, one project goes through creation, updates,
 * refused writes and deletion together with what hangs on it. On disk, the same file is opened
 * without a key, with one and without one again, while a raw connection shows what really lies in
 * the columns.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterAll, expect, test } from 'vitest'
import { LocalProjectsStore } from './local-projects-store.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'vantrel-projects-'))
afterAll(() => rmSync(folder, { recursive: true }))

test('a project keeps its notes, tasks and routines', () => {
  const store = new LocalProjectsStore(':memory:')
  const { projectId } = store.createProject({ name: ' ', folders: [' /tea ', '/tea', ''] })
  expect(store.getProject(` ${projectId} `)).toMatchObject({ name: 'Untitled project', folders: ['/tea'] })
  expect(store.updateProject(projectId, { name: 'Tea', threadIds: ['t1'], remoteProjectId: 'r1' })).toEqual(
    store.getProject(projectId),
  )
  // A blank name counts as not given, thread ids that are left out stay, and an explicit null
  // clears the remote id.
  expect(store.updateProject(projectId, { name: '', remoteProjectId: null })).toMatchObject({
    name: 'Tea',
    threadIds: ['t1'],
    remoteProjectId: null,
  })
  expect(() => store.createProject({ projectId, name: 'Again' })).toThrow('UNIQUE')
  expect(() => store.upsertWorkItem({ projectId: 'none', title: 'Brew' })).toThrow('FOREIGN KEY')

  const { itemId } = store.upsertLibraryItem({ projectId, title: 'Leaves', kind: 'artifact', content: '<p>' })
  // The same id replaces the artifact. As no kind is given, it becomes a note, its MIME type
  // follows, and the revision goes from 1 to 2.
  store.upsertLibraryItem({ projectId, itemId, title: 'Leaves', content: 'Green.' })
  expect(store.listLibraryItems(projectId)).toMatchObject([{ kind: 'note', mimeType: 'text/markdown', revision: 2 }])
  store.upsertWorkItem({ projectId, title: '', state: 'done' })
  expect(store.listWorkItems(projectId)).toMatchObject([{ title: 'Untitled task', kind: 'work', state: 'done' }])
  store.upsertRoutine({ projectId, name: 'Water', scheduleCron: '0 8 * * *', prompt: 'Boil.', cwd: '/tea' })

  expect([store.deleteProject(projectId), store.deleteProject(projectId)]).toEqual([true, false])
  expect([store.listLibraryItems(projectId), store.listWorkItems(projectId)]).toEqual([[], []])
  // The routine outlives its project and still carries the project's id.
  expect(store.listRoutines()).toMatchObject([{ projectId, enabled: true, lastRunMs: null }])
  store.close()
})

test('what was written before there was a key is sealed when it is read', () => {
  const file = path.join(folder, 'projects.sqlite')
  // Reads past the store, so that sealed columns show up as they are stored.
  const raw = () => {
    const database = new DatabaseSync(file)
    const row = database.prepare('SELECT * FROM local_projects').get()
    database.close()
    return row
  }
  const open = new LocalProjectsStore(file)
  const project = open.createProject({ name: 'Tea', instructions: 'Brew.' })
  open.close()
  expect(raw()).toMatchObject({ name: 'Tea' })

  const sealed = new LocalProjectsStore(file, Buffer.alloc(32, 7))
  // Listing alone seals the old plain texts, and the project that comes back is unchanged.
  expect(sealed.listProjects()).toEqual([project])
  sealed.close()
  const text = expect.stringMatching(/^vx_loc1:/)
  expect(raw()).toMatchObject({ name: text, instructions: text, folders_json: text, thread_ids_json: text })

  const locked = new LocalProjectsStore(file)
  expect(() => locked.listProjects()).toThrow('Encrypted projects.sqlite column in local_projects requires localKey')
  locked.close()
})
