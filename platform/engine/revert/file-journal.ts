import { readFileSync, statSync } from 'node:fs'
import type { FileJournal } from '../parts.ts'
import type { FileContent } from '../store/file-changes.ts'
import type { EngineStore } from '../store/store.ts'

/** Larger files aren't kept, and so not restored. */
const largestFile = 10 * 1024 * 1024

export function makeFileJournal({ store: { fileChanges } }: { store: EngineStore }): FileJournal {
  return {
    around({ sessionID }, paths, change) {
      const turnID = fileChanges.currentTurn(sessionID)
      if (!turnID) return change()
      const begun = paths.flatMap((path) => {
        const before = contentOf(path)
        return before === 'not covered' ? [] : [{ path, id: fileChanges.begin(sessionID, turnID, path, before) }]
      })
      try {
        return change()
      } finally {
        for (const { id, path } of begun) {
          const after = contentOf(path)
          if (after !== 'not covered') fileChanges.end(id, after?.data)
        }
      }
    },
  }
}

/** Undefined when there is no file. */
export function contentOf(path: string): FileContent | undefined | 'not covered' {
  try {
    const stats = statSync(path)
    // To read a pipe may take for ever.
    const isCovered = stats.isFile() && stats.size <= largestFile
    return isCovered ? { data: readFileSync(path), mode: stats.mode } : 'not covered'
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? undefined : 'not covered'
  }
}
