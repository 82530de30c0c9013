import type { FileChange } from '../store/file-changes.ts'
import type { StagedRevert } from '../store/sessions.ts'
import type { EngineStore } from '../store/store.ts'
import { leadBack } from './lead-files.ts'

/** What the turns did to files, if that is to be taken back, too. */
export const changesOf = (
  { fileChanges }: EngineStore,
  sessionID: string,
  { files, messageID }: Pick<StagedRevert, 'files' | 'messageID'>,
): readonly FileChange[] => (files ? fileChanges.since(sessionID, messageID) : [])

export function isIn(paths: readonly string[]): (path: string) => boolean {
  const all = new Set(paths)
  return (path) => all.has(path)
}

/**
 * Tries again what a chat has left alone when it took back a turn: somebody may have taken away meanwhile what was in the way.
 * Gives what is still left.
 */
export async function retryLeft(
  store: EngineStore,
  sessionID: string,
  among: (path: string) => boolean = () => true,
): Promise<readonly string[]> {
  const staged = store.sessions.stagedRevert(sessionID)
  if (!staged) return []
  const { skippedFiles, unclearFiles, wholeFiles } = staged
  const again = skippedFiles.filter(among)
  if (again.length === 0) return skippedFiles
  const isLed = isIn(again)
  const isLeft = isIn([...skippedFiles, ...unclearFiles])
  const changes = changesOf(store, sessionID, staged)
  const left = await leadBack(
    { store: store.fileChanges, changes, isLed, isWhole: isIn(wholeFiles) },
    (path) => !isLeft(path),
  )
  const isStillLeft = isIn(left.skippedFiles)
  const stillLeft = skippedFiles.filter((path) => !isLed(path) || isStillLeft(path))
  store.sessions.stageRevert(sessionID, {
    ...staged,
    skippedFiles: stillLeft,
    unclearFiles: [...unclearFiles, ...left.unclearFiles],
  })
  return stillLeft
}

/** The same for other chats, but only of files that have just changed: theirs must not change without a word. */
export async function retryOthers(store: EngineStore, sessionID: string, changed: ReadonlySet<string>): Promise<void> {
  for (const other of store.sessions.withStagedRevert()) {
    if (other !== sessionID) await retryLeft(store, other, (path) => changed.has(path))
  }
}
