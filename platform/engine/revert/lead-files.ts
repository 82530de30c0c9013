import { lstat } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { RevertedFiles } from '../contract/engine.ts'
import { type FileChange, type FileChangeStore, hashOf } from '../store/file-changes.ts'
import { lookNow } from '../tools/look-at-files.ts'
import { findAside } from './beside.ts'
import { type ChangedFile, filesOf } from './changed-files.ts'
import { type Found, findNow, hashOfFound, isBehindLink, isFile, linkTo } from './found-file.ts'
import { MovedFiles } from './moved-files.ts'
import { OnlyCopies } from './only-copies.ts'
import { type Content, canPut, put, type Spot } from './put-file.ts'
import { asText, takeBack } from './take-back.ts'
import { orderUnclear } from './unclear-files.ts'

interface Journey {
  readonly store: FileChangeStore
  /** All that the turns have changed. */
  readonly changes: readonly FileChange[]
  readonly isLed: (path: string) => boolean
  /** Whether what may be somebody else's work goes with the rest of the file. */
  readonly isWhole: (path: string) => boolean
}

/**
 * Leads files back to what they were before the agent's changes, and answers others between them. Skipped are those where
 * others have changed the same places, whose changes are too old or another session's, and what can't be written.
 */
export async function leadBack(
  journey: Journey,
  /** Of a file that isn't led, whether it still has these changes. */
  isLeft: (path: string) => boolean = () => false,
): Promise<RevertedFiles> {
  const { changes, isLed } = journey
  const files = filesOf(changes)
  const moved = new MovedFiles(changes)
  const copies = new OnlyCopies(moved)
  for (const file of files) if (!isLed(file.path)) copies.note(file, !isLeft(file.path))
  const skippedFiles: string[] = []
  const unclear = new Set<string>()
  /** What lay in a folder in their place was made by the turn. */
  const linksBack: string[] = []
  const queue = files.filter(({ path }) => isLed(path)).toSorted(byRank)
  const late = new Set<ChangedFile>()
  for (const file of queue) {
    await hearFrom(file)
    const isOfTurn = linksBack.some((link) => file.path.startsWith(`${link}/`))
    const outcome = isOfTurn ? 'back' : leadFileBack(journey, file, moved, copies)
    if (outcome === 'back' && file.changes[0]!.before?.startsWith(linkTo)) linksBack.push(file.path)
    // What stands in its place may go with the others.
    if (outcome === 'left' && !late.has(file) && isBlocked(file, journey.store)) {
      late.add(file)
      queue.push(file)
      continue
    }
    // What was moved waits together with its old place, and what lay in a folder with what stands there now.
    const isWaiting = () =>
      moved.isFrom(file.changes.at(-1)!.after, (path) => unclear.has(path)) ||
      [...unclear].some((path) => file.path.startsWith(`${path}/`) || path.startsWith(`${file.path}/`))
    if (outcome === 'unclear' || (outcome === 'left' && isWaiting())) {
      unclear.add(file.path)
      continue
    }
    if (outcome === 'left') skippedFiles.push(file.path)
    copies.note(file, outcome === 'back')
  }
  return { skippedFiles, unclearFiles: await orderUnclear([...unclear]) }
}

/** Leads files forth again. Gives those that were left alone. */
export async function leadForth(journey: Journey): Promise<readonly string[]> {
  const moved = new MovedFiles(journey.changes)
  const files = filesOf(journey.changes).filter(({ path }) => journey.isLed(path))
  const leadEach = async (files: readonly ChangedFile[]) => {
    const left: ChangedFile[] = []
    for (const file of files) {
      await hearFrom(file)
      if (!leadFileForth(journey, file, moved)) left.push(file)
    }
    return left
  }
  // Some have stood in the place of others.
  const left = await leadEach(await leadEach(files.toSorted(byRank).toReversed()))
  return left.map(({ path }) => path)
}

/** Whether a folder stands in the place of a file that can come back, or a file in that of its folder. */
function isBlocked({ changes, path }: ChangedFile, store: FileChangeStore): boolean {
  const { before } = changes[0]!
  const isInFile = (path: string): boolean => {
    const folder = dirname(path)
    const around = lookNow(folder)
    // The drive itself may be gone.
    return around ? !around.isDirectory() : folder !== path && isInFile(folder)
  }
  if (before === undefined || !(lookNow(path)?.isDirectory() || isInFile(path))) return false
  return before.startsWith(linkTo) || store.content(before) !== undefined
}

/**
 * New files go last, when it is known what doesn't come back. But links, which hold nothing, go first: one may stand in the
 * place of a folder.
 */
const byRank = (a: ChangedFile, b: ChangedFile) => rankOf(a) - rankOf(b)

function rankOf({ changes }: ChangedFile): number {
  const { after } = changes.at(-1)!
  if (changes[0]!.before === undefined) return after?.startsWith(linkTo) ? 0 : 3
  return after === undefined ? 1 : 2
}

/**
 * What follows works at once, so that nobody can change the file or make a link meanwhile. Where a drive is silent, only
 * "Undo" is to wait for it, and not all else.
 */
const hearFrom = ({ path }: ChangedFile) => lstat(dirname(path)).catch(() => {})

function leadFileBack(
  { isLed, isWhole, store }: Journey,
  file: ChangedFile,
  moved: MovedFiles,
  copies: OnlyCopies,
): 'back' | 'unclear' | 'left' {
  const { changes, path } = file
  const { before, mode } = changes[0]!
  // A link may just have come back.
  if (changes.some(({ forgotten }) => forgotten) || isBehindLink(path)) return 'left'
  const source = moved.find(before, isLed)
  const now = findNow(path)
  if (now !== 'folder' && hashOfFound(now) === before) return 'back'
  if (copies.mayBe(file)) return 'left'
  const spot = { path, now, mode, source, isOnlyCopy: (former: Uint8Array) => copies.mayBeIn(now, former) }
  /** Gives what it holds then, if it can get there. */
  const goBack = (steps: readonly Step[], isTrial = false): Content | undefined => {
    const end = walk(store, steps, now)
    // The merge has ended since, and its marks would stand in the source.
    if (!end || (isFile(now) && hasConflict(end.content.data) && !hasConflict(now.data))) return undefined
    return (isTrial ? canPut(end.content, spot) : arrive(store, end, spot)) ? end.content : undefined
  }
  const sure = changes.filter(({ whose }) => whose !== 'unclear')
  const whole = stepsOf(changes, 'back')
  // Where the first press has taken back the sure changes, they come again before all goes back.
  if (isWhole(path)) return goBack(whole) || goBack([...stepsOf(sure, 'forth'), ...whole]) ? 'back' : 'left'
  const isUnclear = sure.length < changes.length
  const end = sure.length > 0 ? goBack(stepsOf(sure, 'back')) : undefined
  if (end) return isUnclear && end.hash !== before ? 'unclear' : 'back'
  return isUnclear && goBack(whole, true) ? 'unclear' : 'left'
}

function leadFileForth({ isLed, isWhole, store }: Journey, file: ChangedFile, moved: MovedFiles): boolean {
  const { changes, path } = file
  // What had been moved here may have gone back to an old place that was surely the agent's to change.
  const isTaken = isWhole(path) || moved.find(changes.at(-1)!.after, isLed) !== undefined
  // What a command that was cut off has left last, nobody knows.
  const ended = changes.filter(({ isOpen }) => !isOpen)
  const taken = ended.filter(({ whose }) => whose !== 'unclear' || isTaken)
  const last = taken.at(-1)
  if (!last) return true
  if (isBehindLink(path)) return false
  const source = findAside(path, last.after) ?? moved.find(last.after, isLed)
  const now = findNow(path)
  // It was never taken back.
  if (now !== 'folder' && hashOfFound(now) === ended.at(-1)!.after) return true
  const end = walk(store, stepsOf(taken, 'forth'), now)
  return end !== undefined && arrive(store, end, { path, now, source, mode: taken[0]!.mode })
}

/** Hashes of what a file held; none when there was no file. */
interface Step {
  readonly from: string | undefined
  readonly to: string | undefined
  /** It can be taken only from there. To merge would take what a server has written since. */
  readonly isExact: boolean
  readonly comesAgain: boolean
}

function stepsOf(changes: readonly FileChange[], direction: 'back' | 'forth'): readonly Step[] {
  const forth = withoutLoops(changes).map(({ after, before, whose }) => ({
    from: before,
    to: after,
    isExact: whose !== 'named',
    comesAgain: direction === 'forth',
  }))
  if (direction === 'forth') return forth
  return forth.toReversed().map(({ from, to, ...traits }) => ({ from: to, to: from, ...traits }))
}

/**
 * Leaves out what has come to nothing. Two commands at once have begun from the same: what the first one has left is only a
 * part of what the other has.
 */
function withoutLoops(changes: readonly FileChange[]): readonly FileChange[] {
  const way: FileChange[] = []
  for (const change of changes) {
    const start = way.findIndex(({ before }) => before === change.before)
    way.splice(start < 0 ? way.length : start, way.length, change)
  }
  return way
}

interface End {
  readonly content: Content
  /** What the file held on its way, and is wanted on the way back. */
  readonly passed: readonly Uint8Array[]
}

/** Takes one step after the other. What others have changed between them and since stays; undefined where that can't be. */
function walk(store: FileChangeStore, steps: readonly Step[], now: Found): End | undefined {
  const passed: Uint8Array[] = []
  let content: Content = { hash: hashOfFound(now), ...(isFile(now) && { data: now.data }) }
  for (const step of steps) {
    if (content.data && content.hash === step.from) passed.push(content.data)
    const next = afterStep(store, step, content)
    if (!next) return undefined
    content = next
  }
  return { content, passed }
}

function afterStep(
  store: FileChangeStore,
  { comesAgain, from, isExact, to }: Step,
  { data, hash }: Content,
): Content | undefined {
  const wanted = to === undefined ? undefined : store.content(to)
  // Two commands at once may have made the same change.
  if ([from, to].includes(hash)) return { data: wanted, hash: to }
  const left = from === undefined || isExact ? undefined : store.content(from)
  const text =
    data && left && wanted && takeBack({ before: asText(wanted), after: asText(left), comesAgain }, asText(data))
  if (text === undefined) return undefined
  const merged = Buffer.from(text, 'latin1')
  return { data: merged, hash: hashOf(merged) }
}

/** Tells whether it could. */
function arrive(store: FileChangeStore, { content, passed }: End, spot: Spot): boolean {
  // Of what was too much for the journal, or unclear, it has only the hash.
  for (const data of passed) store.keep(data)
  return put(content, spot)
}

const conflictMarks = [/^<{7} /m, /^={7}\r?$/m, /^>{7} /m]

const hasConflict = (data: Uint8Array | undefined) =>
  data !== undefined && conflictMarks.every((mark) => mark.test(asText(data)))
