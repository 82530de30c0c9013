import { setImmediate as nextTurn } from 'node:timers/promises'
import type { FileContent, FormerFile, KeptFiles } from '../contract/plugin.ts'
import {
  type FileChange,
  type FileChangeStore,
  hashOf,
  type Moment,
  notKept,
  type Turn,
  type UnclearChange,
} from '../store/file-changes.ts'
import { writeOutInTurn } from '../store/write-out.ts'
import { slashed } from '../tools/resolve-links.ts'
import {
  type Found,
  find,
  hashOfFound,
  inJournal,
  isFile,
  isLarge,
  isLink,
  isPartOfDatabase,
  type LargeFile,
  largestFile,
  linkFinder,
  markOfLog,
  sizeOfFound,
} from './found-file.ts'
import { contentOfCopy, type KeptCopies, type KeptFile } from './kept-copies.ts'
import { ownPart, whoseChange } from './whose-change.ts'

/** In bytes. Of what a command leaves beyond it, only the hashes are stored. */
const mostLeft = 3 * largestFile
/** Of what another chat has left. */
const usualMode = 0o644
/**
 * A script may run again. But what changes with each command that doesn't name it is written by somebody else, such as an
 * editor that saves by itself.
 */
const mostOwn = 2
/** Some file systems note times in steps of 2 s. */
const clockStepMs = 2000

/** A command on its way, with all files as they were before it. */
export interface OpenCommand extends Turn, Pick<KeptFiles, 'findOthers' | 'isCopying' | 'isMadeAnew' | 'isNobodys'> {
  readonly started: number
  readonly since: Moment
  readonly named: readonly NamedFile[]
  readonly unnamed: readonly KeptFile[]
  readonly isPartial: boolean
}

/** A file that a command names, as it was before. */
export interface NamedFile {
  readonly path: string
  /** Of the change that was begun with the command. */
  readonly id: number | undefined
  readonly isNew: boolean
  readonly large?: LargeFile
  /** The mark of the log beside a database at work. */
  readonly log?: string
}

/** What the named files held when a command had run so long that others may have written there, too. */
export type EarlyLook = ReadonlyMap<string, { readonly hash: string | undefined; readonly content?: FileContent }>

interface Surroundings {
  readonly fileChanges: FileChangeStore
  readonly copies: KeptCopies
  /** The command's session, and all that work for the same person's prompt. */
  readonly chat: ReadonlySet<string>
  /** Undefined for a quick command. */
  readonly early: EarlyLook | undefined
  /** Commands of other chats ran beside it. */
  readonly hadCompany: boolean
}

export async function lookEarly(named: readonly NamedFile[]): Promise<EarlyLook> {
  const look = lookAround()
  const seen = new Map<string, { hash: string | undefined; content?: FileContent }>()
  let bytes = 0
  for (const { path } of named) {
    const now = await look(path)
    bytes += sizeOfFound(now)
    seen.set(path, { hash: hashOfFound(now), ...(isFile(now) && bytes <= mostLeft && { content: now }) })
    await nextTurn()
  }
  return seen
}

/** Notes what a command that has ended did to files, one by one: all at once would hold everything else up. */
export async function noteChanges(around: Surroundings, command: OpenCommand, onlyNamed: boolean): Promise<void> {
  const notes = new ChangeNotes(around, command)
  await notes.noteNamed()
  if (!onlyNamed) await notes.noteUnnamed()
  await notes.noteMade()
}

class ChangeNotes {
  readonly #around: Surroundings
  readonly #command: OpenCommand
  readonly #look = lookAround()
  readonly #isQuick: boolean
  /** What wasn't there before the command. It has an `id` if the command names it and nobody else has written there. */
  readonly #made: Pick<NamedFile, 'path' | 'id'>[] = []
  /** Files that nobody has kept and that aren't where they were. What is new may be one of them. */
  readonly #gone = new Set<string>()
  /** Files of which others have written a part, with what they held when this or another command went on there. */
  readonly #shared: { readonly path: string; readonly before: FileContent | string }[] = []
  #bytesLeft = 0

  constructor(around: Surroundings, command: OpenCommand) {
    this.#around = around
    this.#command = command
    this.#isQuick = !around.early && !around.hadCompany
  }

  async noteNamed(): Promise<void> {
    const { chat, fileChanges } = this.#around
    const theirs = fileChanges
      .after(this.#command.since)
      .filter(({ isOpen, sessionID, whose }) => !isOpen && !chat.has(sessionID) && whose !== 'unclear')
    for (const file of this.#command.named) {
      const now = await this.#look(file.path)
      // What is new in a database at work stands in its log. Nobody can take that back.
      const log = await markOfLog(file.path, now)
      if (log && log !== file.log) fileChanges.leave(this.#command, file.path)
      const ofFile = theirs.filter(({ path }) => path === file.path)
      if (!file.large) this.#noteNamedFile(file, now, ofFile)
      else if (this.#isLoss(file.path, file.large, now)) this.#end(file.id, file.path, now)
      else fileChanges.end(file.id, file.large.identity)
    }
  }

  /** `theirs` are changes that other chats have noted meanwhile. */
  #noteNamedFile({ id, isNew, path }: NamedFile, now: Found, theirs: readonly FileChange[]): void {
    const { early, fileChanges } = this.#around
    const seen = early?.get(path)
    const hash = hashOfFound(now)
    const { from, own } = ownPart(hash, seen, theirs)
    if (own === hash && from === hash) {
      if (isNew) this.#made.push({ path, id })
      else this.#end(id, path, now)
      return
    }
    // A new file that others may have written on is unclear as a whole.
    const isUnclear = isNew && theirs.length === 0
    const contentOf = (hash: string) => (hash === seen?.hash && seen.content) || this.#stored(hash)
    if (isUnclear || from === undefined) this.#made.push({ path, id: undefined })
    else if (from !== hash) this.#shared.push({ path, before: contentOf(from) ?? notKept })
    fileChanges.end(id, isUnclear || own === undefined ? undefined : (contentOf(own) ?? own))
  }

  async noteUnnamed(): Promise<void> {
    const { copies, fileChanges } = this.#around
    const { findOthers, named, since, turnID, unnamed } = this.#command
    const noted = Map.groupBy(fileChanges.after(since), ({ path }) => path)
    const [changed, found] = await Promise.all([copies.changed(turnID, unnamed), findOthers?.() ?? []])
    for (const file of changed) {
      const { copy, insteadOfHash, mark, path } = file
      const before = copy ? await contentOfCopy(copy) : insteadOfHash
      if (this.#isNoted(path, noted.get(path), before, false)) continue
      if (!mark) this.#made.push({ path, id: undefined })
      else await this.#noteChange(path, before!, false, file)
    }
    const others = new Map(found.map(({ before, path }) => [slashed(path), before]))
    const known = new Set([...named, ...unnamed].map(({ path }) => path))
    for (const [path, before] of others) {
      if (!known.has(path) && !this.#isNoted(path, noted.get(path), before, true)) await this.#noteOther(path, before)
    }
    // Of files that were clean before the command, git tells what they held.
    for (const { before, path } of this.#shared) {
      await this.#noteChange(path, before, typeof others.get(path) === 'object', { isNamed: true })
    }
  }

  /** Whether others have noted a file. What happened there ahead of them and after them may still be this command's. */
  #isNoted(
    path: string,
    changes: readonly FileChange[] = [],
    before: FileContent | string | undefined,
    isCommitted: boolean,
  ): boolean {
    const { chat } = this.#around
    if (changes.some(({ sessionID }) => chat.has(sessionID))) return true
    // What another chat only found unclear may be this one's.
    const theirs = changes.filter(({ whose }) => whose !== 'unclear')
    const [first] = theirs
    if (!first) return false
    const { after, isOpen } = theirs.at(-1)!
    const isFoundByThem = first.id > this.#command.since.newest && typeof before !== 'string'
    if (isFoundByThem && first.before !== (before && hashOf(before.data))) {
      this.#leave(path, { before, after: first.before, isCommitted })
    }
    if (!isOpen && after !== undefined) this.#shared.push({ path, before: this.#stored(after) ?? notKept })
    return true
  }

  #stored(hash: string): FileContent | undefined {
    const data = this.#around.fileChanges.content(hash)
    return data && { data, mode: usualMode }
  }

  async #noteOther(path: string, before: FormerFile['before']): Promise<void> {
    if (await isPartOfDatabase(path)) return
    if (!before) this.#made.push({ path, id: undefined })
    else if (before !== 'not covered') await this.#noteChange(path, before, true)
    else if (await this.#look(path)) this.#around.fileChanges.leave(this.#command, path)
    else await this.#noteChange(path, notKept, false)
  }

  /** `before` is what the file held, or what stands in the place of its hash. */
  async #noteChange(
    path: string,
    before: FileContent | string,
    isCommitted: boolean,
    { isNamed = false, size = Infinity, wasTouched = false } = {},
  ): Promise<void> {
    const { fileChanges } = this.#around
    const now = await this.#look(path)
    const held = typeof before === 'string' ? before : hashOf(before.data)
    const after = hashOfFound(now)
    const earlier = fileChanges.ofFile(this.#command.turnID, path)
    const last = earlier.at(-1)
    // Commands side by side see the same change.
    if (last?.before === held && last.after === after) return
    if (held.startsWith(notKept) && !this.#isLoss(path, { identity: held, size }, now)) return
    const isTouched = last ? last.after !== held : wasTouched
    const isShared = isTouched || earlier.filter(({ whose }) => whose === 'own').length >= mostOwn
    const whose = whoseChange({ before, now, isCommitted, isNamed, isQuick: this.#isQuick, isShared })
    if (whose === 'unclear') this.#leave(path, { before, after, isCommitted })
    if (whose === 'own') {
      const id = fileChanges.begin(this.#command, path, before, { whose, isCommitted })
      // To store two large contents at once would hold everything else up.
      await nextTurn()
      this.#end(id, path, now)
    }
  }

  async noteMade(): Promise<void> {
    const { fileChanges } = this.#around
    for (const { id, path } of this.#made) {
      const now = await this.#look(path)
      const isNamed = id !== undefined
      if (now === undefined || (isNamed && now === 'folder')) {
        fileChanges.end(id, undefined)
        continue
      }
      const isMoved = isFile(now) && this.#gone.has(now.identity)
      const isOwn =
        isNamed || (this.#isQuick && fileChanges.ofFile(this.#command.turnID, path).at(-1)?.whose !== 'unclear')
      const mayGo = isMoved || this.#isNew(now)
      if (isOwn && mayGo) {
        const change = id ?? fileChanges.begin(this.#command, path, undefined, { whose: 'own' })
        if (isMoved) fileChanges.end(change, now.identity)
        else this.#end(change, path, now)
      } else {
        fileChanges.end(id, undefined)
        const after = isMoved ? now.identity : hashOfFound(now)
        this.#leave(path, mayGo ? { after, isCommitted: false } : undefined)
      }
    }
  }

  #leave(path: string, change: UnclearChange | undefined): void {
    if (!this.#command.isNobodys?.(path)) this.#around.fileChanges.leave(this.#command, path, change)
  }

  /** Whether nothing is lost if this goes. What bears an older time may have been moved here from elsewhere. */
  #isNew(now: Found): boolean {
    const { isCopying, isPartial, started, turnID } = this.#command
    if (!isFile(now)) return isLarge(now) || (isLink(now) && !isPartial)
    const isMadeNow = isCopying === true || now.writtenAt > started - clockStepMs
    return (isMadeNow && !isPartial) || this.#around.fileChanges.isKept(turnID, now.data)
  }

  /** Whether something is lost of a file that nobody has kept. */
  #isLoss(path: string, { identity, size }: LargeFile, now: Found): boolean {
    if (now === undefined) {
      this.#gone.add(identity)
      return !this.#command.isMadeAnew?.(path)
    }
    const isSame = typeof now === 'object' && 'identity' in now && now.identity === identity
    // What has only grown, as a log does, has lost nothing.
    return !isSame && sizeOfFound(now) <= size
  }

  #end(id: number | undefined, path: string, now: Found): void {
    if (isFile(now)) this.#bytesLeft += now.data.length
    this.#around.fileChanges.end(id, this.#bytesLeft > mostLeft ? hashOfFound(now) : inJournal(now))
    if (isFile(now)) writeOutInTurn(path)
  }
}

/** What stands at a path, if it lies behind no link. */
function lookAround(): (path: string) => Promise<Found> {
  const isBehindLink = linkFinder()
  return async (path) => ((await isBehindLink(path)) ? undefined : find(path))
}
