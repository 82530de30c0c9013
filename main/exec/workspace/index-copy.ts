import { rmSync } from 'node:fs'
import { copyFile, mkdtemp, readdir, rm, stat, utimes } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { runGit } from '../../base/git/git.ts'

interface Repository {
  readonly repoRoot: string
  /** Holds the index. */
  readonly gitDir: string
}

let folder: string | undefined
let count = 0

interface IndexCopy {
  /** Of the index from which it was made. */
  readonly mark: string
  readonly file: Promise<string>
  /** Looks that go on. */
  readers: number
}

/** The newest ones, by their repositories' own folders. */
const copies = new Map<string, IndexCopy>()

/**
 * Lets git look by a copy of a repository's index, to which it may write: after a clone it has read no file yet, and would
 * read all of them at each look. The copy also shows the files that somebody has hidden from git. There is none without an
 * index, or without room for it.
 */
export async function lookByCopy<Seen>(
  repository: Repository,
  look: (index: string | undefined) => Promise<Seen>,
): Promise<Seen> {
  const copy = await takeCopy(repository)
  try {
    return await look(await copy?.file.catch(() => undefined))
  } finally {
    if (copy) copy.readers--
    if (copy !== copies.get(repository.gitDir)) removeUnread(copy)
  }
}

async function takeCopy({ gitDir, repoRoot }: Repository): Promise<IndexCopy | undefined> {
  const original = path.join(gitDir, 'index')
  const stats = await stat(original).catch(() => undefined)
  if (!stats) return
  const mark = `${stats.ino} ${stats.size} ${stats.mtimeMs}`
  const known = copies.get(gitDir)
  // Systems delete temporary files that nobody has used for days.
  const isUsable = known?.mark === mark && (await known.file.then(isThere, () => false))
  // Another look may have made a new one meanwhile.
  if (!isUsable && copies.get(gitDir) === known) {
    copies.set(gitDir, { mark, file: makeCopy(original, repoRoot), readers: 0 })
    removeUnread(known)
  }
  const copy = copies.get(gitDir)!
  copy.readers++
  return copy
}

/** Where git finds no index, all files seem to be new. */
function removeUnread(copy: IndexCopy | undefined): void {
  if (copy?.readers === 0) void copy.file.then((file) => rm(file, { force: true })).catch(() => {})
}

async function makeCopy(original: string, root: string): Promise<string> {
  const file = path.join(await ownFolder(), String(++count))
  await copyIndex(original, file)
  await showHidden(root, file)
  return file
}

/** It goes with the program. */
async function ownFolder(): Promise<string> {
  if (folder && (await isThere(folder))) return folder
  const made = await mkdtemp(path.join(tmpdir(), 'vantrel-index-'))
  process.once('exit', () => rmSync(made, { recursive: true, force: true }))
  folder = made
  return made
}

const isThere = (file: string) =>
  stat(file).then(
    () => true,
    () => false,
  )

/**
 * People keep settings of their own in files that git has, and tell it to overlook them. In this copy of the index it sees
 * them again. Sparse checkouts mark in the same way what isn't there: that stays hidden.
 */
async function showHidden(root: string, index: string): Promise<void> {
  const env = { GIT_INDEX_FILE: index }
  const { stdout } = await runGit(root, ['ls-files', '-v', '-z'], { env })
  // `S` by `--skip-worktree`; by `--assume-unchanged` the letter is a small one.
  const hidden = [...stdout.matchAll(/(?<![^\0])[a-zS] ([^\0]+)/g)].map(([, name = '']) => name)
  const found = [...Map.groupBy(hidden, path.posix.dirname)].map(async ([place, names]) => {
    const entries = new Set(await readdir(path.join(root, place)).catch(() => []))
    return names.filter((name) => entries.has(path.posix.basename(name)))
  })
  const input = (await Promise.all(found)).flat().join('\0')
  if (!input) return
  for (const mark of ['--no-assume-unchanged', '--no-skip-worktree']) {
    await runGit(root, ['update-index', mark, '-z', '--stdin'], { env, input })
  }
}

/**
 * Git doubts its notes about files that changed at the time of the index or later, and reads them. So the copy must not
 * be younger than its original.
 */
export async function copyIndex(from: string, to: string): Promise<void> {
  const stats = await stat(from).catch(() => undefined)
  if (!stats) return // nothing was ever staged
  await copyFile(from, to)
  const seconds = Math.floor(stats.mtimeMs / 1000)
  await utimes(to, seconds, seconds)
}
