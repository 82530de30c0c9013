import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises'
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
  await symlink('/proc/self/cwd/hooks', path.join(folder, 'link'))
  if (file) {
    await mkdir(path.dirname(path.join(folder, file)), { recursive: true })
    await writeFile(path.join(folder, file), '')
  }
  expect(await isHarmlessRepository(folder)).toBe(isHarmless)
})
