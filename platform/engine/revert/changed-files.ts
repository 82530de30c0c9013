import type { FileChange } from '../store/file-changes.ts'
import type { StagedRevert } from '../store/sessions.ts'
import type { EngineStore } from '../store/store.ts'

/** All changes of one file, oldest first. */
export interface ChangedFile {
  readonly path: string
  readonly changes: readonly FileChange[]
}

export const filesOf = (changes: readonly FileChange[]): readonly ChangedFile[] =>
  [...Map.groupBy(changes, ({ path }) => path)].map(([path, changes]) => ({ path, changes }))

/** What the turns from a message on did to files, if that is to be taken back, too. */
export const changesOf = (
  { fileChanges }: EngineStore,
  sessionID: string,
  { files, messageID }: Pick<StagedRevert, 'files' | 'messageID'>,
): readonly FileChange[] => (files ? fileChanges.ofTurnsSince(sessionID, messageID) : [])

export function isIn(paths: readonly string[]): (path: string) => boolean {
  const all = new Set(paths)
  return (path) => all.has(path)
}
