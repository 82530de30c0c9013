/*
 * Builds real repositories in temporary folders and checks when isHarmlessRepository lets git look
 * at them. The first test varies where hooks lie, since git status can itself run
 * post-index-change when it writes its index; the second changes the settings of a submodule one
 * after the other. Both make their repositories with the installed git and remove their folder at
 * the end.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { isHarmlessRepository } from './harmless-repository.ts'

const hook = 'post-index-change'

test.each([
  ['as git makes it', undefined, '', true],
  ['with hooks that git status doesn’t run', '.husky/_', '.husky/_/pre-commit', true],
  ['with one that it runs', '.husky/_', `.husky/_/${hook}`, false],
  ['with one in the usual place', undefined, `.git/hooks/${hook}`, false],
  ['with hooks behind a link', 'link', '', false],
  ['with hooks in the home folder', '~/hooks', '', false],
  ['with hooks beside git itself', '%(prefix)/hooks', '', false],
  ['with hooks somewhere else', '/srv/hooks', '', false],
])('a repository %s', async (_, hooksPath, file, isHarmless) => {
  const folder = await mkdtemp(path.join(tmpdir(), 'vantrel-repository-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const git = (...args: string[]) => execFileSync('git', ['-C', folder, ...args])
  git('init', '-q')
  if (hooksPath) git('config', 'core.hooksPath', hooksPath)
  // Each case gets this link, though a single one points core.hooksPath at it. Nothing has to
  // exist behind it: being a link is enough for the answer false.
  await symlink('/proc/self/cwd/hooks', path.join(folder, 'link'))
  if (file) {
    await mkdir(path.dirname(path.join(folder, file)), { recursive: true })
    await writeFile(path.join(folder, file), '')
  }
  expect(await isHarmlessRepository(folder)).toBe(isHarmless)
})

test('one with a submodule is as harmless as that', async () => {
  const folder = await realpath(await mkdtemp(path.join(tmpdir(), 'vantrel-repository-')))
  onTestFinished(() => rm(folder, { recursive: true }))
  const [outer, inner] = ['outer', 'inner'].map((name) => path.join(folder, name)) as [string, string]
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b.example', ...args], { stdio: 'pipe' })
  for (const each of [outer, inner]) git('init', '-q', each)
  git('-C', inner, 'commit', '-q', '--allow-empty', '-m', 'first')
  // By default git refuses to clone a submodule from a local path.
  git('-C', outer, '-c', 'protocol.file.allow=always', 'submodule', 'add', '-q', inner, 'lib')
  expect(await isHarmlessRepository(outer)).toBe(true)
  for (const setting of ['core.fsmonitor', 'core.worktree']) {
    // Seen from .git/modules/lib, three steps up lead to outer, so this is the submodule's own
    // folder. Setting each one back keeps it from deciding the answer for the next.
    const former = setting === 'core.worktree' ? '../../../lib' : 'false'
    git('--git-dir', `${outer}/.git/modules/lib`, 'config', setting, inner)
    expect(await isHarmlessRepository(outer)).toBe(false)
    git('--git-dir', `${outer}/.git/modules/lib`, 'config', setting, former)
  }
})
