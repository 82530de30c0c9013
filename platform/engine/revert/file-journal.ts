import { readFile, realpath, stat } from 'node:fs/promises'
import { Effect } from 'effect'
import type { FileJournal } from '../parts.ts'
import { type FileContent, hashOf } from '../store/file-changes.ts'
import type { EngineStore } from '../store/store.ts'

/** Larger files aren't kept, and so not restored. */
const largestFile = 10 * 1024 * 1024

export function makeFileJournal({ store: { fileChanges } }: { store: EngineStore }): FileJournal {
  /** Keeps what a file holds before its first change in a turn. Gives its real path, or nothing when it isn't covered. */
  const keep = async (sessionID: string, turnID: string, given: string): Promise<string | undefined> => {
    const path = await realpath(given).catch(() => given)
    if (fileChanges.has(turnID, path)) return path
    const before = await contentOf(path)
    if (before === 'not covered') return undefined
    fileChanges.add(sessionID, turnID, path, before)
    return path
  }

  return {
    around: ({ sessionID }, paths, change) =>
      Effect.gen(function* () {
        const turnID = fileChanges.currentTurn(sessionID)
        if (!turnID) return yield* change
        const kept = yield* Effect.promise(() => Promise.all(paths.map((path) => keep(sessionID, turnID, path))))
        const noteResult = Effect.promise(async () => {
          for (const path of kept) if (path) fileChanges.setAfter(turnID, path, await fileHash(path))
        })
        return yield* Effect.ensuring(change, noteResult)
      }),
  }
}

/** Undefined when there is no file. */
export const fileHash = (path: string): Promise<string | undefined> => readFile(path).then(hashOf, () => undefined)

async function contentOf(path: string): Promise<FileContent | undefined | 'not covered'> {
  try {
    const stats = await stat(path)
    // To read a pipe may take for ever.
    const isCovered = stats.isFile() && stats.size <= largestFile
    return isCovered ? { data: await readFile(path), mode: stats.mode } : 'not covered'
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? undefined : 'not covered'
  }
}
