import { setImmediate as nextTurn } from 'node:timers/promises'
import type { FileContent, FormerFile, KeptFiles } from '../contract/plugin.ts'
import {
  type FileChange,
  type FileChangeStore,
  type Held,
  hashOfHeld,
  type Moment,
  notKept,
  type Turn,
  type UnclearChange,
} from '../store/file-changes.ts'
import { writeOutInTurn } from '../store/write-out.ts'
import { slashed } from '../tools/resolve-links.ts'
import type { EarlyLook } from './early-look.ts'
import {
  clockStepMs,
  type Found,
  hashOfFound,
  inJournal,
  isFile,
  isLarge,
  isLink,
  isPartOfDatabase,
  type LargeFile,
  largestFile,
  lookAround,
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

/** A command on its way, with all files as they were before it. */
export interface OpenCommand extends Turn, Omit<KeptFiles, 'paths' | 'unnamed'> {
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

/** A file whose change may be somebody else's, as it was before. */
interface PerhapsChanged extends Partial<Pick<KeptFile, 'size' | 'wasTouched'>> {
  readonly path: string
  readonly before: Held
  /** Git has what the file held. */
  readonly isCommitted?: boolean
  /** The command names it, too. */
  readonly isNamed?: boolean
}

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
  readonly #made: { readonly path: string; readonly id?: number }[] = []
  /** Files that nobody has kept and that aren't where they were. What is new may be one of them. */
  readonly #gone = new Set<string>()
  /** Files of which others have written a part, with what they held when this command or somebody else went on there. */
  readonly #shared: PerhapsChanged[] = []
  #bytesLeft = 0

  constructor(around: Surroundings, command: OpenCommand) {
    this.#around = around
    this.#command = command
    this.#isQuick = !around.early && !around.hadCompany
  }

  async noteNamed(): Promise<void> {
    const { chat, fileChanges } = this.#around
    const { since } = this.#command
    const theirs = fileChanges
      .notedSince(since)
      .filter(({ id, sessionID, whose }) => id > since.newest && !chat.has(sessionID) && whose !== 'unclear')
    for (const file of this.#command.named) {
      const now = await this.#look(file.path)
      // What is new in a database at work stands in its log. Nobody can take that back.
      const log = await markOfLog(file.path, now)
      if (log && log !== file.log) fileChanges.leave(this.#command, file.path)
      const ofFile = theirs.filter(({ path }) => path === file.path)
      if (!file.large) this.#noteNamedFile(file, now, ofFile)
      else if (this.#isLoss(file.path, file.large, now)) this.#end(file.id, file.path, now)
      // Nothing is lost, so nothing is noted.
      else fileChanges.end(file.id, file.large.identity)
    }
  }

  /** `theirs` are changes that other chats have begun meanwhile. */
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
    if (isUnclear || from === undefined) this.#made.push({ path })
    else if (from !== hash) this.#shared.push({ path, before: contentOf(from) ?? notKept })
    fileChanges.end(id, isUnclear || own === undefined ? undefined : (contentOf(own) ?? own))
  }

  async noteUnnamed(): Promise<void> {
    const { chat, copies, fileChanges } = this.#around
    const { findOthers, named, since, turnID, unnamed } = this.#command
    // What another chat only found unclear may be this one's.
    const isSure = ({ sessionID, whose }: FileChange) => chat.has(sessionID) || whose !== 'unclear'
    const noted = Map.groupBy(fileChanges.notedSince(since).filter(isSure), ({ path }) => path)
    const [changed, found] = await Promise.all([copies.changed(turnID, unnamed), findOthers?.() ?? []])
    for (const file of changed) {
      const { copy, insteadOfHash, path } = file
      const before = copy ? await contentOfCopy(copy) : insteadOfHash
      const changes = noted.get(path)
      if (changes) this.#noteAround(changes, path, before, false)
      else if (before) await this.#noteChange({ ...file, before })
      else this.#made.push({ path })
    }
    const others = new Map(found.map(({ before, path }) => [slashed(path), before]))
    const known = new Set([...named, ...unnamed].map(({ path }) => path))
    for (const [path, before] of others) {
      if (known.has(path)) continue
      const changes = noted.get(path)
      if (changes) this.#noteAround(changes, path, before, true)
      else await this.#noteOther(path, before)
    }
    for (const file of this.#shared) {
      // Of files that were clean before the command, git tells what they held.
      const isCommitted = typeof others.get(file.path) === 'object'
      await this.#noteChange({ ...file, isCommitted, isNamed: true })
    }
  }

  /** Of a file that another chat has noted, what happened ahead of that and after it may still be this command's. */
  #noteAround(noted: readonly FileChange[], path: string, before: Held | undefined, isCommitted: boolean): void {
    if (noted.some(({ sessionID }) => this.#around.chat.has(sessionID))) return
    const first = noted[0]!
    const { after, isOpen } = noted.at(-1)!
    const isBegunLater = first.id > this.#command.since.newest
    if (isBegunLater && typeof before !== 'string' && first.before !== (before && hashOfHeld(before))) {
      this.#leave(path, { before, after: first.before, isCommitted })
    }
    if (!isOpen && after !== undefined) this.#shared.push({ path, before: this.#stored(after) ?? notKept })
  }

  #stored(hash: string): FileContent | undefined {
    const data = this.#around.fileChanges.content(hash)
    return data && { data, mode: usualMode }
  }

  /** Of a file that wasn't looked at before the command, or only by git. */
  async #noteOther(path: string, before: FormerFile['before']): Promise<void> {
    if (await isPartOfDatabase(path)) return
    if (!before) this.#made.push({ path })
    else if (before !== 'not covered') await this.#noteChange({ path, before, isCommitted: true })
    else if (await this.#look(path)) this.#around.fileChanges.leave(this.#command, path)
    else await this.#noteChange({ path, before: notKept })
  }

  async #noteChange(file: PerhapsChanged): Promise<void> {
    const { before, isCommitted = false, isNamed = false, path, size = Infinity, wasTouched = false } = file
    const { fileChanges } = this.#around
    const now = await this.#look(path)
    const held = hashOfHeld(before)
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
      const mayGo = isMoved || this.#mayGo(now)
      if (isOwn && mayGo) {
        const change = id ?? fileChanges.begin(this.#command, path, undefined, { whose: 'own' })
        if (isMoved) fileChanges.end(change, now.identity)
        else this.#end(change, path, now)
      } else {
        fileChanges.end(id, undefined)
        const after = isMoved ? now.identity : hashOfFound(now)
        this.#leave(path, mayGo ? { after } : undefined)
      }
    }
  }

  #leave(path: string, change: UnclearChange | undefined): void {
    if (!this.#command.isNobodys?.(path)) this.#around.fileChanges.leave(this.#command, path, change)
  }

  /** Whether nothing is lost if this goes. What bears an older time may have been moved here from elsewhere. */
  #mayGo(now: Found): boolean {
    const { isCopying, isPartial, started, turnID } = this.#command
    if (!isFile(now)) return isLarge(now) || (isLink(now) && !isPartial)
    const isMadeNow = isCopying === true || now.writtenAt > started - clockStepMs
    return (isMadeNow && !isPartial) || this.#around.fileChanges.isKept(turnID, now.data)
  }

  /** Whether something is lost of a file that nobody has kept. One that is gone is remembered: what is new may be it. */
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
