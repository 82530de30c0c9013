import { lstatSync, readdirSync, readFileSync, readlinkSync, type Stats } from 'node:fs'
import { access, lstat, readFile, readlink } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import type { FileContent } from '../contract/plugin.ts'
import { type Held, hashOfHeld, notKept } from '../store/file-changes.ts'
import { lookNow } from '../tools/look-at-files.ts'
import { hasUnreadableName } from '../tools/resolve-links.ts'

/** In bytes. Larger files aren't kept, and so not restored. */
export const largestFile = 10 * 1024 ** 2

/** Some file systems note times in steps of 2 s. */
export const clockStepMs = 2000

export interface FoundFile extends FileContent {
  readonly writtenAt: number
  readonly identity: string
}

export interface FoundLink {
  readonly leadsTo: string
}

export interface LargeFile {
  readonly size: number
  readonly identity: string
}

/** What stands at a path, if there is anything. To read a pipe may take for ever, and what a link leads to isn't there. */
export type Found = FoundFile | FoundLink | LargeFile | 'folder' | 'not covered' | undefined

export async function find(path: string): Promise<Found> {
  try {
    const stats = await lstat(path)
    if (stats.isSymbolicLink()) return { leadsTo: await readlink(path) }
    return withoutContent(stats) ?? found(stats, await readFile(path))
  } catch (error) {
    return failed(path, error)
  }
}

/** The same, so that nobody can change the file between this and what follows. */
export function findNow(path: string): Found {
  try {
    const stats = lstatSync(path)
    if (stats.isSymbolicLink()) return { leadsTo: readlinkSync(path) }
    return withoutContent(stats) ?? found(stats, readFileSync(path))
  } catch (error) {
    return failed(path, error)
  }
}

export const canBeKept = (stats: Stats) => stats.isFile() && stats.size <= largestFile

function withoutContent(stats: Stats): Exclude<Found, FoundFile | FoundLink> {
  if (canBeKept(stats)) return undefined
  if (stats.isFile()) return { size: stats.size, identity: identityOf(stats) }
  return stats.isDirectory() ? 'folder' : 'not covered'
}

const found = (stats: Stats, data: Buffer): FoundFile => ({
  data,
  mode: stats.mode,
  writtenAt: stats.mtimeMs,
  identity: identityOf(stats),
})

const failed = (path: string, error: unknown) =>
  ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '') && !isListed(path)
    ? undefined
    : 'not covered'

function isListed(path: string): boolean {
  try {
    return hasUnreadableName(path) && readdirSync(dirname(path)).includes(basename(path))
  } catch {
    return false
  }
}

export const isFile = (found: Found): found is FoundFile => typeof found === 'object' && 'data' in found

export const isLink = (found: Found): found is FoundLink => typeof found === 'object' && 'leadsTo' in found

export const isLarge = (found: Found): found is LargeFile => typeof found === 'object' && 'size' in found

/** Stands in the place of a link's hash. What it leads to stands behind it. */
export const linkTo = 'link to '

export const identityOf = ({ ino, mtimeMs, size }: Stats) => `${notKept} ${ino} ${size} ${mtimeMs}`

/** What the journal keeps of what was found. A folder is no file. */
export function inJournal(found: Found): Held | undefined {
  if (found === undefined || found === 'folder') return undefined
  if (found === 'not covered') return notKept
  if (isLink(found)) return linkTo + found.leadsTo
  return isFile(found) ? found : found.identity
}

export const hashOfFound = (found: Found): string | undefined => {
  const held = inJournal(found)
  return held && hashOfHeld(held)
}

/** In bytes. */
export const sizeOfFound = (found: Found): number =>
  isFile(found) ? found.data.length : isLarge(found) ? found.size : 0

/** Another one when something else stands at the path, or the file was written to: `cp -p` keeps its time. */
export const markOf = ({ ctimeMs, ino, mtimeMs, size }: Stats) => `${ino} ${size} ${mtimeMs} ${ctimeMs}`

/** Undefined when nothing is there. */
export const markAt = (path: string): Promise<string | undefined> =>
  lstat(path).then(
    (stats) => (stats.isDirectory() ? 'folder' : markOf(stats)),
    (error) => failed(path, error),
  )

/** Beside a database, they hold a part of it. With another one's log it would be broken. */
export const databaseLogs = ['-wal', '-journal']

/** Undefined unless it is a database that some program has open. */
export const markOfLog = async (path: string, found: Found): Promise<string | undefined> =>
  isFile(found) && !isDatabase(found.data) ? undefined : markAt(`${path}-wal`)

export const isDatabaseAtWork = (path: string): Promise<boolean> =>
  Promise.any(databaseLogs.map((end) => access(path + end))).then(
    () => true,
    () => false,
  )

/** Whether a file holds a part of a database that lies beside it. That comes back whole or not at all. */
export async function isPartOfDatabase(path: string): Promise<boolean> {
  const database = /^(.+)-(?:wal|shm|journal)$/.exec(path)?.[1]
  return database !== undefined && (await markAt(database)) !== undefined
}

export const isDatabase = (data: Uint8Array) => Buffer.from(data.subarray(0, 13)).toString() === 'SQLite format'

/** Gives a function that finds what stands at a path, if it lies behind no link. It is of use as long as `linkFinder` is. */
export function lookAround(): (path: string) => Promise<Found> {
  const isBehindLink = linkFinder()
  return async (path) => ((await isBehindLink(path)) ? undefined : find(path))
}

/** Whether a link stands in the place of one of the folders above a path. What is behind it belongs to others, and may be keys. */
export function isBehindLink(path: string): boolean {
  const folder = dirname(path)
  return folder !== path && (lookNow(folder)?.isSymbolicLink() === true || isBehindLink(folder))
}

/**
 * Gives a function that tells the same without holding anybody up. It remembers what it has seen, so it is of use only as
 * long as nobody makes links.
 */
export function linkFinder(): (path: string) => Promise<boolean> {
  const known = new Map<string, Promise<boolean>>()
  const look = async (folder: string): Promise<boolean> => {
    const stats = await lstat(folder).catch(() => undefined)
    return stats?.isSymbolicLink() || isBehindLink(folder)
  }
  const isBehindLink = (path: string): Promise<boolean> => {
    const folder = dirname(path)
    if (folder === path) return Promise.resolve(false)
    const answer = known.get(folder) ?? look(folder)
    known.set(folder, answer)
    return answer
  }
  return isBehindLink
}
