/*
 * Runs real git in small projects and checks what is told about a command afterwards. `findAfter`
 * makes a change and gives each file with what it held before, `new` if it held nothing and `not
 * covered` if that can't be told. Other tests call `movedByGit` and `touchedSince` directly.
 * Within a test the steps build on each other, so a changed step alters what later ones start
 * from.
 */
import { execFileSync } from 'node:child_process'
import { lstat, readdir, rename, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { movedByGit, touchedSince } from './changed-since.ts'
import { project } from './project.fixture.ts'
import { type UnsavedFiles, unsavedFiles } from './unsaved-files.ts'

// On a busy machine a look may take longer than a command waits for it.
beforeAll(() => void vi.useFakeTimers({ toFake: ['setTimeout'] }))
afterAll(() => void vi.useRealTimers())

/**
 * When no version can be read, both parts are empty and count as 0, which leaves out the steps
 * with stashes. Version 2.34 does so too, while 2.35 and 3.0 run them.
 */
const [, major = '', minor = ''] = /(\d+)\.(\d+)/.exec(execFileSync('git', ['--version'], { encoding: 'utf8' })) ?? []
const tellsOfStashes = Number(major) > 2 || Number(minor) >= 35

test('what a command has changed is compared with the commit from before it', async () => {
  const { findAfter, folder, git, write } = await project()
  await write({ 'a b.txt': 'one\n', 'gone.txt': '', 'crlf.txt': 'a\r\nb\r\n', 'big.psd': 'v', 'open.md': '1' })
  // Has to be there before `git add`, so that the commit is made under these rules. The carriage
  // returns of `crlf.txt` must come back as they were in the folder, and `big.psd`, having a
  // filter, isn't read.
  await write({ '.gitattributes': 'crlf.txt text eol=crlf\n*.psd filter=lfs' })
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'first')
  // Differs from the commit before the command begins, so it belongs to the files that weren't
  // saved and is absent from `changed`.
  await write({ 'open.md': '2' })
  const change = async () => {
    await write({ 'a b.txt': 'two', 'crlf.txt': '', 'big.psd': '2', 'open.md': '3', 'new.txt': '' })
    await rm(path.join(folder, 'gone.txt'))
  }
  const changed = {
    'a b.txt': 'one\n',
    'crlf.txt': 'a\r\nb\r\n',
    'big.psd': 'not covered',
    'gone.txt': '',
    'new.txt': 'new',
  }
  expect(await findAfter(change)).toEqual(changed)
  git('add', '.')
  git('commit', '-qm', 'second')
  // The folder stays as it is while the branch goes back, so contents come from the second commit.
  // That one no longer has `gone.txt`, hence `new`, but it does hold `open.md` as `3`.
  expect(await findAfter(() => git('reset', '-q', 'HEAD~1'))).toEqual({
    'a b.txt': 'two',
    'big.psd': 'not covered',
    'crlf.txt': '',
    'gone.txt': 'new',
    'new.txt': '',
    'open.md': '3',
  })
})

test('files of a commit that was dropped come from there, and none of one that has become older', async () => {
  const { findAfter, folder, git, write } = await project()
  await write({ 'a.txt': '1' })
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'first')
  const commit = async () => {
    await write({ 'a.txt': '2', 'b.txt': '2' })
    git('add', '.')
    git('commit', '-qm', 'second')
  }
  // Nothing is left unsaved after a commit, and the branch went forward, so no commit was dropped.
  expect(await findAfter(commit)).toEqual({})
  const reset = async () => {
    git('reset', '-q', 'HEAD~1')
    await rm(path.join(folder, 'b.txt'))
  }
  // Git's list of changes can't name `b.txt` any more: the first commit lacks it and it's gone
  // from the folder. It is found only by comparing with the dropped commit.
  expect(await findAfter(reset)).toEqual({ 'a.txt': '2', 'b.txt': '2' })
  await commit()
  expect(await findAfter(() => git('reset', '-q', '--hard', 'HEAD~1'))).toEqual({ 'a.txt': '2', 'b.txt': '2' })
  // `HEAD@{1}` is the second commit, where the branch stood before the reset. Going there drops
  // nothing.
  expect(await findAfter(() => git('checkout', '-q', '--detach', 'HEAD@{1}'))).toEqual({})
})

test('what git has put there is told from what a command writes', async () => {
  const { folder, git, write } = await project()
  const names = ['a.txt', 'b.txt', 'c.txt']
  const writeAll = (text: string) => write(Object.fromEntries(names.map((name) => [name, text])))
  // Gives whether git has moved, followed by those of the three names that it is said to have put
  // there.
  const movedBy = async (change: () => unknown) => {
    const before = await unsavedFiles(folder)
    await change()
    const { hasMoved, isOfGit } = await movedByGit(before, await unsavedFiles(folder))
    return [hasMoved, ...names.filter((name) => isOfGit(path.join(folder, name)))]
  }
  await write({ 'a.txt': '1' })
  git('init', '-q')
  expect(await movedBy(() => git('add', '.'))).toEqual([false])
  expect(await movedBy(() => git('commit', '-qm', 'first'))).toEqual([true])
  git('checkout', '-qb', 'theirs')
  await writeAll('2')
  git('add', 'b.txt')
  git('commit', '-qm', 'second')
  await rm(path.join(folder, 'c.txt'))
  // Goes back to the first branch and throws away the change to `a.txt`. `b.txt` goes with its
  // commit, so only `a.txt` is left, holding `1`.
  git('checkout', '-qf', '-')
  expect(await movedBy(() => writeAll('3'))).toEqual([false])
  // Git refuses to merge over an untracked file, so this one has to go first. The changed `a.txt`
  // isn't in the way, since the other branch doesn't touch it.
  await rm(path.join(folder, 'b.txt'))
  expect(await movedBy(() => git('merge', '-q', 'theirs'))).toEqual([true, 'b.txt'])
  // By now only `a.txt` is changed, and `c.txt` new.
  if (tellsOfStashes) {
    expect(await movedBy(() => git('stash'))).toEqual([true, 'a.txt'])
    // With one stash fewer, git can't say what was in it, so every file of the repository counts
    // as its own.
    expect(await movedBy(() => git('stash', 'pop'))).toEqual([true, ...names])
  }
  // A repository whose folder isn't called `.git` is noticed as well. Its first commit counts as a
  // move, but no file is ascribed to git.
  const bare = ['--git-dir=.dotfiles', '--work-tree=.']
  git('init', '-q', '--bare', '.dotfiles')
  expect(await movedBy(() => git(...bare, 'add', 'a.txt'))).toEqual([false])
  expect(await movedBy(() => git(...bare, 'commit', '-qm', 'first'))).toEqual([true])
})

test('where git no longer answers, nothing counts as new', async () => {
  const { findAfter, folder, git, write } = await project()
  await write({ 'a.txt': '1' })
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'first')
  expect(await findAfter(() => writeFile(path.join(folder, '.git/index'), 'broken'))).toEqual({})
  // Builds the index anew from the commit, so that the next step starts with a repository that
  // answers.
  git('read-tree', 'HEAD')
  expect(await findAfter(() => rename(path.join(folder, '.git'), path.join(folder, 'old')))).toEqual({})
})

test.runIf(process.platform === 'linux')("a file whose name isn't UTF-8 is told when it's gone", async () => {
  const { findAfter, folder, git } = await project()
  const at = (name: string) => Buffer.from(path.join(folder, name), 'latin1')
  // All look the same.
  const names = ['ä.srt', 'ö.srt', 'ü.srt']
  for (const name of names) await writeFile(at(name), name)
  const moveOne = () => rename(at('ä.srt'), path.join(folder, 'a.srt'))
  // The number says how many files looked like this before the command: three here, then two, and
  // none is given for a single one.
  expect(await findAfter(moveOne)).toEqual({ 'a.srt': 'new', '\uFFFD.srt (3)': 'not covered' })
  git('init', '-q')
  expect(await findAfter(() => rm(at('ü.srt')))).toEqual({ '\uFFFD.srt (2)': 'not covered' })
  git('add', '.')
  git('commit', '-qm', 'first')
  const moveAll = async () => {
    await rename(at('ö.srt'), path.join(folder, 'o.srt'))
    await writeFile(at('ß.txt'), '')
  }
  expect(await findAfter(moveAll)).toEqual({ 'o.srt': 'new', '\uFFFD.srt': 'not covered', '\uFFFD.txt': 'new' })
})

test('what was touched where there is too much to compare is told by its time', async () => {
  const { folder, git, write } = await project()
  const at = (name: string) => path.join(folder, name)
  await write({ 'a.txt': '1', 'old/b.txt': '1', 'lib/c.txt': '1', 'still/d.txt': '1', 'tmp/e.txt': '1' })
  for (const name of ['lib', 'still']) git('init', '-q', at(name))
  const { ctimeMs } = await lstat(at('still/.git'))
  let moment = ctimeMs
  // Writes until the file system's clock has passed the setup. Otherwise `still` could bear the
  // same time as `moment` and seem touched, as an equal time counts.
  while (moment <= ctimeMs) {
    await write({ 'new.txt': '' })
    moment = (await lstat(at('new.txt'))).ctimeMs
  }
  await rename(at('old/b.txt'), at('old/c.txt'))
  // Leaves no file to look at; only the new time of the folder `lib` shows the loss.
  await rm(at('lib/c.txt'))
  await write({ 'tmp/e.txt': '2' })
  const touched = async (before: Partial<UnsavedFiles>) => {
    const look = {
      folder,
      files: new Map(),
      heads: new Map(),
      isWhole: false,
      joined: new Map(),
      joinedCommits: new Map(),
      leftOut: [],
      ...before,
    }
    return (await touchedSince(look, moment)).map((file) => [path.relative(folder, file.path), file.before])
  }
  const all = [
    ['new.txt', 'not covered'],
    [path.join('old', 'c.txt'), 'not covered'],
  ]
  // Without git just files are told, so the loss in `lib` doesn't appear, and neither does the
  // rewritten `tmp/e.txt`.
  expect((await touched({})).toSorted()).toEqual(all)
  const heads = new Map([[folder, { branch: 'main', commit: '', stashes: 0 }]])
  // With a repository known, only left-out folders with a `.git` are looked at: `old` has none,
  // and `still` wasn't touched.
  expect(await touched({ heads, leftOut: ['lib', 'still', 'old'].map(at) })).toEqual([['lib', 'not covered']])
  expect(await touched({ isWhole: true })).toEqual([])
})

test('to look at what a commit held starts nothing that the project names', async () => {
  const { findAfter, folder, git, write } = await project()
  // For git it's a name. Its answer is the same where there is no filter.
  await write({ '.gitattributes': '*.txt filter=unset', 'a.txt': '1' })
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'first')
  // Set after the commit, so only the look itself could run it. `cat` passes the content on
  // unchanged, which leaves the file `ran` as the one sign of it.
  git('config', 'filter.unset.smudge', `touch ${path.join(folder, 'ran')}; cat`)
  expect(await findAfter(() => write({ 'a.txt': '2' }))).toEqual({ 'a.txt': '1' })
  expect(await readdir(folder)).not.toContain('ran')
})
