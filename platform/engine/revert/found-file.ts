import { lstatSync, readFileSync, readlinkSync, type Stats } from 'node:fs'
import { access, lstat, readFile, readlink } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { FileContent } from '../contract/plugin.ts'

/** In bytes. Larger files aren't kept, and so not restored. */
export const largestFile = 10 * 1024 ** 2

export interface FoundFile extends FileContent {
  readonly writtenAt: number
}

export interface FoundLink {
  readonly leadsTo: string
}

/** What stands at a path, if there is anything. To read a pipe may take for ever, and what a link leads to isn't there. */
export type Found = FoundFile | FoundLink | 'folder' | 'too large' | 'not covered' | undefined

export async function find(path: string): Promise<Found> {
  try {
    const stats = await lstat(path)
    if (stats.isSymbolicLink()) return { leadsTo: await readlink(path) }
    return kindOf(stats) ?? found(stats, await readFile(path))
  } catch (error) {
    return failed(error)
  }
}

/** The same, so that nobody can change the file between this and what follows. */
export function findNow(path: string): Found {
  try {
    const stats = lstatSync(path)
    if (stats.isSymbolicLink()) return { leadsTo: readlinkSync(path) }
    return kindOf(stats) ?? found(stats, readFileSync(path))
  } catch (error) {
    return failed(error)
  }
}

/** Undefined for a file that can be kept. */
export function kindOf(stats: Stats): Extract<Found, string> | undefined {
  if (stats.isFile()) return stats.size > largestFile ? 'too large' : undefined
  return stats.isDirectory() ? 'folder' : 'not covered'
}

const found = ({ mode, mtimeMs }: Stats, data: Buffer): FoundFile => ({ data, mode, writtenAt: mtimeMs })

const failed = (error: unknown) =>
  ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '') ? undefined : 'not covered'

export const isFile = (found: Found): found is FoundFile => typeof found === 'object' && 'data' in found

export const isLink = (found: Found): found is FoundLink => typeof found === 'object' && 'leadsTo' in found

/** Stands in the place of a link's hash. What it leads to stands behind it. */
export const linkTo = 'link to '

/** Another one when something else stands at the path, or the file was written to: `cp -p` keeps its time. */
export const markOf = ({ ctimeMs, ino, mtimeMs, size }: Stats) => `${ino} ${size} ${mtimeMs} ${ctimeMs}`

/** Undefined when nothing is there. */
export const markAt = (path: string): Promise<string | undefined> =>
  lstat(path).then((stats) => (kindOf(stats) === 'folder' ? 'folder' : markOf(stats)), failed)

/** Beside a database, they hold a part of it. With another one's log it would be broken. */
export const databaseLogs = ['-wal', '-journal']

export const isDatabaseAtWork = (path: string): Promise<boolean> =>
  Promise.any(databaseLogs.map((end) => access(path + end))).then(
    () => true,
    () => false,
  )

/** The database that a file may hold a part of, by its name. */
export const databaseBeside = (path: string): string | undefined => /^(.+)-(?:wal|shm|journal)$/.exec(path)?.[1]

export const isDatabase = (data: Uint8Array) => Buffer.from(data.subarray(0, 13)).toString() === 'SQLite format'

/**
 * Gives a function that tells whether a link stands in the place of one of the folders above a path. What is behind it
 * belongs to others, and may be keys.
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
