import { randomUUID } from 'node:crypto'
import {
  chmodSync,
  chownSync,
  closeSync,
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { writeOutInTurn } from '../store/write-out.ts'
import { refusal } from './refusal.ts'
import { declaredEncoding, encode, encodingOf, examinedBytes } from './text-encoding.ts'

const anybodyWrites = 0o222

// These work synchronously. Calls of one answer run side by side, and no two changes of a file may overlap.

/** The text as it is, byte-order mark and line ends included. Refuses a file whose bytes would not survive a change. */
export function readText(path: string): string {
  changeable(path)
  const bytes = readFileSync(path)
  try {
    return new TextDecoder(encodingOf(bytes), { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    throw refusal(`${path} is no text in a known encoding, so it can't be changed without damage.`)
  }
}

/**
 * Replaces the file or makes a new one, with its folders, and gives its size. Whoever reads it meanwhile sees the old or
 * the new text. Encoding, owner and mode are those of `like`.
 */
export function replaceFile(path: string, content: string | Uint8Array, like = path): number {
  changeable(path)
  const stats = statSync(like, { throwIfNoEntry: false })
  const encodingFor = (text: string) => (stats ? encodingAt(like, stats) : declaredEncoding(Buffer.from(text)))
  const bytes = typeof content === 'string' ? encode(content, encodingFor(content)) : content
  putInPlace(path, bytes, stats)
  return bytes.length
}

/** Whoever is kept from reading the file can't read its draft either. */
function putInPlace(path: string, bytes: Uint8Array, like: Partial<Pick<Stats, 'uid' | 'gid' | 'mode'>> = {}): void {
  const { gid, mode, uid } = like
  mkdirSync(dirname(path), { recursive: true })
  const draft = join(dirname(path), `.${randomUUID()}.tmp`)
  try {
    writeFileSync(draft, bytes, { mode })
    if (uid !== undefined && gid !== undefined) giveTo({ uid, gid }, draft)
    if (mode !== undefined) chmodSync(draft, mode)
    renameSync(draft, path)
  } catch (error) {
    rmSync(draft, { force: true })
    throw error
  }
  writeOutInTurn(path)
}

function encodingAt(path: string, { size }: Stats) {
  const file = openSync(path, 'r')
  try {
    const bytes = new Uint8Array(Math.min(size, examinedBytes))
    return encodingOf(bytes.subarray(0, readSync(file, bytes)))
  } finally {
    closeSync(file)
  }
}

/** Only the system's administrator gives a file to somebody else, but its group may share it. */
function giveTo({ uid, gid }: Pick<Stats, 'uid' | 'gid'>, path: string): void {
  const sameOwner = -1
  for (const owner of [uid, sameOwner]) {
    try {
      chownSync(path, owner, gid)
      return
    } catch {
      // It stays with whoever has changed it.
    }
  }
}

/** Gives the way to make the file again what it is now, also if there is none. */
export function keepFile(path: string): () => void {
  const stats = changeable(path)
  if (!stats) return () => rmSync(path, { force: true })
  const bytes = readFileSync(path)
  return () => restoreFile(path, bytes, stats.mode)
}

/** Writes what a file once held, also where a link or a read-only file stands now. */
export function restoreFile(path: string, bytes: Uint8Array, mode: number): void {
  const stats = lstatSync(path, { throwIfNoEntry: false })
  putInPlace(path, bytes, { ...(stats?.isFile() && { uid: stats.uid, gid: stats.gid }), mode })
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
