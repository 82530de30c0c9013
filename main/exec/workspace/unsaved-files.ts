import { randomUUID } from 'node:crypto'
import { lstat, opendir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { type FormerFile, slashed } from '#platform/engine/index.ts'
import { runGit } from '../../base/git/git.ts'
import { detectGitLayout } from '../sandbox/git-layout.ts'
import { indexToWrite } from './index-copy.ts'
import { isInside, realPathOf } from './paths.ts'

/**
 * What git couldn't give back of a folder: changed, new and ignored files, and without git all. Paths are absolute, with `/`
 * between their names.
 */
export interface UnsavedFiles {
  readonly folder: string
  /** `?` new, `!` ignored, else the mode in the commit. Changed ones come first. `` for a name without a file. */
  readonly files: ReadonlyMap<string, string>
  /** Folders with too many files, and repositories within repositories. */
  readonly leftOut: readonly string[]
  /** There are no others, but for what programs make anew. */
  readonly isWhole: boolean
  /** Of the repositories in which the files lie, by their folders. */
  readonly heads: ReadonlyMap<string, Head>
}

interface Head {
  /** Empty before the first one. */
  readonly commit: string
  readonly branch: string
}

/** Programs make them anew. */
export const madeAnew =
  /(?:^|\/)(?:node_modules|dist|build|out|target|coverage|te?mp|logs?|venv|__pycache__|\.(?!env)[^/]+)(?:\/|$)|\.(?:log|tmp|pyc|o|map)$/

/** Of a command. */
export const mostKept = 2000
/** In bytes. Larger files aren't kept. */
export const largestKept = 10 * 1024 ** 2
/** Files in a folder of which half would be worse than none: one that is made anew, and one that git ignores as a whole. */
const [mostMadeAnew, mostIgnored] = [50, 1000]
const mostRepositories = 20
/** How long a drive or a large project may hold a command up. */
const patienceMs = 3000
/** In bytes, of what has to be read from commits. */
const mostRead = 3 * largestKept

export const unsavedFiles = (folder: string, patience = patienceMs): Promise<UnsavedFiles> =>
  lookAt(folder, (look) => look.begin(), patience)

/** These files, and all in these folders, as if there were no git. */
export const filesAt = (folder: string, places: readonly string[]): Promise<UnsavedFiles> =>
  lookAt(folder, (look) => look.list(places), patienceMs)

async function lookAt(folder: string, work: (look: Look) => Promise<void>, patience: number): Promise<UnsavedFiles> {
  const look = new Look(slashed(await realPathOf(folder)), patience)
  await Promise.race([work(look), new Promise((resolve) => setTimeout(resolve, patience).unref())])
  return look.end()
}

class Look {
  readonly #folder: string
  readonly #patience: number
  readonly #files = new Map<string, string>()
  readonly #leftOut = new Set<string>()
  readonly #heads = new Map<string, Head>()
  readonly #repositories = new Set<string>()
  #isWhole = true
  #isRunning = true

  constructor(folder: string, patience: number) {
    this.#folder = folder
    this.#patience = patience
  }

  async begin(): Promise<void> {
    await this.#lookInto(this.#folder)
    // One level deep: `.gitmodules` may lead in circles.
    const inner = [...this.#repositories].slice(0, mostRepositories)
    await Promise.all(inner.map((each) => this.#lookInto(each)))
    for (const each of this.#repositories) if (!inner.includes(each)) this.#leaveOut(each)
    this.#isRunning = false
  }

  async list(places: readonly string[]): Promise<void> {
    for (const place of places) {
      const entry = await lstat(place).catch(() => undefined)
      if (!entry?.isDirectory()) this.#add(place, entry ? '?' : '')
      else if (!(await this.#addBelow(place, '?'))) this.#leaveOut(place)
    }
    for (const each of this.#repositories) this.#leaveOut(each)
    this.#isRunning = false
  }

  end(): UnsavedFiles {
    const isWhole = this.#isWhole && !this.#isRunning
    this.#isRunning = false
    return { folder: this.#folder, files: this.#files, leftOut: [...this.#leftOut], isWhole, heads: this.#heads }
  }

  async #lookInto(folder: string): Promise<void> {
    const status = await statusOf(folder, ['.'], this.#patience)
    if (!this.#isRunning) return
    if (!status && folder !== this.#folder) return this.#leaveOut(folder)
    // A submodule that nobody has fetched, or a link in its place.
    if (status && folder !== this.#folder && status.root !== folder) return
    if (!status) {
      await this.#addBelow(folder, '?')
      return
    }
    for (const each of await submodulesIn(status.root)) if (isInside(folder, each)) this.#repositories.add(each)
    this.#heads.set(status.root, status.head)
    const ignored = new Set(status.entries.flatMap(([entry, kind]) => (kind === '!' ? entry : [])))
    for (const [entry, kind] of status.entries) {
      if (entry.endsWith('/')) await this.#addBelow(entry.slice(0, -1), kind, ignored)
      else this.#add(entry, kind)
    }
  }

  #add(file: string, kind: string): void {
    // One that git no longer knows is there twice: deleted, and new.
    if (!this.#isRunning || this.#files.has(file)) return
    if (this.#files.size < mostKept) this.#files.set(file, kind)
    else this.#isWhole = false
  }

  #leaveOut(folder: string): void {
    this.#leftOut.add(folder)
    if (!isMadeAnew(folder, this.#folder)) this.#isWhole = false
  }

  /** Tells whether there was room for all of them. */
  async #addBelow(folder: string, kind: string, ignored: ReadonlySet<string> = new Set()): Promise<boolean> {
    const most = isMadeAnew(folder, this.#folder) ? mostMadeAnew : kind === '!' ? mostIgnored : undefined
    const files = await this.#filesBelow(folder, most ?? mostKept, ignored)
    if (most !== undefined && files.length > most) this.#leaveOut(folder)
    else for (const file of files) this.#add(file, kind)
    return files.length <= (most ?? mostKept)
  }

  /** Up to one more than are wanted. Those right in the folder come first. */
  async #filesBelow(start: string, most: number, ignored: ReadonlySet<string>): Promise<readonly string[]> {
    const files: string[] = []
    const folders = [start]
    for (const folder of folders) {
      const { inner, isRepository, own } = await entriesIn(folder, most)
      if (isRepository && folder !== this.#folder) {
        this.#repositories.add(folder)
        continue
      }
      files.push(...own.filter((file) => !ignored.has(file)))
      for (const each of inner.filter((one) => !ignored.has(`${one}/`))) {
        if (most === mostMadeAnew || !isMadeAnew(each, folder)) folders.push(each)
        else {
          const below = await this.#filesBelow(each, mostMadeAnew, ignored)
          if (below.length > mostMadeAnew) this.#leaveOut(each)
          else files.push(...below)
        }
      }
      if (files.length > most || !this.#isRunning) break
    }
    return files.slice(0, most + 1)
  }
}

/** The project itself may lie in a folder of any name. */
export const isMadeAnew = (file: string, project: string): boolean =>
  file !== project &&
  madeAnew.test(isInside(project, file) ? slashed(path.relative(project, file)) : path.basename(file))

async function entriesIn(folder: string, most: number) {
  const [inner, own]: [string[], string[]] = [[], []]
  let isRepository = false
  // What nobody may look into, no command empties.
  const entries = await opendir(folder, { bufferSize: 500 }).catch(() => [])
  for await (const entry of entries) {
    if (entry.name === '.git') isRepository = true
    else (entry.isDirectory() ? inner : own).push(`${folder}/${entry.name}`)
    if (own.length > most) break
  }
  return { inner, isRepository, own }
}

/** What git says of files and of folders, which end in `/`. */
type Entry = readonly [file: string, kind: string]

/** Where in an entry its kind and its file stand, by its first letter; of a conflict, the own side counts. */
const entryFields: Readonly<Record<string, readonly [kind: number, file: number]>> = {
  '?': [0, 1],
  '!': [0, 1],
  1: [3, 8],
  u: [4, 10],
}
/** By which git tells a commit of another repository from a file. */
const submoduleMode = '160000'

/** Nothing where git doesn't answer. */
async function statusOf(folder: string, names: readonly string[], timeoutMs = patienceMs) {
  const layout = await detectGitLayout(folder)
  if (layout.kind === 'non_git') return
  const root = slashed(layout.repoRoot)
  const index = await indexToWrite(layout.gitDir)
  const question = ['--porcelain=v2', '--branch', '-z', '--no-renames', '--ignored', '--untracked-files=normal', '--']
  const { ok, stdout } = await runGit(folder, ['status', ...question, ...names], {
    timeoutMs,
    ...(index && { env: { GIT_INDEX_FILE: index, GIT_OPTIONAL_LOCKS: '1' } }),
  })
  if (!ok) return
  const lines = stdout.split('\0')
  const headerOf = (pattern: RegExp) => lines.flatMap((line) => pattern.exec(line)?.[1] ?? [])[0] ?? ''
  const head: Head = { commit: headerOf(/^# branch\.oid (\w+)$/), branch: headerOf(/^# branch\.head (.*)$/) }
  const entries = lines.flatMap((line): Entry[] => {
    const fields = line.split(' ')
    const [kind, file] = entryFields[fields[0]!] ?? []
    if (kind === undefined || fields[kind] === submoduleMode) return []
    return [[`${root}/${fields.slice(file).join(' ')}`, fields[kind]!]]
  })
  return { root, head, entries }
}

async function submodulesIn(root: string): Promise<readonly string[]> {
  const settings = await readFile(`${root}/.gitmodules`, 'utf8').catch(() => '')
  return [...settings.matchAll(/^\s*path\s*=\s*(.+?)\s*$/gm)].map(([, name]) => `${root}/${name}`)
}

/**
 * Whether git couldn't give back some of these files. It gets names for them, which may have stars. Without an answer, all
 * may be lost.
 */
export async function areUnsaved(folder: string, names: readonly string[], files: readonly string[]): Promise<boolean> {
  // As a shell reads a star: it stays in its folder.
  const status = await statusOf(
    folder,
    names.flatMap((name) => [`:(glob)${name}`, `:(glob)${name}/**`]),
  )
  if (!status) return true
  const isIn = (one: string, other: string) => isInside(one.replace(/\/$/, ''), other)
  const unsaved = status.entries.filter(([entry]) => !isMadeAnew(entry, status.root))
  return unsaved.some(([entry]) => files.some((file) => isIn(entry, file) || isIn(file, entry)))
}

/** What has changed besides the files that weren't saved before: new ones, and what others held, from the commit. */
export async function changedSince(before: UnsavedFiles, now: UnsavedFiles): Promise<readonly FormerFile[]> {
  const dropped = [...before.heads].map(([root, head]) => droppedFiles(root, head, now.heads.get(root)))
  const all = new Map([...(await Promise.all(dropped)).flat(), ...now.files])
  const others = [...all].filter(
    ([file]) => !before.files.has(file) && !before.leftOut.some((folder) => isInside(folder, file)),
  )
  const repositories = [...before.heads.keys(), ...now.heads.keys()].toSorted((a, b) => b.length - a.length)
  const inRepositories = Map.groupBy(others, ([file]) => repositories.find((root) => isInside(root, file)) ?? '')
  const found = [...inRepositories].map(async ([root, files]): Promise<readonly FormerFile[]> => {
    const commit = before.heads.get(root)?.commit
    const isNewClone = commit === undefined && root !== now.folder && isInside(now.folder, root)
    // Where git no longer answers, nobody can tell what is new.
    if (root && (isNewClone || !now.heads.has(root))) return []
    const held = commit ? await contentsIn(root, commit, files) : undefined
    return files.map(([file]) => ({ path: file, before: held?.get(file) }))
  })
  const unseen = [...before.leftOut, ...before.heads.keys()]
  const areThere = await Promise.all(unseen.map((folder) => lstat(folder).catch(() => undefined)))
  const gone = unseen.filter((folder, index) => !areThere[index] && !isMadeAnew(folder, before.folder))
  return [...(await Promise.all(found)).flat(), ...gone.map((file) => ({ path: file, before: 'not covered' }) as const)]
}

/** After `git reset HEAD~1`, no branch leads to the former commit any more: files that differ from it. */
async function droppedFiles(root: string, { branch, commit }: Head, now: Head | undefined): Promise<readonly Entry[]> {
  if (!commit || !now?.commit || now.commit === commit || now.branch !== branch) return []
  if (!(await runGit(root, ['merge-base', '--is-ancestor', now.commit, commit])).ok) return []
  const { stdout } = await runGit(root, ['diff', '--raw', '--no-renames', '-z', commit])
  // `:100644 000000 1f2e3d4 0000000 D`, then the name.
  return [...stdout.matchAll(/:(\d+) [^\0]*\0([^\0]+)\0/g)].map(([, mode = '', file]) => [`${root}/${file}`, mode])
}

/** What files held in a commit, as git would write them. Those that it doesn't have are missing. */
async function contentsIn(root: string, commit: string, files: readonly Entry[]) {
  const nameOf = (file: string) => file.slice(root.length + 1)
  const asked = files.filter(([file]) => !file.includes('\n'))
  const ask = (args: readonly string[], lines: readonly string[], end: string) =>
    runGit(root, args, { input: lines.map((line) => line + end).join(''), maxOutputBytes: 2 * mostRead })
  const names = asked.map(([file]) => nameOf(file))
  const [sizes, filters] = await Promise.all([
    ask(
      ['cat-file', '--batch-check=%(objectname) %(objectsize)'],
      names.map((name) => `${commit}:${name}`),
      '\n',
    ),
    ask(['check-attr', '-z', '--stdin', 'filter'], names, '\0'),
  ])
  const answers = sizes.stdout.split('\n')
  const filterOf = filters.stdout.split('\0').filter((_, index) => index % 3 === 2)
  const held = new Map<string, FormerFile['before']>()
  for (const [file] of files) if (file.includes('\n')) held.set(file, 'not covered')
  const wanted: { readonly file: string; readonly mode: string; readonly id: string }[] = []
  let bytes = 0
  for (const [index, [file, mode]] of asked.entries()) {
    const answer = answers[index] ?? ''
    if (answer.endsWith(' missing')) continue
    held.set(file, 'not covered')
    const [, id, size] = /^([0-9a-f]{40,64}) (\d+)$/.exec(answer) ?? []
    if (!id) continue
    bytes += Number(size)
    // With a filter, git holds something else than the file.
    const isPlain = /^un(?:specified|set)$/.test(filterOf[index] ?? '') && !mode.startsWith('12')
    if (isPlain && Number(size) <= largestKept && bytes <= mostRead) wanted.push({ file, mode, id })
  }
  if (wanted.length === 0) return held
  // With the line ends of the folder. Their number isn't told, so each file begins with a line that no other has.
  const mark = randomUUID()
  const lines = wanted.map(({ file, id }) => `${id} ${nameOf(file)}`)
  const { ok, stdoutBytes } = await ask(['cat-file', '--filters', `--batch=${mark}`], lines, '\n')
  if (!ok) return held
  const output = Buffer.from(stdoutBytes.buffer, stdoutBytes.byteOffset, stdoutBytes.length)
  let start = mark.length + 1
  for (const { file, mode } of wanted) {
    const next = output.indexOf(`\n${mark}\n`, start)
    const data = output.subarray(start, next < 0 ? output.length - 1 : next)
    held.set(file, { data, mode: mode.startsWith('10') ? Number.parseInt(mode, 8) & 0o777 : 0o644 })
    start = next + mark.length + 2
  }
  return held
}
