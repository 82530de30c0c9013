import { readFileSync, statSync } from 'node:fs'
import { Effect } from 'effect'
import type { FileJournal } from '../parts.ts'
import { storeOp } from '../store/database.ts'
import type { ChangingFile, FileContent } from '../store/file-changes.ts'
import type { EngineStore } from '../store/store.ts'

/** In bytes. Larger files aren't kept, and so not restored. */
const largestFile = 10 * 1024 ** 2
/** In bytes, of all that one change leaves. To store more would hold everything else up. */
const mostLeft = 3 * largestFile
/** Some file systems note times in steps of 2 s. */
const clockStepMs = 2000

export function makeFileJournal({ store: { fileChanges, write } }: { store: EngineStore }): FileJournal {
  const keep: FileJournal['keep'] = ({ sessionID }, { paths, isWhole }) => {
    const turnID = fileChanges.currentTurn(sessionID)
    if (!turnID || paths.length === 0) return () => {}
    const started = Date.now()
    const covered: ChangingFile[] = []
    const others: { path: string; mark: string | undefined }[] = []
    for (const path of paths) {
      const before = contentOf(path)
      if (before === 'not covered') others.push({ path, mark: markOf(path) })
      else covered.push({ path, before })
    }
    const ids = fileChanges.begin(sessionID, turnID, covered)
    const begun = covered.map(({ before, path }, index) => ({ path, id: ids[index]!, isNew: before === undefined }))

    return () => {
      const changed = others.filter(({ path, mark }) => markOf(path) !== mark)
      const isAllKept = isWhole && changed.every(({ path }) => markOf(path))
      // What is older than the change was moved to its place.
      const mayGo = ({ writtenAt }: FoundFile) => isAllKept && writtenAt > started - clockStepMs
      let room = mostLeft
      write(() => {
        for (const { path } of changed) fileChanges.name(sessionID, turnID, path)
        for (const { id, isNew, path } of begun) {
          const after = markOf(path) === folderMark ? undefined : contentOf(path, room)
          if (after === 'not covered' || (isNew && after && !mayGo(after))) continue
          room -= after?.data.length ?? 0
          fileChanges.end(id, after?.data)
        }
      })
    }
  }

  return {
    keep,
    around(call, paths, change) {
      const noteChange = keep(call, { paths, isWhole: true })
      try {
        return change()
      } finally {
        noteChange()
      }
    },
    forgetOld: Effect.gen(function* () {
      for (const hash of yield* storeOp(fileChanges.forgetOld)) {
        yield* Effect.yieldNow
        yield* storeOp(() => fileChanges.deleteUnused(hash))
      }
    }).pipe(Effect.catch((error) => Effect.logError('Old changes of files could not be forgotten.', error))),
  }
}

interface FoundFile extends FileContent {
  readonly writtenAt: number
}

/** Undefined when there is no file. */
export function contentOf(path: string, room = largestFile): FoundFile | undefined | 'not covered' {
  try {
    const stats = statSync(path)
    // To read a pipe may take for ever.
    const isCovered = stats.isFile() && stats.size <= Math.min(room, largestFile)
    return isCovered ? { data: readFileSync(path), mode: stats.mode, writtenAt: stats.mtimeMs } : 'not covered'
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? undefined : 'not covered'
  }
}

const folderMark = 'folder'

/** Another one when something else stands at the path, or the file was written to. Undefined when nothing is there. */
function markOf(path: string): string | undefined {
  try {
    const stats = statSync(path, { throwIfNoEntry: false })
    return stats?.isDirectory() ? folderMark : stats && `${stats.ino} ${stats.size} ${stats.mtimeMs}`
  } catch (error) {
    return (error as NodeJS.ErrnoException).code
  }
}
