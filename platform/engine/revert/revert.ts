import { existsSync, mkdirSync, rmSync, symlinkSync } from 'node:fs'
import { dirname } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { EngineError } from '../contract/common.ts'
import type { RevertedFiles } from '../contract/engine.ts'
import type { FileContent } from '../contract/plugin.ts'
import type { EngineParts } from '../parts.ts'
import { type FileChange, type FileChangeStore, hashOf } from '../store/file-changes.ts'
import type { StagedRevert } from '../store/sessions.ts'
import type { EngineStore } from '../store/store.ts'
import { restoreFile } from '../tools/text-file.ts'
import { moveAside, moveBack, putBefore, removeBefore } from './beside.ts'
import { databaseLogs, type Found, findNow, isFile, linkFinder, linkTo } from './found-file.ts'
import { insteadOfHash, tooLarge } from './note-changes.ts'
import { takeBack } from './take-back.ts'

type Needs = Pick<EngineParts, 'events'> & { store: EngineStore }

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
  const changes = changesOf(store, sessionID, revert)
  const taken = changes.filter(({ isOpen, path, stays }) => !isOpen && !stays && !leftAlone.includes(path))
  const skippedFiles = await lead(store.fileChanges, taken, 'forth')
  await clearBesides(store.fileChanges, changes)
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
  const isBehindLink = linkFinder()
  const isNew = ([, [first]]: [string, FileChange[]]) => first!.before === undefined
  // What is new goes first: a link may stand in the place of a folder that is to come back.
  const files = [...Map.groupBy(changes, ({ path }) => path)].toSorted((a, b) => Number(isNew(b)) - Number(isNew(a)))
  for (const [path, ofFile] of files) {
    const own = ofFile.filter(({ stays }) => !stays)
    const isKnown = !own.some(({ forgotten }) => forgotten) && !(await isBehindLink(path))
    const isLed = isKnown && (own.length === 0 || leadFile(store, path, own, direction))
    const isWhole = own.length === ofFile.length || (isKnown && comesBeside(store, path, ofFile))
    if (!isLed || (own.length === 0 && !isWhole)) leftAlone.push(path)
    await nextTurn()
  }
  return leftAlone
}

/** What others may have replaced comes beside the file. Tells whether nothing of it was missing there. */
function comesBeside(store: FileChangeStore, path: string, changes: readonly FileChange[]): boolean {
  const former = formerOf(store, changes)
  const now = findNow(path)
  if (!former || (isFile(now) && hasAllLines(now.data, former.data))) return former !== undefined
  try {
    putBefore(path, former)
  } catch {
    // Without room or rights. The file is named.
  }
  return false
}

/** Takes away what came beside files. */
async function clearBesides(store: FileChangeStore, changes: readonly FileChange[]): Promise<void> {
  for (const [path, ofFile] of Map.groupBy(changes, ({ path }) => path)) {
    const former = ofFile.some(({ stays }) => stays) && formerOf(store, ofFile)
    if (former) removeBefore(path, former.data)
    await nextTurn()
  }
}

/** What a file held before the first of these changes, as far as it was kept. */
function formerOf(store: FileChangeStore, changes: readonly FileChange[]): FileContent | undefined {
  const first = changes.find(({ before }) => before)
  const data = first && store.content(first.before!)
  return data && { data, mode: first.mode! }
}

function hasAllLines(data: Uint8Array, former: Uint8Array): boolean {
  const lines = new Set(asText(data).split('\n'))
  return asText(former)
    .split('\n')
    .every((line) => lines.has(line))
}

/** Hashes of what a file held; none when there was no file. */
interface Step {
  readonly from: string | undefined
  readonly to: string | undefined
}

const stepsOf = (changes: readonly FileChange[], direction: 'back' | 'forth'): readonly Step[] =>
  direction === 'forth'
    ? changes.map(({ before, after }) => ({ from: before, to: after }))
    : changes.toReversed().map(({ before, after }) => ({ from: after, to: before }))

/** Takes one step after the other. What others have changed between them and since stays. */
function leadFile(
  store: FileChangeStore,
  path: string,
  changes: readonly FileChange[],
  direction: 'back' | 'forth',
): boolean {
  const now = findNow(path)
  if (now === 'not covered' || now === 'folder' || databaseLogs.some((end) => existsSync(path + end))) return false
  const steps = stepsOf(changes, direction)
  let content = contentOf(now)
  // Also when this was cut off and is repeated.
  if (content.hash === steps.at(-1)!.to) return true
  // Of what was too much for the journal, it has only the hash.
  if (isFile(now) && steps.some(({ from }) => from === content.hash)) store.keep(now.data)
  for (const step of steps) {
    const next = afterStep(store, step, content)
    if (next === 'unfit') return false
    content = next
  }
  // The merge has ended since, and its marks would stand in the source.
  if (direction === 'back' && isFile(now) && hasConflict(content.data) && !hasConflict(now.data)) return false
  try {
    return put(path, content, now, changes[0]!.mode)
  } catch {
    return false
  }
}

const anybodyRuns = 0o111

/** Tells whether it could. */
function put(path: string, { data, hash }: Content, now: Found, mode = 0o644): boolean {
  if (hash === tooLarge) return moveBack(path)
  const link = hash?.startsWith(linkTo) ? hash.slice(linkTo.length) : undefined
  if (hash !== undefined && !data && !link) return false
  const putBack = now === 'too large' ? moveAside(path) : () => {}
  try {
    // `mv new run.sh` takes away the right to run it.
    if (data && !link) restoreFile(path, data, isFile(now) ? now.mode | (mode & anybodyRuns) : mode)
    else rmSync(path, { force: true })
    if (link) {
      mkdirSync(dirname(path), { recursive: true })
      symlinkSync(link, path)
    }
    return true
  } catch (error) {
    putBack()
    throw error
  }
}

/** Of a file; without anything when there is none. */
interface Content {
  readonly data?: Uint8Array
  readonly hash?: string
}

function contentOf(found: Found): Content {
  if (isFile(found)) return contentWith(found.data)
  return found === undefined ? {} : { hash: insteadOfHash(found) }
}

const contentWith = (data: Uint8Array): Content => ({ data, hash: hashOf(data) })

function afterStep(store: FileChangeStore, { from, to }: Step, { data, hash }: Content): Content | 'unfit' {
  const wanted = to === undefined ? undefined : store.content(to)
  // Two commands at once may have made the same change.
  if ([from, to].includes(hash)) return { data: wanted, hash: to }
  const left = from === undefined ? undefined : store.content(from)
  const text = data && left && wanted && takeBack({ before: asText(wanted), after: asText(left) }, asText(data))
  return text === undefined ? 'unfit' : contentWith(Buffer.from(text, 'latin1'))
}

const conflictMarks = [/^<{7} /m, /^={7}\r?$/m, /^>{7} /m]

const hasConflict = (data: Uint8Array | undefined) =>
  data !== undefined && conflictMarks.every((mark) => mark.test(asText(data)))

/** Nothing is lost on the way there and back, whatever the encoding. */
const asText = (content: Uint8Array) => Buffer.from(content).toString('latin1')
