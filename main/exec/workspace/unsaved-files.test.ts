import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, realpath, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { slashed } from '#platform/engine/index.ts'
import { changedSince, unsavedFiles } from './unsaved-files.ts'

// On a busy machine a look may take longer than a command waits for it.
beforeAll(() => void vi.useFakeTimers({ toFake: ['setTimeout'] }))
afterAll(() => void vi.useRealTimers())

async function project() {
  const folder = await realpath(await mkdtemp(path.join(tmpdir(), 'vantrel-unsaved-')))
  onTestFinished(() => rm(folder, { recursive: true }))
  const write = async (files: Record<string, string>) => {
    for (const [name, text] of Object.entries(files)) {
      await mkdir(path.dirname(path.join(folder, name)), { recursive: true })
      await writeFile(path.join(folder, name), text)
    }
  }
  const git = (...args: string[]) => {
    const settings = ['-c', 'user.name=A', '-c', 'user.email=a@b.example', '-c', 'protocol.file.allow=always']
    execFileSync('git', [...settings, ...args], { cwd: folder, stdio: 'pipe' })
  }
  const look = async () => {
    const { files, isWhole, leftOut } = await unsavedFiles(folder)
    const seen = (file: string) => slashed(path.relative(folder, file))
    return { isWhole, leftOut: leftOut.map(seen), files: [...files].map(([file, kind]) => `${kind} ${seen(file)}`) }
  }
  /** What has changed since, with what it held before. */
  const findAfter = async (change: () => unknown) => {
    const before = await unsavedFiles(folder)
    await change()
    const found = await changedSince(before, await unsavedFiles(folder))
    return Object.fromEntries(
      found.map((file) => [
        slashed(path.relative(folder, file.path)),
        typeof file.before === 'object' ? Buffer.from(file.before.data).toString() : (file.before ?? 'new'),
      ]),
    )
  }
  return { findAfter, folder, git, look, write }
}

const many = (folder: string, count: number) =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`${folder}/${index}`, '']))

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

test('what a command has changed is compared with the commit from before it', async () => {
  const { findAfter, folder, git, write } = await project()
  await write({ 'a b.txt': 'one\n', 'gone.txt': '', 'crlf.txt': 'a\r\nb\r\n', 'big.psd': 'v', 'open.md': '1' })
  await write({ '.gitattributes': 'crlf.txt text eol=crlf\n*.psd filter=lfs' })
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'first')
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
  expect(await findAfter(commit)).toEqual({})
  const reset = async () => {
    git('reset', '-q', 'HEAD~1')
    await rm(path.join(folder, 'b.txt'))
  }
  expect(await findAfter(reset)).toEqual({ 'a.txt': '2', 'b.txt': '2' })
  await commit()
  expect(await findAfter(() => git('reset', '-q', '--hard', 'HEAD~1'))).toEqual({ 'a.txt': '2', 'b.txt': '2' })
  expect(await findAfter(() => git('checkout', '-q', '--detach', 'HEAD@{1}'))).toEqual({})
})

test('where git no longer answers, nothing counts as new', async () => {
  const { findAfter, folder, git, write } = await project()
  await write({ 'a.txt': '1' })
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'first')
  expect(await findAfter(() => writeFile(path.join(folder, '.git/index'), 'broken'))).toEqual({})
  git('read-tree', 'HEAD')
  expect(await findAfter(() => rename(path.join(folder, '.git'), path.join(folder, 'old')))).toEqual({})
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
