import { existsSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { dirname } from 'node:path'
import { EngineError } from '../contract/common.ts'
import type { EngineDefinition, RevertedFiles } from '../contract/engine.ts'
import { isNewer } from '../ids.ts'
import type { EngineParts } from '../parts.ts'
import type { FileChange } from '../store/file-changes.ts'
import type { StagedRevert } from '../store/sessions.ts'
import type { EngineStore } from '../store/store.ts'
import { folderIsGone } from '../tools/file-access.ts'
import { slashed } from '../tools/resolve-links.ts'
import { putFormersBeside } from './beside.ts'
import { changesOf, filesOf, isIn, undoneIn } from './changed-files.ts'
import { removeEmptied } from './emptied-folders.ts'
import { leadBack, leadForth } from './lead-files.ts'
import { allLeft, leftBy, leftToNext, retryLeft, retryOthers } from './left-files.ts'
import { lostIn } from './only-copies.ts'

/**
 * "Undo" takes back the agent's work, and nobody else's. Whose a change is, seven rules tell:
 *
 * 1. What a tool or a command names is the agent's work.
 * 2. So is what else a command changes within 2 s, if the agent has spoken of it (`spoken-of.ts`), or if three or more old
 *    files change at once: people save one by one.
 * 3. All else waits for the second press, and so does what changes while a command only looks or tests. Lock files don't,
 *    unless something waits that they may have to fit.
 * 4. What git has done, only git takes back. What came from a commit or a stash stays.
 * 5. A history is no part of the files: neither git's, under any name, nor that of others.
 * 6. Only what programs make anew counts as a log, which may grow without anybody's work.
 * 7. Below a command that the program has answered itself, only that is taken back.
 *
 * In doubt a file waits: a needless press costs seconds, a lost text an hour. The host keeps 5 and 7, `note-changes.ts` the
 * others.
 */

type Needs = Pick<EngineParts, 'events'> &
  Pick<EngineDefinition, 'committedFiles' | 'ignoreAlike'> & { store: EngineStore }
type Stage = Pick<StagedRevert, 'messageID' | 'files' | 'keepsWords'>

/**
 * Takes turns back. Files first, here and on the ways that follow: when one is cut off, it can be repeated as a whole. What may
 * be somebody else's work waits for `revertUnclear`.
 */
export async function stageRevert({ events, store }: Needs, sessionID: string, stage: Stage): Promise<RevertedFiles> {
  if (store.transcript.place(sessionID, stage.messageID) === undefined) {
    throw new EngineError({ code: 'not_found', message: `There is no message ${stage.messageID} in this session.` })
  }
  // A turn that has deleted the folder itself left nothing there, so it still comes back.
  const files = filesOf(changesOf(store, sessionID, stage))
  const left = files.flatMap(({ changes }) => (changes.at(-1)!.after === undefined ? [] : changes))
  refuseWhereMoved(store, sessionID, { ...stage, root: store.sessions.stagedRevert(sessionID)?.root }, left)
  await retryLeft(store, sessionID)
  const last = store.sessions.stagedRevert(sessionID)
  // Where the words stay, somebody may take the same turn back twice.
  const isSame = last?.messageID === stage.messageID
  const { later, wholeFiles } = isSame
    ? last
    : { later: last && { ...last, takenOver: leftToNext(store, sessionID, last) }, wholeFiles: [] }
  const changes = changesOf(store, sessionID, { ...stage, later })
  const journey = { store: store.fileChanges, changes, isLed: () => true, isWhole: isIn(wholeFiles) }
  const reverted = await leadBack(journey)
  const { directory } = store.sessions.get(sessionID)!.location
  const root = await realpath(directory).then(slashed, () => undefined)
  if (root) await removeEmptied(root, stage.messageID, changes)
  const newestChange = store.fileChanges.newest()
  const staged = { ...stage, ...reverted, wholeFiles, wantedFiles: [], root, newestChange, later }
  store.sessions.stageRevert(sessionID, staged)
  store.transcript.releaseContext(sessionID)
  const isNamed = isIn([...reverted.skippedFiles, ...reverted.unclearFiles])
  await retryOthers(store, sessionID, changes, (path) => !isNamed(path))
  const told = { ...reverted, skippedFiles: allLeft(staged) }
  events.publish('session.reverted', { sessionID, ...stage, ...told })
  return told
}

/** The second press: also takes back what may be somebody else's work, but for the files in `except`. */
export async function revertUnclear(
  { events, store }: Needs,
  sessionID: string,
  except: readonly string[],
): Promise<RevertedFiles> {
  const staged = stagedIn(store, sessionID)
  const { skippedFiles, unclearFiles, wholeFiles } = staged
  const isWanted = isIn(except)
  const chosen = unclearFiles.filter((path) => !isWanted(path))
  const changes = changesOf(store, sessionID, staged)
  const isLed = isIn(chosen)
  const isLeft = isIn([...skippedFiles, ...except])
  const journey = { store: store.fileChanges, changes, isLed, isWhole: isLed }
  const { skippedFiles: leftNow } = await leadBack(journey, isLeft)
  if (staged.root) await removeEmptied(staged.root, staged.messageID, changes)
  const led = [...new Set(chosen).difference(new Set(leftNow))]
  store.sessions.stageRevert(sessionID, {
    ...staged,
    skippedFiles: [...skippedFiles, ...leftNow],
    unclearFiles: [],
    wholeFiles: [...wholeFiles, ...led],
    wantedFiles: except,
  })
  await retryOthers(store, sessionID, changes, isIn(led))
  const reverted = { skippedFiles: leftNow, unclearFiles: [] }
  events.publish('session.reverted', { sessionID, ...stageOf(staged), ...reverted })
  return reverted
}

/** "Put back": all is as it was before the last "Undo". */
export async function undoRevert({ events, store }: Needs, sessionID: string): Promise<RevertedFiles> {
  const staged = stagedIn(store, sessionID)
  const changes = changesOf(store, sessionID, staged)
  refuseWhereMoved(store, sessionID, staged, changes)
  const isLeft = isIn(staged.skippedFiles)
  const skippedFiles = await leadForth({
    store: store.fileChanges,
    changes,
    isLed: (path) => !isLeft(path),
    isWhole: isIn(staged.wholeFiles),
  })
  if (staged.root) await removeEmptied(staged.root, staged.messageID, changes)
  if (staged.later) await waitAgain(store, sessionID, staged.later)
  store.sessions.stageRevert(sessionID, staged.later && { ...staged.later, takenOver: undefined })
  store.transcript.releaseContext(sessionID)
  const reverted = { skippedFiles, unclearFiles: [] }
  events.publish('session.reverted', { sessionID, ...stageOf(staged), ...reverted, putBack: true })
  return reverted
}

/** Files that had waited for the second press do so again, without what the first one had taken back in them. */
async function waitAgain(store: EngineStore, sessionID: string, staged: StagedRevert): Promise<void> {
  const changes = changesOf(store, sessionID, staged)
  const isLeft = isIn([...staged.skippedFiles, ...staged.wantedFiles])
  const journey = { store: store.fileChanges, changes, isLed: isIn(staged.unclearFiles), isWhole: () => false }
  await leadBack(journey, isLeft)
}

/**
 * To be called before `commitRevert`, which forgets what files have held: what only "Undo" had now lies beside them. Gives the
 * files of which it is lost.
 */
export async function saveFormers(
  { store, ...host }: Omit<Needs, 'events'>,
  sessionID: string,
): Promise<readonly string[]> {
  const lost = new Set<string>()
  for (const { changes, staged } of undoneIn(store, sessionID)) {
    const isDone = isIn([...staged.wholeFiles, ...(staged.takenOver ?? [])])
    const unclear = changes.filter(({ path, whose }) => whose === 'unclear' && !isDone(path))
    const left = [...leftBy(staged), ...unclear.map(({ path }) => path)]
    const failed = missingFolder(store, sessionID, staged, changes)
      ? left
      : await putFormersBeside(store.fileChanges, changes, isIn(left), host)
    for (const path of failed) lost.add(path)
  }
  return [...lost]
}

/** Makes all that was taken back final. To be called before anything is added to the transcript. */
export function commitRevert(store: EngineStore, sessionID: string): void {
  const staged = store.sessions.stagedRevert(sessionID)
  if (!staged) return
  const { fileChanges } = store
  store.write(() => {
    const undone = undoneIn(store, sessionID)
    // A turn before them may have made the only copy of what doesn't come back.
    const turnID = fileChanges.currentTurn(sessionID, staged.messageID)
    const lost = undone.flatMap(({ changes, staged }) => lostIn(changes, isIn(leftBy(staged))))
    const kept = new Set(turnID === undefined ? [] : lost.map(({ id }) => id))
    fileChanges.forget(undone.flatMap(({ changes }) => changes.filter(({ id }) => !kept.has(id))))
    if (turnID !== undefined) fileChanges.handOn(lost, { sessionID, turnID })
    const hidden = undone.find(({ staged }) => !staged.keepsWords)
    if (hidden) forgetWords(store, sessionID, hidden.staged.messageID)
    store.sessions.stageRevert(sessionID, undefined)
  })
}

/** What a job of these turns has told meanwhile goes with them. */
function forgetWords(store: EngineStore, sessionID: string, messageID: string): void {
  store.transcript.deleteFrom(sessionID, messageID)
  for (const { message } of store.inbox.waiting(sessionID)) {
    const job = message.type === 'synthetic' && message.metadata?.job
    if (typeof job === 'string' && isNewer(job, messageID)) store.inbox.remove(sessionID, message.id)
  }
}

const stageOf = ({ files, keepsWords, messageID }: StagedRevert): Stage => ({
  messageID,
  files,
  ...(keepsWords && { keepsWords }),
})

function stagedIn(store: EngineStore, sessionID: string): StagedRevert {
  const staged = store.sessions.stagedRevert(sessionID)
  if (staged) return staged
  throw new EngineError({ code: 'not_found', message: 'Nothing was taken back that could come again.' })
}

function refuseWhereMoved(...work: Parameters<typeof missingFolder>): void {
  const folder = missingFolder(...work)
  if (folder) throw new EngineError({ code: 'unavailable', message: folderIsGone(folder) })
}

/**
 * The folder that somebody has renamed, if these changes were made there. Whoever writes a file makes its folders, and so a
 * second project in its place.
 */
function missingFolder(
  { sessions }: EngineStore,
  sessionID: string,
  { messageID, root }: Pick<StagedRevert, 'messageID' | 'root'>,
  changes: readonly FileChange[],
): string | undefined {
  const { directory } = sessions.get(sessionID)!.location
  const folders = new Set(changes.map(({ path }) => dirname(path)))
  if (folders.size === 0 || (existsSync(directory) && !sessions.hasMovedSince(sessionID, messageID))) return undefined
  // "Undo" has taken away folders itself, but not the one around them.
  const isThere = (folder: string) => existsSync(root && folder.startsWith(`${root}/`) ? root : folder)
  if ([...folders].some(isThere)) return undefined
  return topmostMissing([...folders][0]!)
}

function topmostMissing(folder: string): string {
  const around = dirname(folder)
  // The drive itself may be gone.
  return around === folder || existsSync(around) ? folder : topmostMissing(around)
}
