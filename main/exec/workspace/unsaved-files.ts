import { lstat, opendir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { slashed } from '#platform/engine/index.ts'
import { runGit } from '../../base/git/git.ts'
import { detectGitLayout } from '../sandbox/git-layout.ts'
import { indexToWrite } from './index-copy.ts'
import { isInside, realPathOf } from './paths.ts'
import { distinctNames, hasUnreadableName } from './unreadable-names.ts'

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

export interface Head {
  /** Empty before the first one. */
  readonly commit: string
  readonly branch: string
}

/** Programs make them anew. */
export const madeAnew =
  /(?:^|\/)(?:node_modules|dist|build|out|target|coverage|te?mp|logs?|venv|__pycache__|\.(?!env)[^/]+)(?:\/|$)|\.(?:log|tmp|pyc|o|map|tsbuildinfo)$/
/** Only programs write there, with git and without. */
const caches = /(?:^|\/)(?:node_modules|__pycache__|\.\w*cache)\//

/** Of a command. */
export const mostKept = 2000
/** Of which it is at least known that they are there, and when they were changed. More would take too long. */
export const mostListed = 20_000
/** Files in a folder of which half would be worse than none: one that is made anew, and one that git ignores as a whole. */
const [mostMadeAnew, mostIgnored] = [50, 1000]
const mostRepositories = 60
/** How long a drive or a large project may hold a command up. */
export const patienceMs = 3000

export const unsavedFiles = (folder: string, patience = patienceMs): Promise<UnsavedFiles> =>
  lookAt(folder, mostListed, (look) => look.begin(), patience)

/** These files, and all in these folders, as if there were no git: as many as can be kept. */
export const filesAt = (folder: string, places: readonly string[], patience: number): Promise<UnsavedFiles> =>
  lookAt(folder, mostKept, (look) => look.list(places), patience)

async function lookAt(
  folder: string,
  most: number,
  work: (look: Look) => Promise<void>,
  patience: number,
): Promise<UnsavedFiles> {
  const look = new Look(slashed(await realPathOf(folder)), most, patience)
  await Promise.race([work(look), new Promise((resolve) => setTimeout(resolve, patience).unref())])
  return look.end()
}

class Look {
  readonly #folder: string
  readonly #most: number
  readonly #patience: number
  readonly #files = new Map<string, string>()
  readonly #nameOf = distinctNames()
  readonly #leftOut = new Set<string>()
  readonly #heads = new Map<string, Head>()
  readonly #repositories = new Set<string>()
  #isWhole = true
  #isRunning = true

  constructor(folder: string, most: number, patience: number) {
    this.#folder = folder
    this.#most = most
    this.#patience = patience
  }

  async begin(): Promise<void> {
    await this.#lookInto(this.#folder)
    // One level deep: `.gitmodules` may lead in circles.
    await Promise.all([...this.#repositories].slice(0, mostRepositories).map((each) => this.#lookInto(each)))
    this.#isRunning = false
  }

  async list(places: readonly string[]): Promise<void> {
    for (const place of places) {
      const entry = await lstat(place).catch(() => undefined)
      const isFolder = entry?.isDirectory() === true
      const hasRoom = isFolder
        ? await this.#addBelow(place, '?')
        : this.#add(place, entry || hasUnreadableName(place) ? '?' : '')
      if (!hasRoom) this.#leaveOut(isFolder ? place : path.posix.dirname(place))
    }
    this.#isRunning = false
  }

  end(): UnsavedFiles {
    for (const each of this.#repositories) if (!this.#heads.has(each)) this.#leaveOut(each)
    const isWhole = this.#isWhole && !this.#isRunning
    this.#isRunning = false
    return { folder: this.#folder, files: this.#files, leftOut: [...this.#leftOut], isWhole, heads: this.#heads }
  }

  async #lookInto(folder: string): Promise<void> {
    const status = await statusOf(folder, ['.'], this.#patience)
    if (!this.#isRunning) return
    if (!status) {
      if (folder === this.#folder) await this.#addBelow(folder, '?')
      return
    }
    if (folder !== this.#folder && status.root !== folder) {
      // A submodule that nobody has fetched, or a link in its place.
      this.#repositories.delete(folder)
      return
    }
    for (const each of await submodulesIn(status.root)) if (isInside(folder, each)) this.#repositories.add(each)
    this.#heads.set(status.root, status.head)
    const ignored = new Set(status.entries.flatMap(([entry, kind]) => (kind === '!' ? entry : [])))
    for (const [entry, kind] of status.entries) {
      const place = entry.replace(/\/$/, '')
      if (place !== entry && !hasUnreadableName(entry)) await this.#addBelow(place, kind, ignored)
      else this.#add(place, kind)
    }
  }

  /** Tells whether there was room for it. */
  #add(file: string, kind: string): boolean {
    const name = this.#nameOf(file)
    // One that git no longer knows is there twice: deleted, and new.
    if (!this.#isRunning || this.#files.has(name)) return true
    if (this.#files.size < this.#most) this.#files.set(name, kind)
    else this.#isWhole = false
    return this.#files.has(name)
  }

  #leaveOut(folder: string): void {
    this.#leftOut.add(folder)
    if (!isMadeAnew(folder, this.#folder)) this.#isWhole = false
  }

  /** Tells whether there was room for all of them. */
  async #addBelow(folder: string, kind: string, ignored: ReadonlySet<string> = new Set()): Promise<boolean> {
    const most = isMadeAnew(folder, this.#folder) ? mostMadeAnew : kind === '!' ? mostIgnored : undefined
    const files = await this.#filesBelow(folder, most ?? this.#most, ignored)
    if (most === undefined || files.length <= most) return files.every((file) => this.#add(file, kind))
    this.#leaveOut(folder)
    return false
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

export const isMadeAnew = (file: string, project: string): boolean =>
  file !== project && madeAnew.test(nameIn(project, file))

export const isCached = (file: string, project: string): boolean => caches.test(nameIn(project, file))

/** The project itself may lie in a folder of any name. */
const nameIn = (project: string, file: string) =>
  isInside(project, file) ? slashed(path.relative(project, file)) : path.basename(file)

async function entriesIn(folder: string, most: number) {
  const [inner, own]: [string[], string[]] = [[], []]
  let isRepository = false
  // What nobody may look into, no command empties.
  const entries = await opendir(folder, { bufferSize: 500 }).catch(() => [])
  for await (const entry of entries) {
    if (entry.name === '.git') isRepository = true
    else (entry.isDirectory() && !hasUnreadableName(entry.name) ? inner : own).push(`${folder}/${entry.name}`)
    if (own.length > most) break
  }
  return { inner, isRepository, own }
}

/** What git says of files and of folders, which end in `/`. */
export type Entry = readonly [file: string, kind: string]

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
