import type { FileChange } from '../store/file-changes.ts'
import type { StagedRevert } from '../store/sessions.ts'
import type { EngineStore } from '../store/store.ts'
import { changesOf, filesOf, isIn } from './changed-files.ts'
import { find, hashOfFound } from './found-file.ts'
import { leadBack } from './lead-files.ts'

/**
 * Tries again what a chat has left alone when it took back a turn: somebody may have taken away meanwhile what was in the way.
 * Gives what is still left.
 */
export async function retryLeft(store: EngineStore, sessionID: string): Promise<readonly string[]> {
  const staged = store.sessions.stagedRevert(sessionID)
  return staged ? leadAgain(store, sessionID, staged, staged.skippedFiles) : []
}

/**
 * The same for other chats, but only of files that have just changed: theirs must not change without a word. What they had
 * taken back has come again if these changes had been made before that. Else a person may have typed the same.
 */
export async function retryOthers(
  store: EngineStore,
  sessionID: string,
  changes: readonly FileChange[],
  isBack: (path: string) => boolean,
): Promise<void> {
  const takenBack = changes.filter(({ path }) => isBack(path))
  const firstChanges = new Map(takenBack.toReversed().map(({ id, path }) => [path, id]))
  for (const other of store.sessions.withStagedRevert()) {
    if (other === sessionID) continue
    const staged = store.sessions.stagedRevert(other)!
    const isLeft = isIn(staged.skippedFiles)
    const isWanted = isIn([...staged.unclearFiles, ...staged.wantedFiles])
    const again: string[] = []
    for (const { changes, path } of filesOf(changesOf(store, other, staged))) {
      const firstChange = firstChanges.get(path)
      if (firstChange === undefined || isWanted(path)) continue
      const { after, id } = changes.at(-1)!
      const mayBeBack = id < firstChange && firstChange <= staged.newestChange
      if (isLeft(path) || (mayBeBack && hashOfFound(await find(path)) === after)) again.push(path)
    }
    await leadAgain(store, other, staged, again)
  }
}

async function leadAgain(
  store: EngineStore,
  sessionID: string,
  staged: StagedRevert,
  paths: readonly string[],
): Promise<readonly string[]> {
  const { skippedFiles, unclearFiles, wantedFiles, wholeFiles } = staged
  if (paths.length === 0) return skippedFiles
  const isLed = isIn(paths)
  const isLeft = isIn([...skippedFiles, ...unclearFiles, ...wantedFiles])
  const changes = changesOf(store, sessionID, staged)
  const left = await leadBack({ store: store.fileChanges, changes, isLed, isWhole: isIn(wholeFiles) }, isLeft)
  const stillLeft = [...skippedFiles.filter((path) => !isLed(path)), ...left.skippedFiles]
  store.sessions.stageRevert(sessionID, {
    ...staged,
    skippedFiles: stillLeft,
    unclearFiles: [...unclearFiles, ...left.unclearFiles],
  })
  return stillLeft
}
