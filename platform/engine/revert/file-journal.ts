/*
 * Records in the store what stood at paths before a change and what stands there after it.
 * Commands go through `keep`: `begin` notes the named paths and copies unnamed ones, and the
 * function it gives back leads to `end`, which has the changes noted. Changes made at once go
 * through `around`, with both looks in one synchronous call. Either way needs a current turn;
 * without one the work goes on unrecorded. Commands of one chat note their changes one after the
 * other.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { Effect } from 'effect'
import type { EngineDefinition } from '../contract/engine.ts'
import type { KeptFiles } from '../contract/plugin.ts'
import type { FileJournal } from '../parts.ts'
import { storePromise } from '../store/database.ts'
import type { Turn } from '../store/file-changes.ts'
import type { EngineStore } from '../store/store.ts'
import { slashed } from '../tools/resolve-links.ts'
import { takenBackSince } from './changed-files.ts'
import { type Company, makeCompany } from './company.ts'
import { type EarlyLook, lookEarly } from './early-look.ts'
import { find, findNow, hashOfFound, inJournal, isLarge, isPartOfDatabase, markOfLog } from './found-file.ts'
import { makeKeptCopies, removeLeftCopies } from './kept-copies.ts'
import { type NamedFile, noteChanges, type OpenCommand } from './note-changes.ts'
import { spokenOf } from './spoken-of.ts'

/** Whatever changes during a longer command may be the work of somebody else. */
const longestOwnMs = 2000

interface Needs {
  readonly store: EngineStore
  /**
   * Calls the given look once a command counts as long. The default timer doesn't keep the process
   * alive.
   */
  readonly whenLong?: EngineDefinition['whenLong']
}

/** What is known of a command while it runs. */
interface Watched {
  readonly command: OpenCommand
  readonly company: Company | undefined
  early?: Promise<EarlyLook>
  /**
   * Set first thing in `end`, so that a timer firing later starts no early look.
   */
  hasEnded: boolean
}

/** Notes what commands and the tools for files change, so that "Undo" can take it back. */
export function makeFileJournal({
  store,
  whenLong = (look) => void setTimeout(look, longestOwnMs).unref(),
}: Needs): FileJournal {
  const { fileChanges, sessions, shrink } = store
  const copies = makeKeptCopies()
  const meet = makeCompany()
  /** The last that notes its changes, by chat. */
  const noting = new Map<string, Promise<void>>()
  let hasUnused = false

  const turnOf = (sessionID: string): Turn | undefined => {
    // The call stands first: after `||` it would be skipped while `hasUnused` is true, and old
    // turns would stay.
    hasUnused = fileChanges.forgetOldTurns(sessionID) || hasUnused
    const turnID = fileChanges.currentTurn(sessionID)
    return turnID === undefined ? undefined : { sessionID, turnID }
  }

  async function begin(sessionID: string, keeps: KeptFiles): Promise<Watched | undefined> {
    const turn = turnOf(sessionID)
    if (!turn) return
    const { directory } = sessions.get(sessionID)!.location
    const company = keeps.unnamed && meet(sessions.chatOf(sessionID), slashed(directory))
    try {
      const watched: Watched = { command: await open(turn, keeps), company, hasEnded: false }
      whenLong(async () => {
        if (!watched.hasEnded) watched.early = lookEarly(watched.command.named.map(({ path }) => path))
        // The end of the command hears of a failure.
        await watched.early?.catch(() => {})
      })
      return watched
    } catch (error) {
      // No `Watched` reaches `end` when opening fails, so the company has to end here.
      company?.end()
      throw error
    }
  }

  async function open(
    turn: Turn,
    { isPartial = false, paths, unnamed = [], ...traits }: KeptFiles,
  ): Promise<OpenCommand> {
    const places = new Set(paths.map(slashed))
    const named: NamedFile[] = []
    for (const path of places) {
      const before = await find(path)
      // 'own' is for a path where nothing stood. A folder counts as 'named', though the journal
      // gets undefined for it as for an empty place.
      const id = fileChanges.begin(turn, path, inJournal(before), { whose: before ? 'named' : 'own' })
      const log = await markOfLog(path, before)
      named.push({
        path,
        id,
        isNew: !before,
        hash: hashOfFound(before),
        log,
        ...(isLarge(before) && { large: before }),
      })
    }
    const others: string[] = []
    for (const path of new Set(unnamed.map(slashed)).difference(places)) {
      // While something stands at `app.db`, `app.db-wal` is left out.
      if (!(await isPartOfDatabase(path))) others.push(path)
    }
    // When time runs out, `files` may lack some paths, and the command is marked as partial even
    // if the caller didn't say so.
    const { files, isWhole } = await copies.take(others)
    return {
      ...turn,
      ...traits,
      started: Date.now(),
      since: fileChanges.now(),
      named,
      unnamed: files,
      isPartial: isPartial || !isWhole,
    }
  }

  async function end(watched: Watched, wasServer: boolean): Promise<void> {
    const { command, company } = watched
    watched.hasEnded = true
    const undone = sessions.stagedRevert(command.sessionID)
    try {
      // What it finds now is no work of the turn, which may still be put back.
      if (undone && undone.messageID <= command.turnID) return
      const chat = sessions.chatOf(command.sessionID)
      const surroundings = {
        copies,
        fileChanges,
        chat: new Set(sessions.family(chat)),
        early: await watched.early,
        hadCompany: company?.hasMetOthers() ?? false,
        isSpokenOf: spokenOf(store, command),
        findTakenBack: () => takenBackSince(store, command.since),
      }
      await inTurn(chat, () => {
        // Only others still have to keep its changes apart.
        fileChanges.release(command.since)
        return noteChanges(surroundings, command, wasServer)
      })
    } finally {
      // The early return and a failure get here too, perhaps before the release above was reached.
      // The copies go last, since noting is handed them.
      fileChanges.release(command.since)
      company?.end()
      await copies.release(command.unnamed)
    }
    // The early return and a failure skip this; `hasUnused` then stays true for a later command.
    if (hasUnused) await deleteUnused()
  }

  /** Each goes by what those before it have noted. */
  async function inTurn(chat: string, note: () => Promise<void>): Promise<void> {
    const before = noting.get(chat)
    // `note` runs whether the one before it succeeded or failed, so one failure doesn't stop the
    // queue.
    const work = before ? before.then(note, note) : note()
    noting.set(chat, work)
    try {
      await work
    } finally {
      // With A, B and C queued, A finds C's work here and leaves it; C, as the last, removes the
      // entry.
      if (noting.get(chat) === work) noting.delete(chat)
    }
  }

  /** One by one: at once, they would hold everything else up. */
  async function deleteUnused(): Promise<void> {
    // Cleared before the first pause, so that a turn forgotten meanwhile can set it again.
    hasUnused = false
    for (const hash of fileChanges.unused()) {
      fileChanges.deleteUnused(hash)
      await nextTurn()
    }
  }

  return {
    keep: ({ sessionID }, keeps) =>
      Effect.map(
        storePromise(() => begin(sessionID, keeps)),
        (command) =>
          (wasServer = false) =>
            command ? storePromise(() => end(command, wasServer)) : Effect.void,
      ),
    around({ sessionID }, given, change) {
      const turn = turnOf(sessionID)
      if (!turn) return change()
      const begun = given.map(slashed).map((path) => {
        return { path, id: fileChanges.begin(turn, path, inJournal(findNow(path))) }
      })
      try {
        return change()
      } finally {
        // Runs also when `change` throws, as it may have written something by then. What it does
        // after returning, as in a promise, isn't seen.
        for (const { id, path } of begun) fileChanges.end(id, inJournal(findNow(path)))
      }
    },
    forgetOld: storePromise(async () => {
      await removeLeftCopies()
      fileChanges.forgetOld()
      await deleteUnused()
      while (shrink()) await nextTurn()
    }).pipe(Effect.catch((error) => Effect.logError('Old changes of files could not be forgotten.', error))),
  }
}
