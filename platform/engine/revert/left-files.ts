import type { RevertedFiles } from '../contract/engine.ts'
import type { FileChange } from '../store/file-changes.ts'
import type { StagedRevert } from '../store/sessions.ts'
import type { EngineStore } from '../store/store.ts'
import { changesOf, filesOf, isIn, undoneIn } from './changed-files.ts'
import { find, hashOfFound } from './found-file.ts'
import { leadBack } from './lead-files.ts'
import { lostIn } from './only-copies.ts'

/**
 * Tries again what a chat has left alone when it took turns back: somebody may have taken away meanwhile what was in the way.
 */
export async function retryLeft(store: EngineStore, sessionID: string): Promise<void> {
  await leadAgain(store, sessionID, ({ skippedFiles }) => skippedFiles)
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
  const findAgain: FindAgain = async (staged, changes) => {
    const isLeft = isIn(staged.skippedFiles)
    const isWanted = isIn([...staged.unclearFiles, ...staged.wantedFiles])
    const again: string[] = []
    for (const { changes: ofFile, path } of filesOf(changes)) {
      const firstChange = firstChanges.get(path)
      if (firstChange === undefined || isWanted(path)) continue
      const { after, id } = ofFile.at(-1)!
      const mayBeBack = id < firstChange && firstChange <= staged.newestChange
      if (isLeft(path) || (mayBeBack && hashOfFound(await find(path)) === after)) again.push(path)
    }
    return again
  }
  for (const other of store.sessions.withStagedRevert()) {
    if (other !== sessionID) await leadAgain(store, other, findAgain)
  }
}

/** Files of which an "Undo" has to take something back once more. */
type FindAgain = (
  staged: StagedRevert,
  changes: readonly FileChange[],
) => readonly string[] | Promise<readonly string[]>

/** Does so in all turns of a chat that are undone, the last one first. */
async function leadAgain(store: EngineStore, sessionID: string, findAgain: FindAgain): Promise<void> {
  let last: StagedRevert | undefined
  for (const { changes, staged } of undoneIn(store, sessionID).toReversed()) {
    const isTakenOver = isIn(staged.takenOver ?? [])
    const paths = (await findAgain(staged, changes)).filter((path) => !isTakenOver(path))
    last = { ...staged, ...(paths.length > 0 && (await leadFiles(store, staged, changes, paths))), later: last }
  }
  store.sessions.stageRevert(sessionID, last)
}

async function leadFiles(
  store: EngineStore,
  { skippedFiles, unclearFiles, wantedFiles, wholeFiles }: StagedRevert,
  changes: readonly FileChange[],
  paths: readonly string[],
): Promise<RevertedFiles> {
  const isLed = isIn(paths)
  const isLeft = isIn([...skippedFiles, ...unclearFiles, ...wantedFiles])
  const left = await leadBack({ store: store.fileChanges, changes, isLed, isWhole: isIn(wholeFiles) }, isLeft)
  return {
    skippedFiles: [...skippedFiles.filter((path) => !isLed(path)), ...left.skippedFiles],
    unclearFiles: [...unclearFiles, ...left.unclearFiles],
  }
}

/** What the next "Undo" takes over: files that wait for the second press, and of which a turn before may have the only copy. */
export function leftToNext(store: EngineStore, sessionID: string, staged: StagedRevert): readonly string[] {
  const lost = lostIn(changesOf(store, sessionID, staged), isIn(staged.skippedFiles))
  return [...new Set([...staged.unclearFiles, ...lost.map(({ path }) => path)])]
}

/** Names what an "Undo" has left, unless the next one has taken it over. */
export function leftBy({ skippedFiles, takenOver = [] }: StagedRevert): readonly string[] {
  const isTakenOver = isIn(takenOver)
  return skippedFiles.filter((path) => !isTakenOver(path))
}

/** The same of all turns that are undone. */
export const allLeft = (staged: StagedRevert): readonly string[] => [
  ...new Set([...(staged.later ? allLeft(staged.later) : []), ...leftBy(staged)]),
]
