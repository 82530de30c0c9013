import { rmSync } from 'node:fs'
import { Effect } from 'effect'
import { EngineError } from '../contract/common.ts'
import type { Op } from '../contract/engine.ts'
import { storeOp } from '../store/database.ts'
import type { FileChange, FileChangeStore } from '../store/file-changes.ts'
import type { StagedRevert } from '../store/sessions.ts'
import type { EngineStore } from '../store/store.ts'
import { restoreFile } from '../tools/text-file.ts'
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
    const isUntouched = now === ofFile.at(-1)!.after
    const bytes = before === undefined ? undefined : store.content(before)
    if (!isUntouched || !restore(path, bytes, mode)) skipped.push(path)
  }
  return skipped
}

function restore(path: string, bytes: Uint8Array | undefined, mode = 0o644): boolean {
  try {
    if (bytes) restoreFile(path, bytes, mode)
    else rmSync(path)
    return true
  } catch {
    return false
  }
}
