/*
 * Checks `GitRefresh` against a real repository in a temporary folder, counting snapshots to tell
 * how often git was read.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import type { GitStatusSnapshot } from '#shared/contracts/git.ts'
import { GitRefresh } from './git-refresh.ts'

const root = mkdtempSync(path.join(tmpdir(), 'vantrel-pushes-'))
afterAll(() => rmSync(root, { recursive: true }))

test('git is read once for all who ask, again after a change, and only for the open folder', async () => {
  execFileSync('git', ['init', '--quiet', root])
  let folder = root
  const pushed: GitStatusSnapshot[] = []
  const git = new GitRefresh(
    () => folder,
    (snapshot) => pushed.push(snapshot),
  )
  await Promise.all([git.refresh(), git.refresh(), git.refresh()])
  expect(pushed).toHaveLength(1)
  expect(await git.refresh({ minIntervalMs: 3000 })).toBe(pushed[0])

  const before = git.refresh()
  writeFileSync(path.join(root, 'new.txt'), '')
  // The first read may have missed the new file, so `fresh` queues another behind it instead of
  // sharing its answer.
  const after = await git.refresh({ fresh: true })
  expect(after.files).toHaveLength(1)
  expect(await before).not.toBe(after)

  const late = git.refresh()
  // The folder changes while the read is under way, so its result is dropped and the new folder
  // read. That leaves three snapshots of `root`.
  folder = tmpdir()
  expect(await late).toMatchObject({ cwd: tmpdir(), isGitRepo: false })
  expect(pushed.filter(({ cwd }) => cwd === root)).toHaveLength(3)
})
