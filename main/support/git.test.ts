/*
 * Runs real git in a throwaway repository under the temp folder, to check how changed paths are
 * listed and how the end of a run is reported. The setup commits three files inside `source`, one
 * level below the repository's root. Both tests share that repository: the first leaves its
 * changes in the working tree, and the second installs a hook that makes plain commits fail from
 * then on.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { listGitDirtyPaths, runGit, withoutHooks } from './git.ts'

const root = mkdtempSync(path.join(tmpdir(), 'vantrel-git-'))
const source = path.join(root, 'source')
const git = (...args: string[]) => runGit(root, ['-c', 'user.name=A', '-c', 'user.email=a@b.example', ...args])
afterAll(() => rmSync(root, { recursive: true }))

beforeAll(async () => {
  mkdirSync(source)
  for (const name of ['old name.ts', 'gone.ts', 'same.ts']) writeFileSync(path.join(source, name), `${name}\n`)
  await git('init')
  await git('add', '-A')
  await git('commit', '-m', 'first')
})

test('lists changed files as they are named, seen from a folder of the repository', async () => {
  await git('mv', 'source/old name.ts', 'source/größer.ts')
  rmSync(path.join(source, 'gone.ts'))
  writeFileSync(path.join(root, 'notes.md'), 'new')
  // Paths are relative to `source`, hence `../` for the file in the root. The rename shows its new
  // name alone, with ö and ß unescaped; the deleted `gone.ts` and the unchanged `same.ts` are left
  // out.
  expect(await listGitDirtyPaths(source, 32)).toEqual(['größer.ts', '../notes.md'])
  expect(await listGitDirtyPaths(tmpdir(), 32)).toEqual([])
})

test('tells how git ended', async () => {
  expect(await git('hash-object', '--no-such-option')).toMatchObject({ ok: false, code: 129 })
  const hashed = await runGit(root, ['hash-object', '--stdin'], { input: 'hello\n' })
  expect(hashed).toMatchObject({ ok: true, code: 0, stdout: 'ce013625030ba8dba906f756967f9e9ca394464a\n' })
  const hanging = ['-c', 'alias.hang=!exec sleep 30', 'hang']
  expect(await runGit(root, hanging, { timeoutMs: 100 })).toMatchObject({ ok: false, code: 1 })
  const missing = { ok: false, code: 1, stderr: "Git isn't installed, or the folder is gone." }
  expect(await runGit(path.join(root, 'missing'), ['status'])).toMatchObject(missing)

  // Git ignores a hook that isn't executable, hence the mode.
  writeFileSync(path.join(root, '.git', 'hooks', 'pre-commit'), '#!/bin/sh\nexit 1\n', { mode: 0o755 })
  expect(await git('commit', '--allow-empty', '-m', 'second')).toMatchObject({ ok: false })
  expect(await git(...withoutHooks, 'commit', '--allow-empty', '-m', 'second')).toMatchObject({ ok: true })
})
