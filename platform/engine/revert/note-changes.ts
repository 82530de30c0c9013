import { lstat } from 'node:fs/promises'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { FileContent, KeptFiles } from '../contract/plugin.ts'
import { type FileChangeStore, hashOf } from '../store/file-changes.ts'
import { writeOutInTurn } from '../store/write-out.ts'
import { slashed } from '../tools/resolve-links.ts'
import {
  databaseBeside,
  type Found,
  type FoundFile,
  find,
  isFile,
  isLink,
  largestFile,
  linkFinder,
  linkTo,
  markAt,
} from './found-file.ts'
import { contentOfCopy, type KeptCopies, type KeptFile } from './kept-copies.ts'
import { whoseChange } from './whose-change.ts'

/** In bytes. Of what a command leaves beyond it, only the hashes are stored. */
const mostLeft = 3 * largestFile
/** Whatever changes during a longer command may be the work of somebody else. */
const longestOwnMs = 2000
/** Some file systems note times in steps of 2 s. */
const clockStepMs = 2000

/** In the place of a hash, for what a change has left and nobody can keep. */
export const tooLarge = 'too large'

/** A command on its way, with all files as they were before it. */
export interface OpenCommand extends Pick<KeptFiles, 'findOthers' | 'isCopying'> {
  readonly sessionID: string
  readonly turnID: string
  readonly started: number
  /** The newest change that was noted before it. */
  readonly since: number
  /** Files that it names. */
  readonly begun: readonly { readonly path: string; readonly id: number | undefined; readonly isNew: boolean }[]
  /** Files that it names and that can't be kept. */
  readonly watched: readonly { readonly path: string; readonly mark: string | undefined }[]
  readonly unnamed: readonly KeptFile[]
  readonly isPartial: boolean
}

interface Needs {
  readonly fileChanges: FileChangeStore
  readonly copies: KeptCopies
  /** Whether another command that still runs names the file. */
  readonly isInWork: (path: string) => boolean
}

/** A file that wasn't there before the command. */
interface MadeFile {
  readonly path: string
  /** The change that was begun with the command, where it names the file. */
  readonly named?: { readonly id: number | undefined }
}

/** Notes what a command that has ended did to files, one by one: all at once would hold everything else up. */
export async function noteChanges({ copies, fileChanges, isInWork }: Needs, command: OpenCommand): Promise<void> {
  const { begun, findOthers, sessionID, started, turnID, unnamed, watched } = command
  const isQuick = Date.now() - started < longestOwnMs
  const isBehindLink = linkFinder()
  const look = async (path: string): Promise<Found> => ((await isBehindLink(path)) ? undefined : find(path))
  const made: MadeFile[] = []
  // If all that is gone was kept, nothing that is new can be its only copy.
  let isAllKept = !command.isPartial
  let left = 0

  const noteEnd = (path: string, id: number | undefined, now: Found) => {
    if (now === 'not covered') return
    if (!isFile(now)) return fileChanges.end(id, insteadOfHash(now))
    left += now.data.length
    fileChanges.end(id, left > mostLeft ? hashOf(now.data) : now.data)
    writeOutInTurn(path)
  }
  const noteUncovered = async (path: string, size = Infinity) => {
    const stats = await lstat(path).catch(() => undefined)
    if (!stats) isAllKept = false
    // What has only grown, as a log does, has lost nothing.
    if (!stats || stats.size <= size) fileChanges.leave(sessionID, turnID, path)
  }

  for (const { mark, path } of watched) if ((await markAt(path)) !== mark) await noteUncovered(path)
  for (const { id, isNew, path } of begun) {
    if (isNew) made.push({ path, named: { id } })
    else noteEnd(path, id, await look(path))
  }

  const noted = fileChanges.after(command.since)
  /** Whether it is known who has changed the file meanwhile. */
  const isAnothers = (path: string) => isInWork(path) || noted.has(path)
  const noteUnnamed = async (path: string, before: FileContent, isCommitted: boolean) => {
    const now = await look(path)
    const last = fileChanges.last(turnID, path)
    const held = hashOf(before.data)
    // Commands side by side see the same change.
    if (last?.before === held && !last.stays && last.after === (isFile(now) ? hashOf(now.data) : undefined)) return
    const isShared = last !== undefined && last.after !== held
    const whose = whoseChange({ before, now, isCommitted, isQuick, isShared })
    if (whose === 'own') {
      const id = fileChanges.begin(sessionID, turnID, path, before)
      // To store two large contents at once would hold everything else up.
      await nextTurn()
      noteEnd(path, id, now)
    } else if (whose !== 'none') fileChanges.leave(sessionID, turnID, path, whose === 'left' ? before : undefined)
  }

  const [changed, others] = await Promise.all([copies.changed(unnamed), findOthers?.() ?? []])
  for (const { copy, link, mark, path, size } of changed) {
    if (isAnothers(path)) continue
    if (!mark) made.push({ path })
    else if (copy) await noteUnnamed(path, await contentOfCopy(copy), false)
    else if (link && isQuick) noteEnd(path, fileChanges.begin(sessionID, turnID, path, link), await look(path))
    else await noteUncovered(path, size)
  }
  const known = new Set([...begun, ...watched, ...unnamed].map(({ path }) => path))
  for (const { before, ...other } of others) {
    const path = slashed(other.path)
    const database = databaseBeside(path)
    if (known.has(path) || isAnothers(path) || (database && (await markAt(database)))) continue
    if (!before) made.push({ path })
    else if (before === 'not covered') await noteUncovered(path)
    else await noteUnnamed(path, before, true)
  }

  for (const { named, path } of made) {
    const now = await look(path)
    if (isFile(now) || isLink(now)) {
      const isNew = isAllKept && (command.isCopying || isLink(now) || now.writtenAt > started - clockStepMs)
      const mayGo = isNew || (isFile(now) && fileChanges.isKept(turnID, now.data))
      const isOwn = named || (isQuick && !fileChanges.last(turnID, path)?.stays)
      if (isOwn && mayGo) {
        noteEnd(path, named ? named.id : fileChanges.begin(sessionID, turnID, path), now)
        continue
      }
    }
    fileChanges.end(named?.id, undefined)
    if (now !== undefined && !(named && now === 'folder')) fileChanges.leave(sessionID, turnID, path)
  }
}

/** Undefined for what counts as no file. */
export function insteadOfHash(now: Exclude<Found, FoundFile>): string | undefined {
  if (isLink(now)) return linkTo + now.leadsTo
  return now === 'too large' ? tooLarge : undefined
}
