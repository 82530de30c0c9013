import { existsSync, mkdirSync, readdirSync, renameSync, rmdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { restoreFile } from '../tools/text-file.ts'
import { moveAside } from './beside.ts'
import { databaseLogs, type Found, isDatabase, isFile, isLarge, linkTo } from './found-file.ts'

/** What a file holds, or is to hold. Without anything when there is none. */
export interface Content {
  readonly data?: Uint8Array
  readonly hash?: string
}

export interface Source {
  readonly path: string
  readonly hash: string
}

/** A path, as it is before something else is put there. */
export interface Spot {
  readonly path: string
  readonly now: Found
  /** The mode that the file had. */
  readonly mode?: number
  /** A file that is to be moved there: nobody has kept what it holds, or it was moved aside. */
  readonly source?: Source
  /** Whether what stands there now may be the only copy of something. */
  readonly isOnlyCopy?: (former: Uint8Array) => boolean
}

const anybodyRuns = 0o111

/** Whether this can be put there, as far as it is known without trying. */
export function canPut({ data, hash }: Content, { now, path, source }: Spot): boolean {
  if (now === 'not covered' || databaseLogs.some((end) => existsSync(path + end))) return false
  if (now === 'folder' && (hash === undefined || !isHollow(path))) return false
  // Nobody could bring a large file back.
  if (hash === undefined) return !isLarge(now)
  return hash === source?.hash || data !== undefined || hash.startsWith(linkTo)
}

/** Puts a file there, or takes it away. Tells whether it could. */
export function put(content: Content, spot: Spot): boolean {
  if (!canPut(content, spot)) return false
  try {
    replace(content, spot)
    return true
  } catch {
    return false
  }
}

/** Whether it holds nothing but folders. */
function isHollow(folder: string): boolean {
  try {
    const entries = readdirSync(folder, { withFileTypes: true })
    return entries.every((entry) => entry.isDirectory() && isHollow(join(folder, entry.name)))
  } catch {
    return false
  }
}

/** Fails where somebody has put something into it meanwhile. */
function removeHollow(folder: string): void {
  for (const name of readdirSync(folder)) removeHollow(join(folder, name))
  rmdirSync(folder)
}

function replace({ data, hash }: Content, { isOnlyCopy, mode = 0o644, now, path, source }: Spot): void {
  if (now === 'folder') removeHollow(path)
  if (source && hash === source.hash) {
    mkdirSync(dirname(path), { recursive: true })
    renameSync(source.path, path)
  } else if (hash?.startsWith(linkTo)) {
    rmSync(path, { force: true })
    mkdirSync(dirname(path), { recursive: true })
    symlinkSync(hash.slice(linkTo.length), path)
  } else if (!data) rmSync(path, { force: true })
  else if (isLarge(now) || isOnlyCopy?.(data)) {
    const putBack = moveAside(path)
    try {
      restoreFile(path, data, mode)
    } catch (error) {
      putBack()
      throw error
    }
  }
  // A server that has the database open would write on into the old one.
  else if (isFile(now) && isDatabase(data)) writeFileSync(path, data)
  // `mv new run.sh` takes away the right to run it.
  else restoreFile(path, data, isFile(now) ? now.mode | (mode & anybodyRuns) : mode)
}
