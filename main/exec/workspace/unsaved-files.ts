import { lstat, opendir, readdir } from 'node:fs/promises'
import path from 'node:path'
import { hasUnreadableName, slashed } from '#platform/engine/index.ts'
import { runGit } from '../../base/git/git.ts'
import { mostMadeAnew } from './entries-below.ts'
import { type Head, statusOf, submodulesIn } from './git-entries.ts'
import { areJoined } from './joined-files.ts'
import { isMadeAnew, isOfPrograms, isOutput } from './made-anew.ts'
import { isInside, realPathOf } from './paths.ts'
import { distinctNames } from './unreadable-names.ts'

/**
 * What git couldn't give back of a folder: changed, new and ignored files, and without git all. Paths are absolute, with `/`
 * between their names.
 */
export interface UnsavedFiles {
  readonly folder: string
  /** `?` new, `!` ignored, else the mode in the commit. Changed ones come first. `` for a name without a file. */
  readonly files: ReadonlyMap<string, string>
  /** Folders with too many files, repositories within repositories, and `joined`. */
  readonly leftOut: readonly string[]
  /** Histories and databases, unless they lie in what is made anew, with the signs that their files would have. */
  readonly joined: ReadonlyMap<string, ReadonlySet<string>>
  /** The newest commits of `joined`, of which git knows some under a name of their own. */
  readonly joinedCommits: ReadonlyMap<string, string>
  /** There are no others, but for what programs make anew. */
  readonly isWhole: boolean
  /** Of the repositories in which the files lie, by their folders. */
  readonly heads: ReadonlyMap<string, Head>
}

/** Of a command. */
export const mostKept = 2000
/** Of which it is at least known that they are there, and when they were changed. More would take too long. */
export const mostListed = 20_000
/** Files in a folder that git ignores as a whole. Half of them would be worse than none, as in one that is made anew. */
const mostIgnored = 1000
/** Files in a hidden folder that a command names: not only programs have some, `rm -r .notes` may delete a person's own. */
const mostHidden = 500
const mostRepositories = 60
/** Folders. */
const readAtOnce = 8
/** How long a drive or a large project may hold a command up. */
export const patienceMs = 3000

export const unsavedFiles = (folder: string, patience = patienceMs): Promise<UnsavedFiles> =>
  lookAt(folder, mostListed, (look) => look.begin(), patience)

/** These files, and all in these folders, as if there were no git. */
export const filesAt = (
  folder: string,
  places: readonly string[],
  most: number,
  patience: number,
): Promise<UnsavedFiles> => lookAt(folder, most, (look) => look.list(places), patience)

async function lookAt(
  folder: string,
  most: number,
  work: (look: Look) => Promise<void>,
  patience: number,
): Promise<UnsavedFiles> {
  const look = new Look(slashed(await realPathOf(folder)), most, patience)
  const isDone = await Promise.race([
    work(look).then(() => true),
    new Promise<false>((resolve) => setTimeout(() => resolve(false), patience).unref()),
  ])
  return look.end(isDone)
}

class Look {
  readonly #folder: string
  readonly #most: number
  readonly #patience: number
  readonly #files = new Map<string, string>()
  readonly #nameOf = distinctNames()
  readonly #leftOut = new Set<string>()
  readonly #joined = new Map<string, ReadonlySet<string>>()
  readonly #joinedCommits = new Map<string, string>()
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
  }

  async list(places: readonly string[]): Promise<void> {
    for (const place of places) {
      const entry = await lstat(place).catch(() => undefined)
      const isFolder = entry?.isDirectory() === true
      const hasRoom = isFolder
        ? await this.#addBelow(place, '?', new Set(), isOutput(place, this.#folder) ? mostMadeAnew : mostHidden)
        : this.#add(place, entry || hasUnreadableName(place) ? '?' : '')
      if (!hasRoom) this.#leaveOut(isFolder ? place : path.posix.dirname(place))
    }
    if (this.#joined.size > 0) this.#isWhole = false
  }

  end(isDone: boolean): UnsavedFiles {
    this.#isRunning = false
    for (const each of this.#repositories) if (!this.#heads.has(each)) this.#leaveOut(each)
    return {
      folder: this.#folder,
      files: this.#files,
      leftOut: [...this.#leftOut],
      joined: this.#joined,
      joinedCommits: this.#joinedCommits,
      isWhole: this.#isWhole && isDone,
      heads: this.#heads,
    }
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
    const places = status.entries.map(([entry, kind]) => ({ entry, kind, place: entry.replace(/\/$/, '') }))
    const foldersOf = ({ place }: { readonly place: string }) => foldersAround(place, status.root)
    // Of a folder in which it has a file, git lists one by one what is new or changed there.
    const kinds = new Map<string, Set<string>>()
    for (const each of places) {
      for (const around of foldersOf(each)) kinds.set(around, (kinds.get(around) ?? new Set()).add(each.kind))
    }
    const joined = [...kinds].map(async ([around, kinds]) => {
      const names = await readdir(around).catch(() => [])
      const entries = names.map((name) => `${around}/${name}`)
      if (areJoined(around, entries)) await this.#keepTogether(around, kinds)
    })
    await Promise.all(joined)
    for (const each of places) {
      const { entry, kind, place } = each
      if (foldersOf(each).some((around) => this.#leftOut.has(around))) continue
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

  /** Nothing of it is ever brought back or taken away. Files elsewhere are, so the rest counts as whole. */
  async #keepTogether(folder: string, kinds: ReadonlySet<string>): Promise<void> {
    this.#leftOut.add(folder)
    if (isMadeAnew(path.posix.dirname(folder), this.#folder)) return
    this.#joined.set(folder, kinds)
    const { stdout } = await runGit(folder, ['rev-parse', '--verify', '--quiet', 'HEAD'])
    this.#joinedCommits.set(folder, stdout.trim())
  }

  /** Tells whether there was room for all of them. */
  async #addBelow(
    folder: string,
    kind: string,
    ignored: ReadonlySet<string> = new Set(),
    mostOfPrograms = mostMadeAnew,
  ): Promise<boolean> {
    const most = isMadeAnew(folder, this.#folder) ? mostOfPrograms : kind === '!' ? mostIgnored : undefined
    const files = await this.#filesBelow(folder, kind, most ?? this.#most, ignored)
    if (most === undefined || files.length <= most) return files.every((file) => this.#add(file, kind))
    this.#leaveOut(folder)
    return false
  }

  /** Up to one more than are wanted. Those right in the folder come first. */
  async #filesBelow(
    start: string,
    kind: string,
    most: number,
    ignored: ReadonlySet<string>,
  ): Promise<readonly string[]> {
    const files: string[] = []
    const folders = [start]
    /** What lies in the next ones. One after the other, many small ones would take long. */
    let ahead: Awaited<ReturnType<typeof entriesIn>>[] = []
    for (const [place, folder] of folders.entries()) {
      if (ahead.length === 0) {
        ahead = await Promise.all(folders.slice(place, place + readAtOnce).map((each) => entriesIn(each, most)))
      }
      const { inner, isRepository, own } = ahead.shift()!
      if (isRepository && folder !== this.#folder) {
        this.#repositories.add(folder)
        continue
      }
      if (isOfPrograms(folder)) {
        this.#leftOut.add(folder)
        continue
      }
      if (areJoined(folder, [...inner, ...own])) {
        await this.#keepTogether(folder, new Set([kind]))
        continue
      }
      files.push(...own.filter((file) => !ignored.has(file)))
      for (const each of inner.filter((one) => !ignored.has(`${one}/`))) {
        // In a folder that is made anew, all are.
        if (most === mostMadeAnew || !isMadeAnew(each, folder)) folders.push(each)
        else {
          const below = await this.#filesBelow(each, kind, mostMadeAnew, ignored)
          if (below.length > mostMadeAnew) this.#leaveOut(each)
          else files.push(...below)
        }
      }
      if (files.length > most || !this.#isRunning) break
    }
    return files.slice(0, most + 1)
  }
}

/** Up to the root of a repository. That itself counts only for what lies right in it. */
function foldersAround(place: string, root: string): readonly string[] {
  const folder = path.posix.dirname(place)
  return path.posix.dirname(folder).length > root.length ? [folder, ...foldersAround(folder, root)] : [folder]
}

async function entriesIn(folder: string, most: number) {
  const [inner, own]: [string[], string[]] = [[], []]
  let isRepository = false
  try {
    for await (const entry of await opendir(folder, { bufferSize: 500 })) {
      if (entry.name === '.git') isRepository = true
      else (entry.isDirectory() && !hasUnreadableName(entry.name) ? inner : own).push(`${folder}/${entry.name}`)
      if (own.length > most) break
    }
  } catch {
    // What nobody may look into, no command empties. Folders of processes go while they are read.
  }
  return { inner, isRepository, own }
}

/**
 * Whether git couldn't give back some of these files. It gets names for them, which may have stars. Without an answer, all
 * may be lost.
 */
export async function areUnsaved(folder: string, names: readonly string[], files: readonly string[]): Promise<boolean> {
  // As a shell reads a star: it stays in its folder.
  const status = await statusOf(
    folder,
    names.map(withoutBraces).flatMap((name) => [`:(glob)${name}`, `:(glob)${name}/**`]),
    patienceMs,
  )
  if (!status) return true
  const isIn = (one: string, other: string) => isInside(one.replace(/\/$/, ''), other)
  const unsaved = status.entries.filter(([entry]) => !isMadeAnew(entry, status.root))
  return unsaved.some(([entry]) => files.some((file) => isIn(entry, file) || isIn(file, entry)))
}

/** Git takes those of `{a,b}.txt` for letters. With a star it names more than are asked about. */
function withoutBraces(name: string): string {
  const rest = name.replace(/\{[^{}]*\}/g, '*')
  return rest === name ? name : withoutBraces(rest)
}
