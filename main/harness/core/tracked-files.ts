import { hash } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import type { HarnessSessionState } from './harness-session.ts'
import { filePlace } from './tool-calls.ts'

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

/** Notes that the agent has read or changed a file, which it may name from its folder. */
export async function recordTrackedFile(state: HarnessSessionState, named: string, isEdit: boolean): Promise<void> {
  if (!named) return
  const { absPath, relPath } = filePlace(state.cwd, named)
  const { exists, diskHash } = await fingerprintFile(absPath)
  // From here on without a wait: other calls of the same answer count, too.
  const known = state.trackedFiles.get(relPath)
  state.seq += 1
  state.trackedFiles.set(relPath, {
    relPath,
    absPath,
    edited: isEdit || (known?.edited ?? false),
    editCount: (known?.editCount ?? 0) + (isEdit ? 1 : 0),
    recencySeq: state.seq,
    editedSeq: isEdit ? state.seq : (known?.editedSeq ?? 0),
    existsAtLastTouch: exists,
    diskHash,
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
