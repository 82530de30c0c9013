import type { FileChange, Moment } from '../store/file-changes.ts'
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

/**
 * Whether "Undo" has taken a change back since a moment, in any chat, so that it may still come again. What it has left alone
 * stands, and so does what waits for the second press.
 */
export function takenBackSince(store: EngineStore, moment: Moment): (change: FileChange) => boolean {
  const ids = new Set<number>()
  for (const sessionID of store.sessions.withStagedRevert()) {
    const staged = store.sessions.stagedRevert(sessionID)!
    if (staged.newestChange < moment.id) continue
    const stands = isIn([...staged.skippedFiles, ...staged.unclearFiles, ...staged.wantedFiles])
    for (const { id, path } of changesOf(store, sessionID, staged)) {
      if (id <= staged.newestChange && !stands(path)) ids.add(id)
    }
  }
  return ({ id }) => ids.has(id)
}

export function isIn(paths: readonly string[]): (path: string) => boolean {
  const all = new Set(paths)
  return (path) => all.has(path)
}
