/*
 * Checks on real folders and repositories which files a look finds to be lacking in git, which
 * folders it leaves out, and whether it still counts as whole. Each test builds a project of its
 * own and then either looks at its state or compares the looks before and after a change. The last
 * tests turn to the copy of the index by which git looks: what it reveals, and how long it has to
 * last. Lists are sorted where their order doesn't matter.
 */
import { existsSync } from 'node:fs'
import { rename, rm, symlink } from 'node:fs/promises'
import path from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { lookByCopy } from './index-copy.ts'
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
  // Both folders bear names of what programs make anew, and with 51 files each they are left out
  // while the look still counts as whole. `dist` bears such a name, too, but its single file is
  // listed.
  await write({ ...many('node_modules/a', 51), ...many('new/build', 51), 'staged.ts': '' })
  git('add', 'staged.ts')
  // The mark in front is the file's mode in the last commit, zeros for a staged file that the
  // commit lacks, `?` for one that git doesn't have and `!` for one that it ignores.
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
  // `vendor` is ignored, but its name isn't one of those made anew. So leaving out its 1001 files
  // makes the look incomplete.
  await write(many('vendor', 1001))
  expect(await look()).toMatchObject({ isWhole: false, leftOut: ['new/build', 'node_modules', 'vendor'] })
  // With no repository even the unchanged `a.ts` is listed, and what was ignored gets the same
  // mark as the rest.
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
  // The origin needs its commit before this, as a submodule points to one.
  git('submodule', '--quiet', 'add', origin, 'inner')
  git('commit', '-qm', 'first')
  const change = async () => {
    await write({ 'inner/a': '2', 'inner/b': '' })
    git('clone', '-q', origin, 'clone')
    await write({ 'clone/b': '' })
  }
  // The clone that came with the change isn't reported, not even its `clone/b`, though the plain
  // look below lists that file.
  expect(await findAfter(change)).toEqual({ 'inner/a': '1', 'inner/b': 'new' })
  expect((await look()).files.toSorted()).toEqual(['100644 inner/a', '? clone/b', '? inner/b'])
  // A clone within another repository that git doesn't have is left out, and the look is no longer
  // whole. The link that leads nowhere must not make it fail.
  await rename(path.join(folder, 'clone'), path.join(folder, 'origin/clone'))
  await symlink('nowhere', path.join(folder, 'link'))
  expect(await look()).toMatchObject({ isWhole: false, leftOut: ['origin/clone'] })
})

test('histories and databases are left out as a whole, and all else counts as complete', async () => {
  const { findAfter, folder, git, look, write } = await project()
  // One of each kind that `areJoined` tells apart: `.hg` by its name, `data/pg` by the file
  // `PG_VERSION`, and `.dotfiles`, made below, by `HEAD`, `objects` and `refs`.
  await write({ 'a.txt': '1', '.hg/store/a': '', 'data/pg/PG_VERSION': '16', 'data/pg/base/1': '', 'data/list': '' })
  git('init', '-q', '--bare', '.dotfiles')
  const leftOut = ['.dotfiles', '.hg', 'data/pg']
  const files = ['? a.txt', '? data/list']
  const seen = async () => {
    const found = await look()
    return { ...found, files: found.files.toSorted(), leftOut: found.leftOut.toSorted() }
  }
  expect(await seen()).toEqual({ isWhole: true, leftOut, files })
  git('init', '-q')
  // The same is expected as before `git init`: both ways of looking have to agree.
  expect(await seen()).toEqual({ isWhole: true, leftOut, files })
  // Git lists what lies beside a file that it has one by one.
  await write({ 'data/pg/.keep': '' })
  git('add', '-f', 'data/pg/.keep')
  git('commit', '-qm', 'first')
  expect(await seen()).toEqual({ isWhole: true, leftOut, files })
  const change = async () => {
    await write({ 'data/pg/base/2': '', 'new.txt': '' })
    await rm(path.join(folder, '.dotfiles'), { recursive: true })
  }
  // The new file in `data/pg` goes unmentioned. `.dotfiles` is gone as a whole, and as its content
  // was left out, it can only be named as not covered.
  expect(await findAfter(change)).toEqual({ 'new.txt': 'new', '.dotfiles': 'not covered' })

  // Also once somebody has committed all of it, though then git only lists what is written anew.
  git('add', '-Af', 'data')
  git('commit', '-qm', 'second')
  const work = () => write({ 'data/pg/base/1': 'new', 'data/pg/base/3': '', 'data/list': 'new' })
  // The empty text is what `data/list` held before. The changed and the new file of the database
  // stay out, although git now has that folder.
  expect(await findAfter(work)).toEqual({ 'data/list': '' })
})

test('in a home folder, what programs keep for themselves is left out', async () => {
  const { findAfter, folder, look, write } = await project()
  // `homedir()` reads `HOME` on POSIX systems, and the platform set below makes `Library` the
  // folder of programs. Only the one right in the home folder counts, so `shop/Library/a` is
  // listed.
  vi.stubEnv('HOME', folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
  onTestFinished(() => void vi.restoreAllMocks())
  await write({ 'a.txt': '1', 'Library/Mail/a': '1', 'shop/Library/a': '1' })
  expect(await look()).toEqual({ isWhole: true, leftOut: ['Library'], files: ['? a.txt', '? shop/Library/a'] })
  const change = () => write({ 'Library/Mail/a': '2', 'Library/b': '2', 'b.txt': '2' })
  expect(await findAfter(change)).toEqual({ 'b.txt': 'new' })
})

test('git sees settings that were hidden from it, and misses nothing that a sparse checkout leaves out', async () => {
  const { folder, git, look, write } = await project()
  // `assumed` and `deep/skipped` are hidden and then changed, `same` is hidden but stays as it
  // was, and `gone` is missing as in a sparse checkout. Only the first two may show up.
  const names = ['assumed', 'deep/skipped', 'gone', 'plain', 'same']
  await write(Object.fromEntries(names.map((name) => [name, '1'])))
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'first')
  git('update-index', '--assume-unchanged', 'assumed', 'same')
  git('update-index', '--skip-worktree', 'deep/skipped', 'gone')
  await write({ assumed: '2', 'deep/skipped': '2' })
  await rm(path.join(folder, 'gone'))
  expect((await look()).files).toEqual(['100644 assumed', '100644 deep/skipped'])
  // For the person, nothing has changed.
  expect(git('status', '--porcelain')).toBe('')
})

test('a look goes on after the system has tidied up, and where there is no room for a copy of the index', async () => {
  const { folder, git, look, write } = await project()
  await write({ 'a.txt': '1' })
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'first')
  await write({ 'a.txt': '2' })
  const tidyUp = async () => {
    const repository = { repoRoot: folder, gitDir: path.join(folder, '.git') }
    // Deletes the folder of the copies while one is in use. The next look finds the remembered
    // copy missing and has to make another.
    await lookByCopy(repository, (index) => rm(path.dirname(index!), { recursive: true }))
  }
  await tidyUp()
  expect((await look()).files).toEqual(['100644 a.txt'])
  // Needed before the next step: as long as the old folder stands, it is used again and the new
  // `TMPDIR` has no effect.
  await tidyUp()
  // No folder can be made inside one that doesn't exist, so making the copy fails and git looks by
  // the repository's own index.
  vi.stubEnv('TMPDIR', path.join(folder, 'none'))
  onTestFinished(() => void vi.unstubAllEnvs())
  expect((await look()).files).toEqual(['100644 a.txt'])
})

test('the copy of an index stays while somebody looks by it, whatever others add meanwhile', async () => {
  const { folder, git, look, write } = await project()
  await write({ 'a.txt': '1' })
  git('init', '-q')
  git('add', '.')
  let copy = ''
  // This look holds the first copy. Adding `b.txt` changes the index, so the look inside replaces
  // that copy by a newer one, but may not delete it while it has a reader.
  await lookByCopy({ repoRoot: folder, gitDir: path.join(folder, '.git') }, async (index = '') => {
    copy = index
    await write({ 'b.txt': '1' })
    git('add', '.')
    await look()
    expect(existsSync(copy)).toBe(true)
  })
  // Once the outer look ends, its copy has no reader and is no longer the newest, so it is
  // removed. Nobody waits for that removal, hence the polling.
  await expect.poll(() => existsSync(copy)).toBe(false)
})
