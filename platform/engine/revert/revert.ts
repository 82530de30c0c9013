import { rmSync } from 'node:fs'
import { EngineError } from '../contract/common.ts'
import type { RevertedFiles } from '../contract/engine.ts'
import type { EngineParts } from '../parts.ts'
import { type FileChange, type FileChangeStore, hashOf } from '../store/file-changes.ts'
import type { StagedRevert } from '../store/sessions.ts'
import type { EngineStore } from '../store/store.ts'
import { restoreFile } from '../tools/text-file.ts'
import { contentOf } from './file-journal.ts'
import { takeBack } from './take-back.ts'

type Needs = Pick<EngineParts, 'events'> & { store: EngineStore }

/** Files first, here and on the way back: when it is cut off, it can be repeated as a whole. */
export function stageRevert(
  { events, store }: Needs,
  sessionID: string,
  revert: Pick<StagedRevert, 'messageID' | 'files'>,
): RevertedFiles {
  const { messageID } = revert
  commitRevert(store, sessionID)
  if (store.transcript.place(sessionID, messageID) === undefined) {
    throw new EngineError({ code: 'not_found', message: `There is no message ${messageID} in this session.` })
  }
  const changes = revert.files ? store.fileChanges.since(sessionID, messageID) : []
  const skippedFiles = lead(store.fileChanges, changes, 'back')
  store.sessions.stageRevert(sessionID, { ...revert, skippedFiles })
  store.transcript.releaseContext(sessionID)
  events.publish('session.reverted', { sessionID, ...revert, skippedFiles })
  return { skippedFiles }
}

/** Takes the stage away, as if nothing had been taken back. */
export function undoRevert({ events, store }: Needs, sessionID: string): RevertedFiles {
  const staged = store.sessions.stagedRevert(sessionID)
  if (!staged) throw new EngineError({ code: 'not_found', message: 'Nothing was taken back that could come again.' })
  const { files, messageID, skippedFiles: leftAlone } = staged
  const changes = files ? store.fileChanges.since(sessionID, messageID) : []
  const taken = changes.filter(({ path }) => !leftAlone.includes(path))
  const skippedFiles = lead(store.fileChanges, taken, 'forth')
  store.sessions.stageRevert(sessionID, undefined)
  store.transcript.releaseContext(sessionID)
  events.publish('session.reverted', { sessionID, messageID, files, skippedFiles, putBack: true })
  return { skippedFiles }
}

/** Deletes what was taken back. To be called before anything is added to the transcript. */
export function commitRevert({ fileChanges, sessions, transcript, write }: EngineStore, sessionID: string): void {
  const staged = sessions.stagedRevert(sessionID)
  if (!staged) return
  write(() => {
    if (staged.files) fileChanges.forget(fileChanges.since(sessionID, staged.messageID))
    transcript.deleteFrom(sessionID, staged.messageID)
    sessions.stageRevert(sessionID, undefined)
  })
}

/**
 * Leads files back to what they were before the agent's changes, or forth again. Gives those that were left alone: others
 * have changed the same places, the changes are too old or another session's, or the files can't be written.
 */
function lead(store: FileChangeStore, changes: readonly FileChange[], direction: 'back' | 'forth'): string[] {
  const ofFiles = Map.groupBy(changes, ({ path }) => path)
  const isLeftAlone = ([path, ofFile]: [string, readonly FileChange[]]) => {
    if (ofFile.some(({ forgotten }) => forgotten)) return true
    const steps =
      direction === 'forth'
        ? ofFile.map(({ before, after }) => ({ from: before, to: after }))
        : ofFile.toReversed().map(({ before, after }) => ({ from: after, to: before }))
    return !leadFile(store, path, steps, ofFile[0]!.mode)
  }
  return [...ofFiles].filter(isLeftAlone).map(([path]) => path)
}

/** Hashes of what a file held; none when there was no file. */
interface Step {
  readonly from: string | undefined
  readonly to: string | undefined
}

/** Takes one step after the other. What others have changed between them and since stays. */
function leadFile(store: FileChangeStore, path: string, steps: readonly Step[], mode = 0o644): boolean {
  const now = contentOf(path)
  if (now === 'not covered') return false
  // Also when this was cut off and is repeated.
  if (hashIn(now?.data) === steps.at(-1)!.to) return true
  let content: Content = now?.data
  for (const step of steps) {
    const next = afterStep(store, step, content)
    if (next === 'unfit') return false
    content = next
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

function afterStep(store: FileChangeStore, { from, to }: Step, now: Content): Content | 'unfit' {
  const wanted = to === undefined ? undefined : store.content(to)
  if (hashIn(now) === from) return wanted
  const left = from === undefined ? undefined : store.content(from)
  const text = now && left && wanted && takeBack({ before: asText(wanted), after: asText(left) }, asText(now))
  return text === undefined ? 'unfit' : Buffer.from(text, 'latin1')
}

const hashIn = (content: Content) => content && hashOf(content)

/** Nothing is lost on the way there and back, whatever the encoding. */
const asText = (content: Uint8Array) => Buffer.from(content).toString('latin1')
