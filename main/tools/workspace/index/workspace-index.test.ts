/*
 * Tests the workspace index from outside, on real folders and git repositories in a temporary
 * directory. Each case builds an index, changes something on disk and builds again; the mode and
 * the counts of recomputed folders then tell how much work was saved. Builds of one project share
 * an index directory, which is what lets a copy or a worktree start from an index made elsewhere.
 */
import { execFileSync } from 'node:child_process'
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { buildWorkspaceIndex, captureLandmarkSection } from './workspace-index.ts'

/**
 * The real path, because a temporary directory may be reached through a link, and one test
 * compares the repository's path with what the index reports.
 */
const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'vantrel-index-')))
afterAll(() => rmSync(folder, { recursive: true }))

function project(name: string, files: readonly string[]) {
  const root = path.join(folder, name)
  const write = (file: string, text = file) => {
    mkdirSync(path.dirname(path.join(root, file)), { recursive: true })
    writeFileSync(path.join(root, file), text)
  }
  // Name and address are given with each call, so that commits work on a computer without git
  // settings. A git command that fails throws and ends the test.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b.c', ...args], { cwd: root, stdio: 'pipe' })
  for (const file of files) write(file)
  const options = { indexRootDir: path.join(folder, `${name}-index`), timeoutMs: 60_000 }
  // Another folder can be given, but the index directory stays that of the project.
  return { root, write, git, options, build: (at = root) => buildWorkspaceIndex(at, options) }
}

/**
 * Spreads the files over at most 50 folders: 7 and 57 both lie in pages/7.
 */
const pages = (count: number) => Array.from({ length: count }, (_, index) => `pages/${index % 50}/${index}.md`)

test('only what has changed is hashed anew, wherever the folder lies', async () => {
  const { build, root, write } = project('plain', ['README.md', 'src/main.ts', 'src/deep/a.ts', ...pages(12)])
  const first = await build()
  // 3 files and 12 pages make 15. The folders are the root, src, src/deep, pages and the 12 below
  // it: 16.
  expect(first).toMatchObject({ mode: 'cold', fileCount: 15, dirCount: 16, gitCommonDir: null })
  expect(first.landmarkSection.split('\n').slice(1)).toEqual(['Key landmarks:', '- README.md', '- src/main.ts'])
  expect(await build()).toMatchObject({ mode: 'warm_noop', merkleRoot: first.merkleRoot, recomputedSubtrees: 0 })
  write('src/deep/a.ts', 'other')
  const edited = await build()
  // The edit touches src/deep, and with it src and the root, whose hashes rest on it. The other 13
  // of the 16 folders are reused.
  expect(edited).toMatchObject({ mode: 'warm_incremental', recomputedSubtrees: 3, reusedSubtrees: 13 })
  expect(edited.merkleRoot).not.toBe(first.merkleRoot)

  const copy = `${root}-copy`
  cpSync(root, copy, { recursive: true })
  const { indexDir, merkleRoot, simhash256, ...seeded } = await build(copy)
  expect([merkleRoot, simhash256]).toEqual([edited.merkleRoot, edited.simhash256])
  expect(seeded).toMatchObject({ mode: 'seeded_worktree', seedMatchKind: 'simhash256', recomputedSubtrees: 0 })
  const bin = path.join(indexDir, 'merkle.bin')
  // One byte less makes the stored index unusable. The copy is then seeded again from the other
  // index instead of starting warm.
  truncateSync(bin, statSync(bin).size - 1)
  expect(await build(copy)).toMatchObject({ mode: 'seeded_worktree', merkleRoot })
})

test('films are not read', async () => {
  const { build, root, write } = project('films', ['README.md'])
  write('film.mp4')
  const film = path.join(root, 'film.mp4')
  truncateSync(film, 2 ** 42) // takes no room, but an hour to read
  const { merkleRoot } = await build()
  truncateSync(film, 2 ** 41)
  // The content isn't read, so the root hash has to change by what the file system tells of the
  // file.
  expect((await build()).merkleRoot).not.toBe(merkleRoot)
})

test('a repository has what git tracks and nothing that it ignores', async () => {
  const kept = ['.gitignore', 'forced.log', 'new.ts', 'src/a.ts']
  const { build, git, root, write } = project('repo', [...kept, 'b.log', 'dist/a.js', 'gen/a.ts'])
  write('.gitignore', '*.log\ngen/\n')
  git('init', '-q')
  // Forced, since forced.log and gen match the ignore rules. Being tracked keeps forced.log in the
  // index, but not what lies in gen or dist.
  git('add', '-f', '.gitignore', 'forced.log', 'src', 'dist', 'gen')
  git('commit', '-qm', 'a')
  // A link back to the root: following it would never end, and it isn't counted as a file either.
  symlinkSync(root, path.join(root, 'self'))
  const first = await build()
  expect(first).toMatchObject({ fileCount: kept.length, gitCommonDir: `${root}/.git` })
  git('add', 'new.ts')
  // Whether git tracks the file has no part in the hash: the content is the same, so nothing is to
  // be done.
  expect(await build()).toMatchObject({ mode: 'warm_noop', merkleRoot: first.merkleRoot })
  git('commit', '-qm', 'b')
  git('worktree', 'add', '-q', `${root}-b`)
  // Only the file that leads to the repository is another one.
  expect(await build(`${root}-b`)).toMatchObject({ seedMatchKind: 'git_common_dir', recomputedSubtrees: 1 })
})

test('of a large repository git tells what has changed', async () => {
  const { build, git, write } = project('large', [...pages(4100), 'dist/a.js'])
  git('init', '-q')
  git('add', '.')
  write('new.ts')
  expect(await build()).toMatchObject({ mode: 'cold', fileCount: 4101 })
  write('dist/a.js', 'built') // tracked, but in a folder that doesn't count
  expect(await build()).toMatchObject({ mode: 'warm_noop' })
  write('pages/7/7.md', 'edited')
  write('new.ts', 'edited')
  const edited = await build()
  // Two edits, three folders: pages/7, pages and the root, which also holds new.ts.
  expect(edited).toMatchObject({ mode: 'warm_incremental', fileCount: 4101, recomputedSubtrees: 3 })
  write('pages/7/8.md') // a new file: the folders are read again
  expect(await build()).toMatchObject({ mode: 'warm_incremental', fileCount: 4102, recomputedSubtrees: 3 })
})

test('who asks waits only so long, and the next one finds the map', async () => {
  const { options, root } = project('slow', ['README.md', ...pages(1000)])
  for (const page of pages(1000)) truncateSync(path.join(root, page), 1024 ** 2)
  const impatient = { ...options, timeoutMs: 1 }
  // The wait of 1 ms is raised to the shortest one, 250 ms, which is still too little for 1000
  // files of 1 MiB.
  await expect(buildWorkspaceIndex(root, impatient)).rejects.toThrow('Workspace index scan exceeded 250ms deadline.')
  // The given-up build goes on in its thread. Until it has made the directory, reading it throws,
  // and waitFor tries again.
  await vi.waitFor(() => expect(readdirSync(options.indexRootDir)).toHaveLength(1), 30_000)
  expect(await captureLandmarkSection(root, options)).toContain('- README.md')
})

test.each([
  [path.join(folder, 'none'), 'Workspace directory does not exist'],
  ['/', 'Refusing broad filesystem scan'],
  [homedir(), 'Refusing to index bare home directory'],
])('%s is refused', async (root, reason) => {
  await expect(buildWorkspaceIndex(root, { timeoutMs: 60_000 })).rejects.toThrow(reason)
  expect(await captureLandmarkSection(root)).toBe('')
})
