import { hash } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { resolveLinks, slashed } from '#platform/engine/index.ts'
import type { HarnessSessionState } from './harness-session.ts'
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
    const diskHash = isLarge
      ? `size:${stats.size}:mtime:${Math.floor(stats.mtimeMs)}`
      : hash('sha256', await readFile(absPath)).slice(0, 16)
    return { exists: true, diskHash }
  } catch {
    return missing
  }
}

const missing: FileFingerprint = { exists: false, diskHash: '' }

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

/**
 * Notes that the agent has read or changed a file, which it may name from its folder. `shown` are the lines that it has
 * read of it, by their numbers; it knows all that it has written.
 */
export async function recordTrackedFile(
  state: HarnessSessionState,
  named: string,
  isEdit: boolean,
  shown?: ReadonlyMap<number, string> | 'all',
): Promise<void> {
  if (!named) return
  const { absPath, relPath } = await findFile(state.cwd, named)
  const { exists, diskHash } = await fingerprintFile(absPath)
  const text = typeof shown === 'object' ? await readPlainText(absPath) : undefined
  const seen = typeof shown === 'object' && text !== undefined ? await seenOf(text, shown) : undefined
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
    diskHash,
    seen: shown === 'all' ? allSeen : seen ? seenTogether(seen, before) : before,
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
