import { randomUUID } from 'node:crypto'
import {
  accessSync,
  chmodSync,
  chownSync,
  closeSync,
  constants,
  fchmodSync,
  fstatSync,
  ftruncateSync,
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
  writeSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { writeOutInTurn } from '../store/write-out.ts'
import { refusal } from './refusal.ts'
import { declaredEncoding, encode, encodingOf, examinedBytes } from './text-encoding.ts'

const anybodyWrites = 0o222
const root = 0

/** Why a file can't be replaced that can perhaps be written: of a folder's rights, or since it is mounted by itself. */
const irreplaceable: ReadonlySet<unknown> = new Set(['EACCES', 'EPERM', 'EBUSY', 'EROFS'])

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
 * the new text, unless it is somebody else's. Encoding, owner and mode are those of `like`.
 */
export function replaceFile(path: string, content: string | Uint8Array, like = path): number {
  const now = changeable(path)
  const stats = statSync(like, { throwIfNoEntry: false })
  const encodingFor = (text: string) => (stats ? encodingAt(like, stats) : declaredEncoding(Buffer.from(text)))
  const bytes = typeof content === 'string' ? encode(content, encodingFor(content)) : content
  if (now && isOfOthers(path, now)) overwrite(path, bytes)
  else putInPlace(path, bytes, stats)
  return bytes.length
}

type Traits = Partial<Pick<Stats, 'uid' | 'gid' | 'mode'>>

function putInPlace(path: string, bytes: Uint8Array, like: Traits = {}): void {
  try {
    swap(path, bytes, like)
  } catch (error) {
    // Nothing is ever written through a link.
    const canStay = irreplaceable.has((error as NodeJS.ErrnoException).code)
    if (!canStay || !lstatSync(path, { throwIfNoEntry: false })?.isFile()) throw error
    overwrite(path, bytes, like.mode)
  }
}

/** Whoever is kept from reading the file can't read its draft either. */
function swap(path: string, bytes: Uint8Array, { gid, mode, uid }: Traits): void {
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

/** Writes into the file itself, which stays whose it is. When the disk is full, it becomes what it was. */
function overwrite(path: string, bytes: Uint8Array, mode?: number): void {
  const file = openSync(path, constants.O_RDWR | constants.O_NOFOLLOW)
  try {
    const former = readFileSync(file)
    try {
      fill(file, bytes)
    } catch (error) {
      fill(file, former)
      throw error
    }
    if (mode !== undefined && process.getuid?.() === fstatSync(file).uid) fchmodSync(file, mode)
  } finally {
    closeSync(file)
  }
  writeOutInTurn(path)
}

/** Shortens the file last: what it takes up already, a full disk still has for it. */
function fill(file: number, bytes: Uint8Array): void {
  for (let at = 0; at < bytes.length; ) at += writeSync(file, bytes, at, bytes.length - at, at)
  ftruncateSync(file, bytes.length)
}

/** Root's files in a folder of one's own don't count: a command with more rights has left them there. */
function isOfOthers(path: string, { uid }: Stats): boolean {
  const own = process.getuid?.()
  // Root may do all, and Windows knows no such owners.
  if (!own || uid === own) return false
  return uid !== root || statSync(dirname(path)).uid !== own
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

/** Writes what a file once held, also where a link, a read-only file or somebody else's stands now. */
export function restoreFile(path: string, bytes: Uint8Array, mode: number): void {
  const stats = lstatSync(path, { throwIfNoEntry: false })
  const now = stats?.isFile() ? stats : undefined
  if (now && isOfOthers(path, now)) {
    try {
      overwrite(path, bytes)
      return
    } catch {
      // Then it is replaced.
    }
  }
  putInPlace(path, bytes, { uid: now?.uid, gid: now?.gid, mode })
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
  if (isOfOthers(path, stats) && !mayWrite(path)) throw refusal(`${path} is somebody else's, and read-only for others.`)
  return stats
}

function mayWrite(path: string): boolean {
  try {
    accessSync(path, constants.W_OK)
    return true
  } catch {
    return false
  }
}
