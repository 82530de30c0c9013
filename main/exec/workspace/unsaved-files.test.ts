import { rename, rm, symlink } from 'node:fs/promises'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { many, project } from './project.fixture.ts'

// On a busy machine a look may take longer than a command waits for it.
beforeAll(() => void vi.useFakeTimers({ toFake: ['setTimeout'] }))
afterAll(() => void vi.useRealTimers())

test('git lacks what is changed, new or ignored, and without git all is lacking', async () => {
  const { folder, git, look, write } = await project()
  await write({ 'a.ts': '1', 'b c.ts': '1', 'run.sh': '1', '.gitignore': 'data\nvendor\n.env\n*.iso' })
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'first')
  await write({ 'b c.ts': '2', 'new/ö.md': '', 'new/disc.iso': '', '.env': '', 'data/a': '', 'dist/a.js': '' })
  await write({ ...many('node_modules/a', 51), ...many('new/build', 51), 'staged.ts': '' })
  git('add', 'staged.ts')
  const files = [
    '100644 b c.ts',
    '000000 staged.ts',
    '? dist/a.js',
    '? new/ö.md',
    '! .env',
    '! data/a',
    '! new/disc.iso',
  ]
  expect(await look()).toEqual({ isWhole: true, leftOut: ['new/build', 'node_modules'], files })
  await write(many('vendor', 1001))
  expect(await look()).toMatchObject({ isWhole: false, leftOut: ['new/build', 'node_modules', 'vendor'] })
  await rm(path.join(folder, '.git'), { recursive: true })
  await rm(path.join(folder, 'vendor'), { recursive: true })
  expect((await look()).files.toSorted()).toEqual(
    [
      '.env',
      '.gitignore',
      'a.ts',
      'b c.ts',
      'data/a',
      'dist/a.js',
      'new/disc.iso',
      'new/ö.md',
      'run.sh',
      'staged.ts',
    ].map((file) => `? ${file}`),
  )
})

test('a submodule is looked at, too, and a new clone stays whole', async () => {
  const { findAfter, folder, git, look, write } = await project()
  await write({ 'origin/a': '1' })
  const origin = path.join(folder, 'origin')
  git('init', '-q', origin)
  git('-C', origin, 'add', '.')
  git('-C', origin, 'commit', '-qm', 'first')
  git('init', '-q')
  git('submodule', '--quiet', 'add', origin, 'inner')
  git('commit', '-qm', 'first')
  const change = async () => {
    await write({ 'inner/a': '2', 'inner/b': '' })
    git('clone', '-q', origin, 'clone')
    await write({ 'clone/b': '' })
  }
  expect(await findAfter(change)).toEqual({ 'inner/a': '1', 'inner/b': 'new' })
  expect((await look()).files.toSorted()).toEqual(['100644 inner/a', '? clone/b', '? inner/b'])
  await rename(path.join(folder, 'clone'), path.join(folder, 'origin/clone'))
  await symlink('nowhere', path.join(folder, 'link'))
  expect(await look()).toMatchObject({ isWhole: false, leftOut: ['origin/clone'] })
})
