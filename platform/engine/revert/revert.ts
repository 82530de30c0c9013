import { existsSync, rmSync } from 'node:fs'
import { setImmediate as nextTurn } from 'node:timers/promises'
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

/** Beside a database, they hold a part of it. With another one's log it would be broken. */
const databaseLogs = ['-wal', '-journal']

/** Files first, here and on the way back: when it is cut off, it can be repeated as a whole. */
export async function stageRevert(
  { events, store }: Needs,
  sessionID: string,
  revert: Omit<StagedRevert, 'skippedFiles'>,
): Promise<RevertedFiles> {
  if (store.transcript.place(sessionID, revert.messageID) === undefined) {
    throw new EngineError({ code: 'not_found', message: `There is no message ${revert.messageID} in this session.` })
  }
  const stillLeft = await takeBackLeft(store, sessionID)
  // Where the words stay, somebody may take the same turn back twice. It can still be put back.
  if (store.sessions.stagedRevert(sessionID)?.messageID !== revert.messageID) commitRevert(store, sessionID)
  const leftNow = await lead(store.fileChanges, changesOf(store, sessionID, revert), 'back')
  store.sessions.stageRevert(sessionID, { ...revert, skippedFiles: leftNow })
  store.transcript.releaseContext(sessionID)
  const skippedFiles = [...new Set([...stillLeft, ...leftNow])]
  events.publish('session.reverted', { sessionID, ...revert, skippedFiles })
  return { skippedFiles }
}

/** Another session may have taken back meanwhile what was in the way. Gives the files that are still left alone. */
async function takeBackLeft(store: EngineStore, sessionID: string): Promise<readonly string[]> {
  const staged = store.sessions.stagedRevert(sessionID)
  if (!staged) return []
  const left = changesOf(store, sessionID, staged).filter(({ path }) => staged.skippedFiles.includes(path))
  return lead(store.fileChanges, left, 'back')
}

/** Takes the stage away, as if nothing had been taken back. */
export async function undoRevert({ events, store }: Needs, sessionID: string): Promise<RevertedFiles> {
  const staged = store.sessions.stagedRevert(sessionID)
  if (!staged) throw new EngineError({ code: 'not_found', message: 'Nothing was taken back that could come again.' })
  const { skippedFiles: leftAlone, ...revert } = staged
  const taken = changesOf(store, sessionID, revert).filter(({ isOpen, path }) => !isOpen && !leftAlone.includes(path))
  const skippedFiles = await lead(store.fileChanges, taken, 'forth')
  store.sessions.stageRevert(sessionID, undefined)
  store.transcript.releaseContext(sessionID)
  events.publish('session.reverted', { sessionID, ...revert, skippedFiles, putBack: true })
  return { skippedFiles }
}

/** Makes what was taken back final. To be called before anything is added to the transcript. */
export function commitRevert(store: EngineStore, sessionID: string): void {
  const staged = store.sessions.stagedRevert(sessionID)
  if (!staged) return
  store.write(() => {
    store.fileChanges.forget(changesOf(store, sessionID, staged))
    if (!staged.keepsWords) store.transcript.deleteFrom(sessionID, staged.messageID)
    store.sessions.stageRevert(sessionID, undefined)
  })
}

/** What the turns did to files, if that is to be taken back, too. */
const changesOf = (
  { fileChanges }: EngineStore,
  sessionID: string,
  { files, messageID }: Pick<StagedRevert, 'files' | 'messageID'>,
): readonly FileChange[] => (files ? fileChanges.since(sessionID, messageID) : [])

/**
 * Leads files back to what they were before the agent's changes, or forth again, and answers others between them. Gives
 * those that were left alone: others have changed the same places, the changes are too old or another session's, or the
 * files can't be written.
 */
async function lead(
  store: FileChangeStore,
  changes: readonly FileChange[],
  direction: 'back' | 'forth',
): Promise<readonly string[]> {
  const leftAlone: string[] = []
  for (const [path, ofFile] of Map.groupBy(changes, ({ path }) => path)) {
    const steps =
      direction === 'forth'
        ? ofFile.map(({ before, after }) => ({ from: before, to: after }))
        : ofFile.toReversed().map(({ before, after }) => ({ from: after, to: before }))
    const isKnown = !ofFile.some(({ forgotten }) => forgotten)
    if (!isKnown || !leadFile(store, path, steps, ofFile[0]!.mode)) leftAlone.push(path)
    await nextTurn()
  }
  return leftAlone
}

/** Hashes of what a file held; none when there was no file. */
interface Step {
  readonly from: string | undefined
  readonly to: string | undefined
}

/** Takes one step after the other. What others have changed between them and since stays. */
function leadFile(store: FileChangeStore, path: string, steps: readonly Step[], mode = 0o644): boolean {
  const now = contentOf(path)
  if (now === 'not covered' || databaseLogs.some((end) => existsSync(path + end))) return false
  let content = contentWith(now?.data)
  // Also when this was cut off and is repeated.
  if (content.hash === steps.at(-1)!.to) return true
  for (const step of steps) {
    const next = afterStep(store, step, content)
    if (next === 'unfit') return false
    content = next
  }
  try {
    if (content.data) restoreFile(path, content.data, now?.mode ?? mode)
    else rmSync(path, { force: true })
    return true
  } catch {
    return false
  }
}

/** Of a file; without anything when there is none. */
interface Content {
  readonly data?: Uint8Array
  readonly hash?: string
}

const contentWith = (data: Uint8Array | undefined): Content => (data ? { data, hash: hashOf(data) } : {})

function afterStep(store: FileChangeStore, { from, to }: Step, { data, hash }: Content): Content | 'unfit' {
  const wanted = to === undefined ? undefined : store.content(to)
  // Two commands at once may have made the same change.
  if ([from, to].includes(hash)) return { data: wanted, hash: to }
  const left = from === undefined ? undefined : store.content(from)
  const text = data && left && wanted && takeBack({ before: asText(wanted), after: asText(left) }, asText(data))
  return text === undefined ? 'unfit' : contentWith(Buffer.from(text, 'latin1'))
}

/** Nothing is lost on the way there and back, whatever the encoding. */
const asText = (content: Uint8Array) => Buffer.from(content).toString('latin1')
