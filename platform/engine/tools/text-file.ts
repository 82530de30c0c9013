import { randomUUID } from 'node:crypto'
import { chmodSync, mkdirSync, readFileSync, renameSync, rmSync, type Stats, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { refusal } from './refusal.ts'

const anybodyWrites = 0o222

// These work synchronously. Calls of one answer run side by side, and no two changes of a file may overlap.

/** The text as it is, byte-order mark and line ends included. Refuses a file whose bytes would not survive a change. */
export function readText(path: string): string {
  changeable(path)
  const bytes = readFileSync(path)
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    throw refusal(`${path} is no UTF-8 text, so it can't be changed without damage.`)
  }
}

/**
 * Replaces the file or makes a new one, with its folders. Whoever reads it meanwhile sees the old or the new text. The
 * mode is that of `like`.
 */
export function replaceFile(path: string, content: string | Uint8Array, like = path): void {
  changeable(path)
  mkdirSync(dirname(path), { recursive: true })
  const mode = statSync(like, { throwIfNoEntry: false })?.mode
  const draft = join(dirname(path), `.${randomUUID()}.tmp`)
  try {
    writeFileSync(draft, content, { mode })
    if (mode !== undefined) chmodSync(draft, mode)
    renameSync(draft, path)
  } catch (error) {
    rmSync(draft, { force: true })
    throw error
  }
}

/** Gives the way to make the file again what it is now, also if there is none. */
export function keepFile(path: string): () => void {
  const stats = changeable(path)
  if (!stats) return () => rmSync(path, { force: true })
  const bytes = readFileSync(path)
  return () => restoreFile(path, bytes, stats.mode)
}

/** Writes what a file once held. */
export function restoreFile(path: string, bytes: Uint8Array, mode: number): void {
  replaceFile(path, bytes)
  chmodSync(path, mode)
}

/**
 * What the system knows of a file, if there is one. Refuses what must not be replaced: the system would allow it, since
 * it asks only the folder. To read a pipe may take for ever.
 */
function changeable(path: string): Stats | undefined {
  const stats = statSync(path, { throwIfNoEntry: false })
  if (!stats || stats.isDirectory()) return stats
  if (!stats.isFile()) throw refusal(`${path} is no regular file.`)
  if (!(stats.mode & anybodyWrites)) throw refusal(`${path} is read-only.`)
  return stats
}
