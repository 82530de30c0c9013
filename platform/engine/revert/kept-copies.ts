import { randomUUID } from 'node:crypto'
import { rmSync, type Stats } from 'node:fs'
import { chmod, mkdir, readdir, readFile, readlink, rm, statfs } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises'
import { engineDataFolder } from '../contract/common.ts'
import type { FileContent } from '../contract/plugin.ts'
import { copyFileInUse } from '../tools/copy-file-in-use.ts'
import { lookAtFiles } from '../tools/look-at-files.ts'
import { canBeKept, clockStepMs, identityOf, isDatabaseAtWork, linkTo, markAt, markOf } from './found-file.ts'

/** For one command. Of other files it's only known whether they have changed. */
const mostCopies = 2000
/** In bytes, of one command. */
const mostBytes = 100 * 1024 ** 2
/** Of the room that the disk still has. */
const mostOfRoom = 0.1
/** On a slow drive, a command isn't held up any longer. */
const patienceMs = 3000
/** The rest is for a look at those that there was no time to copy: they may only be moved. */
const copyingMs = 2000
/** Files at once. Node has but a few threads for them, and others need these, too. */
const [fewest, most] = [8, 128]
const quickMs = 10
/** How long a copy that no command needs is kept for the next one. */
const keptMs = 30 * 60 * 1000
const ownerOnly = 0o700
/** All databases of SQLite have a size that can be divided by it. */
const databaseStep = 512

/** A file as it was before a command. */
export interface KeptFile {
  readonly path: string
  readonly size: number
  /** Undefined when it was only a name, as of a file that git misses. */
  readonly mark: string | undefined
  readonly copy?: Copy
  /** In the place of its hash, where there is no copy: of a link, or of what there was no room for. */
  readonly insteadOfHash?: string
}

interface Copy {
  readonly file: string
  readonly path: string
  readonly mark: string
  readonly mode: number
  /** It was written to so shortly before that its mark may not show a change. */
  readonly isUnsure: boolean
  users: number
  usedAt: number
}

export interface ChangedCopy extends KeptFile {
  /** It bears the marks of a change. */
  readonly isSure: boolean
}

export interface KeptCopies {
  /** Copies files as far as there are time and room. `isWhole` tells whether all were at least looked at. */
  readonly take: (paths: readonly string[]) => Promise<{ files: readonly KeptFile[]; isWhole: boolean }>
  /** Those that have changed since, or perhaps have. */
  readonly changed: (files: readonly KeptFile[]) => Promise<readonly ChangedCopy[]>
  /** To be called when the command needs them no longer. */
  readonly release: (files: readonly KeptFile[]) => Promise<void>
}

/** In a folder of this process, since copies hold secrets: the next start removes those of processes that are gone. */
const allFolders = () => join(engineDataFolder(), 'kept')
const ownFolder = () => join(allFolders(), String(process.pid))
let isToBeRemoved = false

/** Copies of files that a command may change without naming them. One that is as it was isn't copied again. */
export function makeKeptCopies(): KeptCopies {
  const copies = new Set<Copy>()
  const newest = new Map<string, Copy>()

  /** To be released by whoever gets it. */
  const copyOf = async (
    path: string,
    stats: Stats,
    hasRoom: (size: number) => boolean,
  ): Promise<Copy | 'gone' | undefined> => {
    const mark = markOf(stats)
    const known = newest.get(path)
    if (known?.mark === mark && !known.isUnsure) {
      known.users++
      return known
    }
    if (stats.size % databaseStep === 0 && stats.size > 0 && (await isDatabaseAtWork(path))) return
    if (!hasRoom(stats.size)) return
    const file = join(ownFolder(), randomUUID())
    try {
      await copyFileInUse(path, file)
    } catch {
      await rm(file, { force: true })
      return (await markAt(path)) ? undefined : 'gone'
    }
    const isUnsure = stats.mtimeMs > Date.now() - clockStepMs
    const copy = { file, path, mark, mode: stats.mode, isUnsure, users: 1, usedAt: 0 }
    copies.add(copy)
    newest.set(path, copy)
    return copy
  }

  return {
    async take(paths) {
      if (paths.length === 0) return { files: [], isWhole: true }
      let room = Math.min(mostBytes, await prepareFolder())
      const files: KeptFile[] = []
      let isLate = false
      const copyingEnds = performance.now() + copyingMs
      const hasRoom = (size: number) => {
        room -= size
        return room >= 0 && performance.now() < copyingEnds
      }
      const add = async (path: string, stats: Stats | undefined, copy?: Copy) => {
        const insteadOfHash = stats && !copy ? await nameOf(path, stats) : undefined
        const mark = stats && markOf(stats)
        files.push({ path, size: stats?.size ?? 0, mark, copy, insteadOfHash })
      }
      const take = async ({ path, stats }: { path: string; stats: Stats }) => {
        if (isLate) return
        const copy = await copyOf(path, stats, hasRoom)
        // Another command has just taken it away.
        if (copy === 'gone') return add(path, undefined)
        if (!isLate) return add(path, stats, copy)
        if (copy) copy.users--
      }
      const takeAll = async () => {
        const small: { path: string; stats: Stats }[] = []
        for await (const [{ path }, stats] of lookAtFiles(paths.map((path) => ({ path })))) {
          if (isLate) return
          if (stats && canBeKept(stats) && small.length < mostCopies) small.push({ path, stats })
          else await add(path, stats)
        }
        await fewAtOnce(small, take)
      }
      await Promise.race([takeAll(), sleep(patienceMs, undefined, { ref: false }).then(() => (isLate = true))])
      return { files, isWhole: !isLate }
    },
    async changed(files) {
      const changed: ChangedCopy[] = []
      for await (const [file, stats] of lookAtFiles(files)) {
        const isSure = (stats && markOf(stats)) !== file.mark
        if (isSure || file.copy?.isUnsure) changed.push({ ...file, isSure })
      }
      return changed
    },
    async release(files) {
      const now = Date.now()
      for (const { copy } of files) {
        if (!copy) continue
        copy.users--
        copy.usedAt = now
      }
      const old = [...copies].filter(
        (copy) => copy.users === 0 && (newest.get(copy.path) !== copy || copy.usedAt < now - keptMs),
      )
      for (const copy of old) {
        copies.delete(copy)
        if (newest.get(copy.path) === copy) newest.delete(copy.path)
      }
      await fewAtOnce(old, ({ file }) => rm(file, { force: true }))
    },
  }
}

const nameOf = async (path: string, stats: Stats) =>
  stats.isSymbolicLink() ? linkTo + (await readlink(path).catch(() => '')) : identityOf(stats)

export const contentOfCopy = async ({ file, mode }: Copy): Promise<FileContent> => ({
  data: await readFile(file),
  mode,
})

/** More of them at once while the drive is quick, since each waits for the others. */
async function fewAtOnce<A>(items: readonly A[], work: (item: A) => Promise<unknown>): Promise<void> {
  let count = fewest
  for (let start = 0; start < items.length; ) {
    const begun = performance.now()
    await Promise.all(items.slice(start, start + count).map(work))
    start += count
    count = performance.now() - begun < quickMs ? Math.min(2 * count, most) : fewest
    await nextTurn()
  }
}

/** Gives how many bytes may be copied. */
async function prepareFolder(): Promise<number> {
  const own = ownFolder()
  try {
    if (!isToBeRemoved) process.once('exit', () => rmSync(own, { recursive: true, force: true }))
    isToBeRemoved = true
    await mkdir(own, { recursive: true, mode: ownerOnly })
    await chmod(own, ownerOnly)
    const { bavail, bsize } = await statfs(own)
    return bavail * bsize * mostOfRoom
  } catch {
    return 0
  }
}

/** Removes what processes that have crashed left. */
export async function removeLeftCopies(): Promise<void> {
  for (const name of await readdir(allFolders()).catch(() => [])) {
    if (!isAlive(Number(name))) await rm(join(allFolders(), name), { recursive: true, force: true })
  }
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}
