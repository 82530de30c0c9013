import { TextDiff } from 'effect'

/** To compare longer texts, or more changes, would hold everything else up. In characters and lines. */
const longestText = 1_000_000
const mostEdits = 1000

/** A text before a change and after it. */
export interface TextChange {
  readonly before: string
  readonly after: string
  /** It was an "Undo", after which the agent's lines come again. */
  readonly comesAgain?: boolean
}

/**
 * The text as it would be if the change had never been made; what others have changed stays. Undefined where they have
 * changed the same lines, and for what isn't text: a database or picture made of two would be broken.
 */
export function takeBack({ before, after, comesAgain = false }: TextChange, now: string): string | undefined {
  if ([before, after, now].some((text) => text.length > longestText || text.includes('\0'))) return undefined
  const lines = linesOf(after)
  const undoing = replacements(lines, linesOf(before))
  const made = replacements(lines, linesOf(now))
  const others = made.filter((other) => !undoing.some((own) => isSame(own, other)))
  // New lines of both can stand one below the other.
  const haveRoom = (own: Replacement, other: Replacement) =>
    comesAgain && isNew(own, undoing, lines) && isNew(other, made, lines) && !haveAlike(own, other)
  const isTaken = (own: Replacement) => others.some((other) => isSamePlace(own, other) && !haveRoom(own, other))
  if (undoing.some(isTaken)) return undefined
  // Lines that others have moved, as by sorting, are gone from their place and still there.
  const inserted = new Set(others.flatMap(({ by }) => linesOf(by)))
  const isMoved = ({ end, start }: Replacement) =>
    start < end && lines.slice(start, end).every((line) => inserted.has(line))
  if (made.some((other) => !others.includes(other) && isMoved(other))) return undefined

  const pieces: string[] = []
  let place = 0
  for (const { start, end, by } of [...undoing, ...others].sort((a, b) => a.start - b.start || a.end - b.end)) {
    pieces.push(lines.slice(place, start).join(''), by)
    place = end
  }
  pieces.push(lines.slice(place).join(''))
  const text = pieces.filter(Boolean)
  // A last line without an end would run into what others have added below.
  return text.slice(0, -1).every((piece) => piece.endsWith('\n')) ? text.join('') : undefined
}

/** The lines from `start` up to `end`, which may be none, become another text. */
interface Replacement {
  readonly start: number
  end: number
  by: string
}

function replacements(lines: readonly string[], changed: readonly string[]): Replacement[] {
  const found: Replacement[] = []
  let place = 0
  for (const { _tag, items } of TextDiff.diff(lines, changed, { maxEdits: mostEdits })) {
    if (_tag === 'Equal') {
      place += items.length
      continue
    }
    let last = found.at(-1)
    if (last?.end !== place) {
      last = { start: place, end: place, by: '' }
      found.push(last)
    }
    if (_tag === 'Insert') last.by += items.join('')
    else last.end = place += items.length
  }
  return found
}

const isSamePlace = (a: Replacement, b: Replacement) =>
  (a.start < b.end && b.start < a.end) || (a.start === b.start && a.end === b.end)

/** Whether it only adds lines, and none that it takes away elsewhere: those are moved, as by sorting. */
function isNew({ by, end, start }: Replacement, all: readonly Replacement[], lines: readonly string[]): boolean {
  const gone = new Set(all.flatMap((each) => lines.slice(each.start, each.end)))
  return start === end && !linesOf(by).some((line) => gone.has(line))
}

/** Whether both have written the same, as an editor may save the agent's lines again. Lines without a word don't count. */
function haveAlike(a: Replacement, b: Replacement): boolean {
  const written = new Set(linesOf(a.by).filter((line) => /[\w\x80-\xFF]/.test(line)))
  return linesOf(b.by).some((line) => written.has(line))
}

const isSame = (a: Replacement, b: Replacement) => a.start === b.start && a.end === b.end && a.by === b.by

/** With their ends. */
const linesOf = (text: string) => text.split(/(?<=\n)/)

/** Nothing is lost on the way there and back, whatever the encoding. */
export const asText = (content: Uint8Array) => Buffer.from(content).toString('latin1')
