import { hash } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { resolveLinks, slashed } from '#platform/engine/index.ts'
import { hearFrom, isSilent } from '../../base/files/resolve-directory.ts'
import type { HarnessSessionState, TrackedFile } from './harness-session.ts'
import { allSeen, readPlainText, seenOf, seenTogether } from './seen-lines.ts'

/** Larger files are known by size and time. */
const largestHashed = 512 * 1024

const prose = /\.(?:md|txt|rst|adoc)$/i

export interface FileFingerprint {
  readonly exists: boolean
  /** "" for what is no file or can't be read. */
  readonly diskHash: string
}

/** Equal as long as nobody changes the file. */
export async function fingerprintFile(absPath: string): Promise<FileFingerprint> {
  try {
    const stats = await stat(absPath)
    if (!stats.isFile()) return missing
    const isLarge = stats.size > largestHashed
    const diskHash = isLarge ? `size:${stats.size}:mtime:${Math.floor(stats.mtimeMs)}` : hashOf(await readFile(absPath))
    return { exists: true, diskHash }
  } catch {
    return missing
  }
}

/** What `fingerprintFile` says of a file with this content. */
export const hashOf = (content: Buffer): string => hash('sha256', content).slice(0, 16)

const missing: FileFingerprint = { exists: false, diskHash: '' }

/**
 * Whether the drive of a file answers: a few who wait there for long hold up the whole program. The outermost folder is asked
 * first, so a silent drive keeps one of them waiting, however many files are looked at.
 */
export async function isInReach(file: string): Promise<boolean> {
  const folder = path.dirname(file)
  if (folder === file) return true
  if (!(await isInReach(folder))) return false
  await hearFrom(folder)
  return !isSilent(folder)
}

/** The same for summaries, which take a file for gone as long as its drive is silent. */
export const fingerprintInReach = async (absPath: string): Promise<FileFingerprint> =>
  (await isInReach(absPath)) ? fingerprintFile(absPath) : missing

export interface FilePlace {
  /** Behind all links. */
  readonly absPath: string
  /** From the session's folder, with "/" between the names. A file outside keeps the name it was given. */
  readonly relPath: string
}

/** Where a file lies that the agent names from its folder. Found as the tools find it, whatever it is called this time. */
export async function findFile(folder: string, named: string): Promise<FilePlace> {
  const [home, absPath] = await Promise.all([folder, path.resolve(folder, named)].map(resolveLinks))
  const way = path.relative(home!, absPath!)
  const isInside = way !== '' && way !== '..' && !way.startsWith(`..${path.sep}`) && !path.isAbsolute(way)
  return { absPath: absPath!, relPath: slashed(isInside ? way : named) }
}

/** Stands for a hash, and fits no file: somebody has changed it since the agent has read it. */
export const unread = 'unread'

/** Whether it is known how a file was when the agent has last read or written it. */
export const isKnown = ({ diskHash, existsAtLastTouch }: TrackedFile): boolean =>
  existsAtLastTouch && diskHash !== '' && diskHash !== unread

/** Notes how the agent knows a file. With `isWhole` it has written all of it. */
export function noteHash(state: HarnessSessionState, place: FilePlace, diskHash: string, isWhole = false): void {
  const known = state.trackedFiles.get(place.absPath)
  state.trackedFiles.set(place.absPath, {
    ...untouched,
    ...place,
    ...known,
    diskHash,
    leftHash: diskHash,
    seen: isWhole ? allSeen : known?.seen,
  })
}

const untouched = { edited: false, editCount: 0, recencySeq: 0, editedSeq: 0, existsAtLastTouch: true }

/** Notes that a command of the agent has deleted a file, if it knows it. */
export function noteGone({ trackedFiles }: HarnessSessionState, absPath: string): void {
  const known = trackedFiles.get(absPath)
  if (known) trackedFiles.set(absPath, { ...known, edited: true, existsAtLastTouch: false, leftHash: '' })
}

/**
 * Notes that the agent has read or changed a file, which it may name from its folder. `shown` are the lines that it has
 * read of it, by their numbers; it knows all that it has written. A change alone doesn't tell it what the file holds now:
 * that says `noteHash`, and of what a command has changed nobody.
 */
export async function recordTrackedFile(
  state: HarnessSessionState,
  named: string,
  isEdit: boolean,
  shown?: ReadonlyMap<number, string>,
): Promise<void> {
  if (!named) return
  const { absPath, relPath } = await findFile(state.cwd, named)
  const { exists, diskHash } = await fingerprintFile(absPath)
  const text = shown && (await readPlainText(absPath))
  const seen = shown && text !== undefined ? await seenOf(text, shown) : undefined
  // From here on without a wait: other calls of the same answer count, too.
  const known = state.trackedFiles.get(absPath)
  // What somebody else has written, the agent hasn't seen.
  const before = isEdit || known?.diskHash === diskHash ? known?.seen : undefined
  state.seq += 1
  state.trackedFiles.set(absPath, {
    relPath,
    absPath,
    edited: isEdit || (known?.edited ?? false),
    editCount: (known?.editCount ?? 0) + (isEdit ? 1 : 0),
    recencySeq: state.seq,
    editedSeq: isEdit ? state.seq : (known?.editedSeq ?? 0),
    existsAtLastTouch: exists,
    diskHash: isEdit ? (known?.diskHash ?? '') : diskHash,
    leftHash: diskHash,
    seen: seen ? seenTogether(seen, before) : before,
  })
  state.viewedAbsPaths.add(absPath)
  if (!isEdit) return
  state.editedAbsPaths.add(absPath)
  const { editEpoch, lastCheck } = state
  state.editEpoch = editEpoch + 1
  // What nobody runs leaves the tests as they are.
  if (prose.test(relPath) && lastCheck?.editEpoch === editEpoch) {
    state.lastCheck = { ...lastCheck, editEpoch: editEpoch + 1 }
  }
}
