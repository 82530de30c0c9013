import { Effect } from 'effect'
import { expect, test } from 'vitest'
import type { HostGlobals } from '../host-bridge/host-globals.ts'
import { fetchIdeGitChanges, fetchIdeGitStatus } from './git-changes.ts'
import { workspaceDiffPath } from './workspace-diff-query.ts'

test('patches are read only for those who want them, a few at a time', async () => {
  // The status `copied` is not one that the reader knows, so it comes out as `modified`; the
  // missing `deletions` comes out as 0.
  const names = Array.from({ length: 20 }, (_, index) => ({ path: `f${index}`, status: 'copied', additions: 1 }))
  // The last three are dropped: a path that ends in a slash, a directory, and an entry that is no
  // record. 23 entries leave 20.
  const files = [...names, { path: 'lib/' }, { path: 'sub', isDirectory: true }, 'odd']
  let [running, most] = [0, 0]
  ;(globalThis as HostGlobals).__vxIdeBridge = {
    platform: 'test',
    async invokeIde(method, params) {
      if (method === 'ideGitStatus') return { ok: true, git: { isGitRepo: true, branch: 'main', files } }
      // Counted before the wait, so `most` holds the highest number of patch calls that were open
      // together.
      most = Math.max(most, ++running)
      await new Promise((resolve) => setTimeout(resolve))
      running--
      return params?.path === 'f0' ? { ok: false } : { ok: true, patch: `of ${params?.path}` }
    },
  }
  expect((await Effect.runPromise(fetchIdeGitStatus())).files).toHaveLength(20)
  expect(most).toBe(0)
  const changes = await Effect.runPromise(fetchIdeGitChanges)
  expect(changes).toMatchObject({ branch: 'main', isGitRepo: true, clean: false, cwd: '' })
  expect(changes.files).toHaveLength(20)
  expect(changes.files.slice(0, 2)).toEqual([
    { path: 'f0', status: 'modified', additions: 1, deletions: 0, patch: '' },
    { path: 'f1', status: 'modified', additions: 1, deletions: 0, patch: 'of f1' },
  ])
  expect(most).toBe(6)
})

test.each([
  [{ sessionId: ' ', source: 'uncommitted' }, ''],
  [
    { sessionId: 's', source: 'branch', baseRef: 'a/b', ignoreWhitespace: true },
    '?sessionId=s&source=branch&baseRef=a%2Fb&ignoreWhitespace=1',
  ],
] as const)('the changes %o are at %s', (args, search) => {
  expect(workspaceDiffPath({ ...args, refresh: 1 })).toBe(`/api/workspace/diff${search}`)
})
