import { closeSync, fstatSync, openSync, readdirSync, readSync, realpathSync, type Stats, statSync } from 'node:fs'
import path from 'node:path'
import { logNonFatalError } from '#shared/text/non-fatal.ts'

/** The real path of something in a folder; undefined when it isn't there, or when a link leads out of the folder. */
export function resolveInside(folder: string, ...parts: readonly string[]): string | undefined {
  try {
    const root = realpathSync(folder)
    const file = realpathSync(path.join(root, ...parts))
    return file === root || file.startsWith(root + path.sep) ? file : undefined
  } catch {
    return undefined
  }
}

export function statsOf(file: string | undefined): Stats | undefined {
  try {
    return file === undefined ? undefined : statSync(file)
  } catch (error) {
    logNonFatalError('desktop-chat-history', error)
    return undefined
  }
}

export function namesIn(folder: string): readonly string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

export interface ChatBytes {
  readonly bytes: Buffer
  readonly updatedAtMs: number
}

/** The beginning of a file, or with `fromEnd` its end. Nothing for an empty one. */
export function readPart(file: string | undefined, cap: number, { fromEnd = false } = {}): ChatBytes | undefined {
  if (file === undefined) return
  try {
    const descriptor = openSync(file, 'r')
    try {
      const stats = fstatSync(descriptor)
      if (!stats.isFile() || stats.size === 0) return
      const bytes = Buffer.alloc(Math.min(cap, stats.size))
      const read = readSync(descriptor, bytes, 0, bytes.length, fromEnd ? stats.size - bytes.length : 0)
      return { bytes: bytes.subarray(0, read), updatedAtMs: Math.floor(stats.mtimeMs) }
    } finally {
      closeSync(descriptor)
    }
  } catch {
    return
  }
}

/** Those that were changed last, the newest first. */
export const newestOf = <File extends { readonly updatedAtMs: number }>(files: readonly File[], count: number) =>
  files.toSorted((a, b) => b.updatedAtMs - a.updatedAtMs).slice(0, count)
