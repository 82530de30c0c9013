import { setImmediate as nextTurn } from 'node:timers/promises'
import type { FormerFile, KeptFiles } from '../contract/plugin.ts'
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
  linkTo,
  lookAround,
  markOfLog,
  sizeOfFound,
} from './found-file.ts'
import { type ChangedCopy, contentOfCopy, type KeptCopies, type KeptFile } from './kept-copies.ts'
import { writtenAtOnce } from './unclear-files.ts'
import { isGone, ownPart, whoseChange } from './whose-change.ts'

/** In bytes. Of what a command leaves beyond it, only the hashes are stored. */
const mostLeft = 3 * largestFile
/** Of what another chat has left. */
const usualMode = 0o644
/** So many old files that are written at once are the work of a program. New ones may come from another computer. */
const many = 3
/** Only programs write there, and what they write has to fit another file. */
const lockFile = /(?:\.lock|-lock\.json|-lock\.yaml|\/go\.sum)$/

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
  readonly hash: string | undefined
  readonly large?: LargeFile
  /** The mark of the log beside a database at work. */
  readonly log?: string
}

/** A file whose change may be somebody else's, as it was before. */
interface PerhapsChanged extends Partial<Pick<KeptFile, 'size'>> {
  readonly path: string
  readonly before: Held
  /** Git has what the file held. */
  readonly isCommitted?: boolean
  /** The command names it, too. */
  readonly isNamed?: boolean
  /** When it may have changed first, unless somebody else has noted what happened until now. */
  readonly since?: Moment
}

/** One that the command doesn't name and that isn't as it was, or perhaps isn't. */
interface UnnamedFile {
  readonly path: string
  /** Undefined where only git tells what it held. */
  readonly kept?: ChangedCopy
  /** What others have noted of it since the command began. */
  readonly noted?: readonly FileChange[]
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
  readonly isSpokenOf: (path: string) => Promise<boolean>
  /** Gives what "Undo" has taken back by now. */
  readonly findTakenBack: () => (change: FileChange) => boolean
}

/** Notes what a command that has ended did to files, one by one: all at once would hold everything else up. */
export async function noteChanges(around: Surroundings, command: OpenCommand, onlyNamed: boolean): Promise<void> {
  const notes = new ChangeNotes(around, command)
  await notes.noteNamed()
  if (!onlyNamed) {
    const files = await notes.findUnnamed()
    const isLock = ({ path }: UnnamedFile) => lockFile.test(path)
    await notes.noteUnnamed(files.filter((file) => !isLock(file)))
    await notes.noteMade()
    // They may have to fit one of the others.
    await notes.noteUnnamed(files.filter(isLock))
  }
  await notes.noteMade()
  command.hearOf?.([...notes.heard])
}

/**
 * Compares files with what they were, and notes whose each change is. What the command names is its own, but for the part that
 * others may have written. Of the rest, `#isLikely` judges by the rules of `revert.ts`. New files come last: by then it is
 * known what is gone, and a new one may be the only copy of that.
 */
class ChangeNotes {
  /** Files that the command has changed or deleted. */
  readonly heard = new Set<string>()
  readonly #around: Surroundings
  readonly #command: OpenCommand
  readonly #look = lookAround()
  /** Hardly anybody else can have deleted or moved anything meanwhile. */
  readonly #isQuick: boolean
  /** What wasn't there before the command. It has an `id` if the command names it and nobody else has written there. */
  readonly #made: (Pick<PerhapsChanged, 'path' | 'since'> & { readonly id?: number })[] = []
  /** Files that nobody has kept and that aren't where they were. What is new may be one of them. */
  readonly #gone = new Set<string>()
  /** Files of which others have written a part, with what they held when this command or somebody else went on there. */
  readonly #shared: PerhapsChanged[] = []
  /** What the host has found: new files, and what those held that were clean before the command. */
  #committed: ReadonlyMap<string, FormerFile['before']> = new Map()
  /** Files that were written together with many others. */
  #atOnce: ReadonlySet<string> = new Set()
  /** Something waits that a lock file may have to fit. */
  #hasUnclear = false
  #bytesLeft = 0

  constructor(around: Surroundings, command: OpenCommand) {
    this.#around = around
    this.#command = command
    this.#isQuick = !around.early && !around.hadCompany && !command.isLooking
  }

  async noteNamed(): Promise<void> {
    const { fileChanges } = this.#around
    const { since, turnID } = this.#command
    const theirs = this.#notedBeside().filter(
      (change) => change.begun > since.id && change.turnID !== turnID && change.whose !== 'unclear',
    )
    for (const file of this.#command.named) {
      const now = await this.#look(file.path)
      // What is new in a database at work stands in its log. Nobody can take that back.
      const log = await markOfLog(file.path, now)
      if (log && log !== file.log) fileChanges.leave(this.#command, file.path)
      if (hashOfFound(now) !== file.hash) this.#hear(file.path, now, true)
      const ofFile = theirs.filter(({ path }) => path === file.path)
      if (!file.large) this.#noteNamedFile(file, now, ofFile)
      else if (this.#isLoss(file.path, file.large, now)) this.#end(file.id, file.path, now)
      // Nothing is lost, so nothing is noted.
      else fileChanges.end(file.id, file.large.identity)
    }
  }

  /** `theirs` are changes that other turns have begun meanwhile. */
  #noteNamedFile({ id, isNew, path, ...former }: NamedFile, now: Found, theirs: readonly FileChange[]): void {
    const { early, fileChanges } = this.#around
    const seen = early?.get(path)
    const hash = hashOfFound(now)
    const { from, own } = ownPart(hash, seen, theirs)
    const isAsBefore = hash === former.hash && theirs.length === 0
    if ((own === hash && from === hash) || isAsBefore) {
      if (isNew) this.#made.push({ path, id })
      else this.#end(this.#joinParts(id, path), path, now)
      return
    }
    // A new file that others may have written on is unclear as a whole.
    const isUnclear = isNew && theirs.length === 0
    const contentOf = (hash: string) => (hash === seen?.hash && seen.content) || this.#stored(hash)
    if (isUnclear || from === undefined) this.#made.push({ path })
    else if (from !== hash) this.#shared.push({ path, before: contentOf(from) ?? notKept, isNamed: true })
    fileChanges.end(id, isUnclear || own === undefined ? undefined : (contentOf(own) ?? own))
  }

  /** What may have changed besides the named files, in any order. */
  async findUnnamed(): Promise<readonly UnnamedFile[]> {
    const { chat, copies } = this.#around
    const { findOthers, named, started, unnamed } = this.#command
    const [changed, found] = await Promise.all([copies.changed(unnamed), findOthers?.() ?? []])
    // What another chat only found unclear may be this one's.
    const isSure = ({ sessionID, whose }: FileChange) => chat.has(sessionID) || whose !== 'unclear'
    /** Of others only the name is told. */
    const isKnown = ({ after, before, isOpen }: FileChange) => isOpen || before !== after
    const known = this.#notedBeside().filter((change) => isSure(change) && isKnown(change))
    const noted = Map.groupBy(known, ({ path }) => path)
    this.#committed = new Map(found.map(({ before, path }) => [slashed(path), before]))
    const seen = new Set([...named, ...unnamed].map(({ path }) => path))
    const others = [...this.#committed.keys()].filter((path) => !seen.has(path))
    const files: readonly UnnamedFile[] = [
      ...changed.map((kept) => ({ path: kept.path, kept, noted: noted.get(kept.path) })),
      ...others.map((path) => ({ path, noted: noted.get(path) })),
    ]
    const old = files.flatMap(({ kept, path }) => {
      const wasThere = kept ? kept.isSure && kept.mark !== undefined : this.#committed.get(path) !== undefined
      return wasThere ? path : []
    })
    const groups = await writtenAtOnce(old, started)
    this.#atOnce = new Set(groups.filter(({ length }) => length >= many).flat())
    return files
  }

  /** What anybody has done meanwhile. What was taken back since is no work any more. */
  #notedBeside(): readonly FileChange[] {
    const isTakenBack = this.#around.findTakenBack()
    return this.#around.fileChanges.notedSince(this.#command.since).filter((change) => !isTakenBack(change))
  }

  async noteUnnamed(files: readonly UnnamedFile[]): Promise<void> {
    const { fileChanges } = this.#around
    const { since } = this.#command
    for (const { kept, noted, path } of files) {
      const committed = this.#committed.get(path)
      const before = kept ? (kept.copy ? await contentOfCopy(kept.copy) : kept.insteadOfHash) : committed
      const last = noted?.at(-1)
      // What was noted late may have happened before the command.
      const isSince = last && fileChanges.ofFile(last.turnID, path).at(-1)?.id === last.id
      if (isSince) await this.#noteAround(noted!, path, before, !kept)
      else if (!kept) await this.#noteOther(path, committed)
      else if (before) await this.#noteChange({ ...kept, before, since })
      else this.#made.push({ path, since })
    }
    for (const file of this.#shared.splice(0)) {
      const isCommitted = typeof this.#committed.get(file.path) === 'object'
      await this.#noteChange({ ...file, isCommitted })
    }
  }

  /**
   * Two commands of one answer may change the same file. Whichever ends last notes the whole, and the other one's part goes.
   * Gives the id of the change that stands for both.
   */
  #joinParts(id: number | undefined, path: string): number | undefined {
    const { fileChanges } = this.#around
    const { since, turnID } = this.#command
    const isPart = (change: FileChange) =>
      (change.begun > since.id || since.open.includes(change.id)) && !change.isOpen && change.whose !== 'unclear'
    const [first, ...others] = fileChanges.ofFile(turnID, path).filter((change) => change.id === id || isPart(change))
    fileChanges.forget(others)
    return first?.id
  }

  /** Of a file that others have noted, what happened ahead of that and after it may still be this command's. */
  async #noteAround(
    noted: readonly FileChange[],
    path: string,
    before: Held | undefined,
    isCommitted: boolean,
  ): Promise<void> {
    const { since } = this.#command
    const [first, last] = [noted[0]!, noted.at(-1)!]
    if (first.begun > since.id && typeof before !== 'string' && first.before !== (before && hashOfHeld(before))) {
      this.#leave(path, { before, after: first.before, isCommitted, since })
    }
    if (last.isOpen) return
    const now = hashOfFound(await this.#look(path))
    // Only the hash of what it has left is known.
    if (last.whose === 'unclear') this.#around.fileChanges.goOn(last, now)
    // Somebody has brought back what others had changed.
    else if (before && hashOfHeld(before) === now) return
    else if (last.after === undefined) this.#made.push({ path })
    else this.#shared.push({ path, before: this.#stored(last.after) ?? notKept })
  }

  #stored(hash: string): Held | undefined {
    if (hash.startsWith(linkTo)) return hash
    const data = this.#around.fileChanges.content(hash)
    return data && { data, mode: usualMode }
  }

  /** Of a file that wasn't looked at before the command, or only by git. */
  async #noteOther(path: string, before: FormerFile['before']): Promise<void> {
    const { since } = this.#command
    if (await isPartOfDatabase(path)) return
    if (!before) this.#made.push({ path, since })
    else if (before !== 'not covered') await this.#noteChange({ path, before, isCommitted: true, since })
    else {
      const now = await this.#look(path)
      if (!now) return this.#noteChange({ path, before: notKept, since })
      this.#hear(path, now, false)
      this.#around.fileChanges.leave(this.#command, path)
    }
  }

  async #noteChange(file: PerhapsChanged): Promise<void> {
    const { before, isCommitted = false, isNamed = false, path, since, size = Infinity } = file
    const { fileChanges } = this.#around
    const now = await this.#look(path)
    const held = hashOfHeld(before)
    const after = hashOfFound(now)
    const last = fileChanges.ofFile(this.#command.turnID, path).at(-1)
    // It only may have changed, or a command beside this one has seen the same change.
    if (held === after || (last?.before === held && last.after === after)) return
    if (held.startsWith(notKept) && !this.#isLoss(path, { identity: held, size }, now)) return
    const isOfGit = !isNamed && this.#command.isOfGit?.(path) === true
    const isLikely = !isOfGit && (isGone(now) ? this.#isQuick : await this.#isLikely(path))
    const isLog = this.#command.isMadeAnew?.(path) === true
    const whose = whoseChange({ before, now, isCommitted, isLikely, isLog, isNamed })
    if (whose === 'none') return
    this.#hear(path, now, isNamed)
    // What only git may give back counts as not kept, so it is named.
    const former = isOfGit && isCommitted ? notKept : before
    if (whose === 'unclear') this.#leave(path, { before: former, after, isCommitted, since })
    if (whose === 'own') {
      const id = fileChanges.begin(this.#command, path, before, { whose, isCommitted, since })
      // To store two large contents at once would hold everything else up.
      await nextTurn()
      this.#end(id, path, now)
    }
  }

  /** Whether what the command doesn't name is its work all the same. */
  async #isLikely(path: string): Promise<boolean> {
    const { hadCompany, isSpokenOf } = this.#around
    if (lockFile.test(path) && !this.#hasUnclear && !hadCompany) return true
    return this.#isQuick && (this.#atOnce.has(path) || (await isSpokenOf(path)))
  }

  async noteMade(): Promise<void> {
    const { fileChanges } = this.#around
    for (const { id, path, since } of this.#made.splice(0)) {
      const now = await this.#look(path)
      const isNamed = id !== undefined
      if (now === undefined || (isNamed && now === 'folder')) {
        fileChanges.end(id, undefined)
        continue
      }
      const isOfGit = !isNamed && this.#command.isOfGit?.(path) === true
      this.#hear(path, now, isNamed)
      const isMoved = isFile(now) && this.#gone.has(now.identity)
      const isOwn = isNamed || (!isOfGit && (await this.#isLikely(path)))
      const mayGo = !isOfGit && (isMoved || this.#mayGo(now))
      if (isOwn && mayGo) {
        const change = isNamed
          ? this.#joinParts(id, path)
          : fileChanges.begin(this.#command, path, undefined, { whose: 'own', since })
        if (isMoved) fileChanges.end(change, now.identity)
        else this.#end(change, path, now)
      } else {
        fileChanges.end(id, undefined)
        const after = isMoved ? now.identity : hashOfFound(now)
        this.#leave(path, mayGo ? { after, since } : undefined)
      }
    }
  }

  #leave(path: string, change: UnclearChange | undefined): void {
    const { isMadeAnew, isNobodys } = this.#command
    if (isNobodys?.(path)) return
    this.#around.fileChanges.leave(this.#command, path, change)
    if (!isMadeAnew?.(path)) this.#hasUnclear = true
  }

  /** What happens while a command looks isn't its work, and of links nobody needs to hear. */
  #hear(path: string, now: Found, isNamed: boolean): void {
    const { isLooking, isNobodys, isOfGit } = this.#command
    if (!isFile(now) && !isLarge(now) && !isGone(now)) return
    if (isNamed || !(isLooking || isNobodys?.(path) || isOfGit?.(path))) this.heard.add(path)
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
    const isMadeAnew = this.#command.isMadeAnew?.(path) === true
    if (now === undefined) {
      this.#gone.add(identity)
      return !isMadeAnew
    }
    const isSame = typeof now === 'object' && 'identity' in now && now.identity === identity
    // What has only grown, as a log does, has lost nothing.
    return !isSame && !(isMadeAnew && sizeOfFound(now) > size)
  }

  #end(id: number | undefined, path: string, now: Found): void {
    if (isFile(now)) this.#bytesLeft += now.data.length
    this.#around.fileChanges.end(id, this.#bytesLeft > mostLeft ? hashOfFound(now) : inJournal(now))
    if (isFile(now)) writeOutInTurn(path)
  }
}
