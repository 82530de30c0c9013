/*
 * Calls the workspace tools by name on a test host and checks both their answers and what they
 * leave on the disk. Each test starts a host of its own and works on real files in its folder.
 */
import { existsSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { expect, test } from 'vitest'
import { startTestHost } from './host-backend.fixture.ts'

test('a workspace is a worktree beside the project, until it is archived', async () => {
  const { call, folder } = await startTestHost()
  // Git runs this hook when it checks out a worktree. The file `hooked` must be missing later,
  // which shows that the repository's own hook did not run.
  await writeFile(path.join(folder, '.git/hooks/post-checkout'), '#!/bin/sh\ntouch hooked\n', { mode: 0o755 })
  // Writes a file, prints and then fails, to show that a failed setup keeps the workspace and
  // reports its output.
  const setupScript = 'echo ready > ready.txt; echo oh; exit 1'
  const { workspace, setupError } = await call('CreateWorkspace', {
    repoRoot: folder,
    name: 'Login',
    branch: 'feature/new login',
    setupScript,
  })
  const made = `${folder}-wt-feature-new-login`
  expect(workspace).toMatchObject({ id: made, name: 'Login', repoRoot: folder, branch: 'feature/new-login' })
  expect(setupError).toContain('oh\n')
  expect(['ready.txt', 'hooked'].map((name) => existsSync(path.join(made, name)))).toEqual([true, false])

  const listed = async (options?: object) =>
    (await call('ListWorkspaces', options)).workspaces.map(({ branch }: { branch: string }) => branch)
  expect(await listed()).toEqual(['main', 'feature/new-login'])
  // The blank and the number are junk among the ids: they must neither fail the call nor hide the
  // main checkout.
  await call('ArchiveWorkspaces', { ids: [made, ' ', 7] })
  expect(await listed()).toEqual(['main'])
  expect(await listed({ includeArchived: true })).toHaveLength(2)
  // Found by the folder's name: 'Login' stood only in the answer to CreateWorkspace, while
  // listings name a workspace after its folder.
  expect((await call('GetWorkspaces', { ids: [path.basename(made)] })).workspaces).toMatchObject([{ archived: true }])
})

test('nothing is made against the will of the person, or in their own checkout', async () => {
  const { call, folder, root } = await startTestHost({ confirmCommand: async () => false })
  const create = (more: object) => call('CreateWorkspace', { repoRoot: folder, name: 'a', branch: 'b', ...more })
  await expect(create({ setupScript: 'true' })).rejects.toThrow('declined')
  expect(existsSync(`${folder}-wt-b`)).toBe(false)
  await expect(create({ branch: 'main' })).rejects.toThrow("a branch named 'main' already exists")
  // No git here, so the folder itself is the workspace and 'b' is merely repeated. Without a
  // script the person isn't asked, so their refusal doesn't matter.
  expect((await create({ repoRoot: root })).workspace).toMatchObject({ path: root, branch: 'b' })
})

test('the diff of a workspace', async () => {
  const { call, folder } = await startTestHost()
  await writeFile(path.join(folder, 'a.txt'), 'two\n')
  await writeFile(path.join(folder, 'b.txt'), 'new\n')
  await call('SetTargetBranch', { targetBranch: 'develop' })
  expect(await call('GetWorkspaceDiff', { stat: true })).toEqual({
    targetBranch: 'develop',
    stat: 'modified a.txt (+1/-1)\nuntracked b.txt (+1/-0)',
    diff: '',
  })
  expect((await call('GetWorkspaceDiff')).diff).toContain('-one\n+two')
  expect((await call('GetWorkspaceDiff', { file: 'b.txt' })).diff).toContain('+new')
  await expect(call('SetTargetBranch', { targetBranch: '-main' })).rejects.toThrow('Invalid targetBranch')
})
