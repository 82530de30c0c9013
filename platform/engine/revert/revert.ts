import { randomUUID } from 'node:crypto'
import { chmod, mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { Effect } from 'effect'
import { EngineError } from '../contract/common.ts'
import type { Op } from '../contract/engine.ts'
import { storeOp } from '../store/database.ts'
import type { FileChange, FileChangeStore } from '../store/file-changes.ts'
import type { StagedRevert } from '../store/sessions.ts'
import type { EngineStore } from '../store/store.ts'
import { fileHash } from './file-journal.ts'

export function stageRevert(store: EngineStore, sessionID: string, revert: StagedRevert): void {
  if (store.transcript.place(sessionID, revert.messageID) === undefined) {
    throw new EngineError({ code: 'not_found', message: `There is no message ${revert.messageID} in this session.` })
  }
  store.sessions.stageRevert(sessionID, revert)
}

/** Files first: when it is cut off, it can be repeated as a whole. */
export const commitRevert = (store: EngineStore, sessionID: string): Op<{ readonly skippedFiles: readonly string[] }> =>
  Effect.gen(function* () {
    const revert = yield* storeOp(() => store.sessions.stagedRevert(sessionID))
    if (!revert) return { skippedFiles: [] }
    const { fileChanges } = store
    const changes = revert.files ? yield* storeOp(() => fileChanges.since(sessionID, revert.messageID)) : []
    const skippedFiles = yield* Effect.promise(() => restoreFiles(fileChanges, changes))
    yield* storeOp(() =>
      store.write(() => {
        store.transcript.deleteFrom(sessionID, revert.messageID)
        store.sessions.stageRevert(sessionID, undefined)
      }),
    )
    return { skippedFiles }
  })

/** Gives the files that were left alone, since somebody else has changed them or they can't be written. */
async function restoreFiles(store: FileChangeStore, changes: readonly FileChange[]): Promise<string[]> {
  const skipped: string[] = []
  for (const [path, ofFile] of Map.groupBy(changes, (change) => change.path)) {
    const { before, mode } = ofFile[0]!
    const now = await fileHash(path)
    if (now === before) continue
    const untouched = now === ofFile.at(-1)!.after
    const restored =
      untouched &&
      (await (before === undefined ? rm(path) : replace(path, store.content(before), mode)).then(
        () => true,
        () => false,
      ))
    if (!restored) skipped.push(path)
  }
  return skipped
}

async function replace(path: string, data: Uint8Array, mode = 0o644): Promise<void> {
  const temporary = `${path}.${randomUUID()}`
  await mkdir(dirname(path), { recursive: true })
  try {
    await writeFile(temporary, data)
    await chmod(temporary, mode)
    await rename(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
}
