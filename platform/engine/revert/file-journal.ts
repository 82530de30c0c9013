import { readFileSync, statSync } from 'node:fs'
import { Effect } from 'effect'
import type { KeptFiles } from '../contract/plugin.ts'
import type { FileJournal } from '../parts.ts'
import { storeOp } from '../store/database.ts'
import type { ChangingFile, FileContent } from '../store/file-changes.ts'
import type { EngineStore } from '../store/store.ts'

/** In bytes. Larger files aren't kept, and so not restored. */
const largestFile = 10 * 1024 ** 2
/** In bytes, of all that one change leaves. */
const mostLeft = 3 * largestFile
/** To store more at once would hold everything else up. */
const mostAtOnce = { files: 50, bytes: 512 * 1024 }
/** Some file systems note times in steps of 2 s. */
const clockStepMs = 2000

export function makeFileJournal({ store: { fileChanges, write } }: { store: EngineStore }): FileJournal {
  const keep: FileJournal['keep'] = Effect.fnUntraced(function* ({ sessionID }, { paths, isWhole, unkeptPaths = [] }) {
    const turnID = fileChanges.currentTurn(sessionID)
    if (!turnID) return Effect.void
    const gone = fileChanges.deleted(sessionID).filter((path) => !markOf(path))
    const others = unkeptPaths.map((path) => ({ path, mark: markOf(path) }))
    const change: OpenChange = { sessionID, turnID, paths, isWhole, started: Date.now(), gone, begun: [], others }
    yield* noteBefore(change)
    return noteAfter(change)
  })

  const noteBefore = Effect.fnUntraced(function* (change: OpenChange) {
    for (const portion of inPortions(change.paths.map((path) => ({ path })))) {
      const covered: ChangingFile[] = []
      for (const { content, path } of portion) {
        if (content === 'not covered') change.others.push({ path, mark: markOf(path) })
        else covered.push({ path, before: content })
      }
      yield* storeOp(() => begin(change, covered))
      yield* Effect.yieldNow
    }
  })

  const begin = ({ begun, sessionID, turnID }: OpenChange, files: readonly ChangingFile[]) => {
    if (files.length === 0) return
    const ids = fileChanges.begin(sessionID, turnID, files)
    begun.push(...files.map(({ before, path }, index) => ({ path, id: ids[index]!, isNew: before === undefined })))
  }

  const noteAfter = Effect.fnUntraced(function* (change: OpenChange) {
    const { begun, gone, isWhole, others, paths, sessionID, started, turnID } = change
    const changed = others.filter(({ path, mark }) => markOf(path) !== mark)
    for (const { path } of changed) yield* storeOp(() => fileChanges.name(sessionID, turnID, path))
    const again = gone.filter((path) => !paths.includes(path) && markOf(path))
    const madeAnew = again.map((path) => ({ path, before: undefined }))
    yield* storeOp(() => begin(change, madeAnew))
    const isAllKept = isWhole && changed.every(({ path }) => markOf(path))
    // What is older than the change was moved to its place.
    const mayGo = ({ data, writtenAt }: FoundFile, path: string) =>
      (isAllKept && writtenAt > started - clockStepMs) || (gone.includes(path) && fileChanges.isKept(turnID, data))
    let left = 0
    for (const portion of inPortions(begun)) {
      left += sizeOf(portion)
      if (left > mostLeft) return
      const end = () => {
        for (const { content, id, isNew, path } of portion) {
          const after = markOf(path) === folderMark ? undefined : content
          if (after === 'not covered' || (isNew && after && !mayGo(after, path))) continue
          fileChanges.end(id, after?.data)
        }
      }
      yield* storeOp(() => write(end))
      yield* Effect.yieldNow
    }
  })

  return {
    keep,
    around(call, paths, change) {
      const noteChanges = Effect.runSync(keep(call, { paths, isWhole: true }))
      try {
        return change()
      } finally {
        Effect.runSync(noteChanges)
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

/** A change on its way, from before it to after it. */
interface OpenChange extends Omit<KeptFiles, 'unkeptPaths'> {
  readonly sessionID: string
  readonly turnID: string
  readonly started: number
  /** Deleted before. A later command may make such a file anew without naming it, as one that sets up a database. */
  readonly gone: readonly string[]
  readonly begun: { readonly path: string; readonly id: number; readonly isNew: boolean }[]
  /** Files that aren't covered, as they were. */
  readonly others: { readonly path: string; readonly mark: string | undefined }[]
}

interface FoundFile extends FileContent {
  readonly writtenAt: number
}

type Found = FoundFile | undefined | 'not covered'

/** Reads the files, but only as far as somebody asks for them. */
function* inPortions<A extends { readonly path: string }>(files: readonly A[]): Generator<(A & { content: Found })[]> {
  let portion: (A & { content: Found })[] = []
  for (const file of files) {
    portion.push({ ...file, content: contentOf(file.path) })
    if (portion.length < mostAtOnce.files && sizeOf(portion) < mostAtOnce.bytes) continue
    yield portion
    portion = []
  }
  yield portion
}

const sizeOf = (files: readonly { readonly content: Found }[]) =>
  files.reduce((sum, { content }) => sum + (typeof content === 'object' ? content.data.length : 0), 0)

/** Undefined when there is no file. */
export function contentOf(path: string): Found {
  try {
    const stats = statSync(path)
    // To read a pipe may take for ever.
    const isCovered = stats.isFile() && stats.size <= largestFile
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
