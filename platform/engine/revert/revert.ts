import { rmSync } from 'node:fs'
import { Effect } from 'effect'
import { EngineError } from '../contract/common.ts'
import type { Op } from '../contract/engine.ts'
import type { EngineParts } from '../parts.ts'
import { storeOp } from '../store/database.ts'
import { type FileChange, type FileChangeStore, hashOf } from '../store/file-changes.ts'
import type { StagedRevert } from '../store/sessions.ts'
import type { EngineStore } from '../store/store.ts'
import { restoreFile } from '../tools/text-file.ts'
import { contentOf } from './file-journal.ts'
import { takeBack } from './take-back.ts'

export function stageRevert(store: EngineStore, sessionID: string, revert: StagedRevert): void {
  if (store.transcript.place(sessionID, revert.messageID) === undefined) {
    throw new EngineError({ code: 'not_found', message: `There is no message ${revert.messageID} in this session.` })
  }
  store.sessions.stageRevert(sessionID, revert)
}

/** Files first: when it is cut off, it can be repeated as a whole. */
export const commitRevert = (
  { events, store }: Pick<EngineParts, 'events'> & { store: EngineStore },
  sessionID: string,
): Op<{ readonly skippedFiles: readonly string[] }> =>
  Effect.gen(function* () {
    const revert = yield* storeOp(() => store.sessions.stagedRevert(sessionID))
    if (!revert) return { skippedFiles: [] }
    const { fileChanges } = store
    const changes = revert.files ? yield* storeOp(() => fileChanges.since(sessionID, revert.messageID)) : []
    const skippedFiles = yield* storeOp(() => restoreFiles(fileChanges, changes))
    yield* storeOp(() =>
      store.write(() => {
        fileChanges.forget(changes)
        store.transcript.deleteFrom(sessionID, revert.messageID)
        store.sessions.stageRevert(sessionID, undefined)
      }),
    )
    events.publish('session.reverted', { sessionID, ...revert, skippedFiles })
    return { skippedFiles }
  })

/**
 * Gives the files that were left alone: others have changed the same places, the changes are too old or another session's,
 * or the files can't be written.
 */
function restoreFiles(store: FileChangeStore, changes: readonly FileChange[]): string[] {
  const ofFiles = Map.groupBy(changes, ({ path }) => path)
  return [...ofFiles].filter(([path, ofFile]) => !putBack(store, path, ofFile)).map(([path]) => path)
}

/** Takes the agent's changes back one by one, the newest first. What others have changed between them and since stays. */
function putBack(store: FileChangeStore, path: string, changes: readonly FileChange[]): boolean {
  if (changes.some(({ forgotten }) => forgotten)) return false
  const now = contentOf(path)
  if (now === 'not covered') return false
  const { before, mode = 0o644 } = changes[0]!
  // Also when this was cut off and is repeated.
  if (hashIn(now?.data) === before) return true
  let content: Content = now?.data
  for (const change of changes.toReversed()) {
    const earlier = without(store, change, content)
    if (earlier === 'unfit') return false
    content = earlier
  }
  try {
    if (content) restoreFile(path, content, now?.mode ?? mode)
    else rmSync(path, { force: true })
    return true
  } catch {
    return false
  }
}

/** Of a file; undefined when there is none. */
type Content = Uint8Array | undefined

function without(store: FileChangeStore, { before, after }: FileChange, now: Content): Content | 'unfit' {
  const former = before === undefined ? undefined : store.content(before)
  if (hashIn(now) === after) return former
  const left = after === undefined ? undefined : store.content(after)
  const text = now && left && former && takeBack({ before: asText(former), after: asText(left) }, asText(now))
  return text === undefined ? 'unfit' : Buffer.from(text, 'latin1')
}

const hashIn = (content: Content) => content && hashOf(content)

/** Nothing is lost on the way there and back, whatever the encoding. */
const asText = (content: Uint8Array) => Buffer.from(content).toString('latin1')
