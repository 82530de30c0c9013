import { setImmediate as nextTurn } from 'node:timers/promises'
import { Effect } from 'effect'
import type { KeptFiles } from '../contract/plugin.ts'
import type { FileJournal } from '../parts.ts'
import { storePromise } from '../store/database.ts'
import type { EngineStore } from '../store/store.ts'
import { slashed } from '../tools/resolve-links.ts'
import { databaseBeside, find, findNow, isFile, isLink, markAt } from './found-file.ts'
import { makeKeptCopies, removeLeftCopies } from './kept-copies.ts'
import { insteadOfHash, noteChanges, type OpenCommand } from './note-changes.ts'

export function makeFileJournal({ store }: { store: EngineStore }): FileJournal {
  const { fileChanges, sessions, shrink } = store
  const copies = makeKeptCopies()
  /** How many commands are at work on a file that they name. */
  const inWork = new Map<string, number>()
  let hasUnused = false

  const turnOf = (sessionID: string) => {
    hasUnused = fileChanges.forgetOldTurns(sessionID) || hasUnused
    return fileChanges.currentTurn(sessionID)
  }

  async function begin(sessionID: string, keeps: KeptFiles): Promise<OpenCommand | undefined> {
    const turnID = turnOf(sessionID)
    if (!turnID) return
    const paths = new Set(keeps.paths.map(slashed))
    const begun: OpenCommand['begun'][number][] = []
    const watched: OpenCommand['watched'][number][] = []
    for (const path of paths) {
      const before = await find(path)
      if (before === undefined || isFile(before) || isLink(before)) {
        const held = isLink(before) ? insteadOfHash(before) : before
        begun.push({ path, id: fileChanges.begin(sessionID, turnID, path, held), isNew: !before })
      } else watched.push({ path, mark: await markAt(path) })
    }
    const others = new Set(keeps.unnamed?.map(slashed)).difference(paths)
    // A database comes back whole or not at all.
    const unnamed = [...others].filter((path) => !others.has(databaseBeside(path) ?? ''))
    const { files, isWhole } = await copies.take(unnamed)
    for (const path of paths) inWork.set(path, (inWork.get(path) ?? 0) + 1)
    return {
      sessionID,
      turnID,
      started: Date.now(),
      since: fileChanges.newest(),
      begun,
      watched,
      unnamed: files,
      findOthers: keeps.findOthers,
      isCopying: keeps.isCopying,
      isPartial: keeps.isPartial === true || !isWhole,
    }
  }

  async function end(command: OpenCommand): Promise<void> {
    const undone = sessions.stagedRevert(command.sessionID)
    try {
      // What it finds now is no work of the turn, which may still be put back.
      if (undone && undone.messageID <= command.turnID) return
      await noteChanges({ copies, fileChanges, isInWork: (path) => inWork.has(path) }, command)
    } finally {
      for (const { path } of [...command.begun, ...command.watched]) {
        const commands = inWork.get(path)! - 1
        if (commands > 0) inWork.set(path, commands)
        else inWork.delete(path)
      }
      await copies.release(command.unnamed)
    }
    if (hasUnused) await deleteUnused()
  }

  /** One by one: at once, they would hold everything else up. */
  async function deleteUnused(): Promise<void> {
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
        (command) => (command ? storePromise(() => end(command)) : Effect.void),
      ),
    around({ sessionID }, given, change) {
      const turnID = turnOf(sessionID)
      if (!turnID) return change()
      const files = given.map(slashed).map((path) => {
        const before = findNow(path)
        const isKept = before === undefined || isFile(before)
        return { path, isKept, id: isKept ? fileChanges.begin(sessionID, turnID, path, before) : undefined }
      })
      try {
        const result = change()
        for (const { isKept, path } of files) if (!isKept) fileChanges.leave(sessionID, turnID, path)
        return result
      } finally {
        for (const { id, isKept, path } of files) {
          const now = isKept ? findNow(path) : undefined
          if (isKept) fileChanges.end(id, isFile(now) ? now.data : undefined)
        }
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
