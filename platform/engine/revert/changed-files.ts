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

/** What an "Undo" is to take back: what its turns did to files, and what it has taken over of those that were undone before. */
export function changesOf(
  store: EngineStore,
  sessionID: string,
  { files, later, messageID }: Pick<StagedRevert, 'files' | 'later' | 'messageID'>,
  ofLater?: readonly FileChange[],
): readonly FileChange[] {
  const own = files ? store.fileChanges.ofTurnsSince(sessionID, messageID, later?.messageID) : []
  if (!later?.takenOver?.length) return own
  const isTakenOver = isIn(later.takenOver)
  const others = (ofLater ?? changesOf(store, sessionID, later)).filter(({ path }) => isTakenOver(path))
  return [...own, ...others].toSorted((a, b) => a.begun - b.begun || a.id - b.id)
}

/** All that is undone in a chat, the last "Undo" first, with the changes of each. */
export function undoneIn(store: EngineStore, sessionID: string) {
  const all: StagedRevert[] = []
  for (let staged = store.sessions.stagedRevert(sessionID); staged; staged = staged.later) all.unshift(staged)
  const undone: { readonly staged: StagedRevert; readonly changes: readonly FileChange[] }[] = []
  for (const staged of all) {
    undone.unshift({ staged, changes: changesOf(store, sessionID, staged, undone[0]?.changes) })
  }
  return undone
}

/**
 * Whether "Undo" has taken a change back since a moment, in any chat, so that it may still come again. What it has left alone
 * stands, and so does what waits for the second press.
 */
export function takenBackSince(store: EngineStore, moment: Moment): (change: FileChange) => boolean {
  const ids = new Set<number>()
  for (const sessionID of store.sessions.withStagedRevert()) {
    if (store.sessions.stagedRevert(sessionID)!.newestChange < moment.id) continue
    for (const { changes, staged } of undoneIn(store, sessionID)) {
      if (staged.newestChange < moment.id) break
      const stands = isIn([...staged.skippedFiles, ...staged.unclearFiles, ...staged.wantedFiles])
      for (const { id, path } of changes) if (id <= staged.newestChange && !stands(path)) ids.add(id)
    }
  }
  return ({ id }) => ids.has(id)
}

export function isIn(paths: readonly string[]): (path: string) => boolean {
  const all = new Set(paths)
  return (path) => all.has(path)
}
