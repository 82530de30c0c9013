import { isReadFromRight, readLine } from './read-line.ts'

/** A piece of text as it is drawn on a page, whose y grows upwards. */
export interface TextItem {
  readonly str: string
  /** How the library has put its letters in order; `ttb` for text that runs down the page. */
  readonly dir: string
  /** The first two numbers tell where the text runs to, the last two where it begins. */
  readonly transform: readonly number[]
  readonly width: number
  readonly height: number
}

/** What somebody has written on the page, and two corners of its box. */
export interface FilledIn {
  readonly text: string
  readonly box: readonly number[]
}

/** A piece of text with the page turned so that it stands upright. */
export interface Piece {
  readonly text: string
  readonly dir?: string
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  /** By a person, so it is no part of a word beside it. */
  readonly isFilledIn?: true
}

interface Line {
  /** By how many degrees the page was turned. */
  readonly turn: number
  readonly y: number
  readonly height: number
  readonly pieces: Piece[]
}

/** The height of a letter, if it isn't known. */
const usualLetter = 10
/** In degrees. */
const leastTurn = 5
/** The cells of a row may be drawn one by one, each with a few lines. */
const openLines = 3
/** How far the heights of two lines may differ, in letters: of such as overlap, and of such as stand side by side. */
const near = 0.8
const beside = 0.2
/** From one line to the next, and the widest between words, in letters' heights. */
const paragraphGap = 1.9
const wordGap = 0.6
/** In letters, for neighbours in a table or form: the columns of a text are wider. */
const longestShorter = 20
const longestLonger = 50
/** The dots or numbers of a list may be drawn before it. */
const longestMark = 4

/**
 * The text of a page in the order in which it was drawn: the columns of a paper follow each other. Tables and forms may be
 * drawn column by column, too, but are read row by row.
 */
export function joinPdfTextItems(items: readonly TextItem[], filledIn: readonly FilledIn[] = []): string {
  const lines: Line[] = []
  for (const run of runsOf(linesOf(items))) place(run, lines)
  for (const field of filledIn) fillIn(field, lines, usualTurn(lines))
  const isPageFromRight = isReadFromRight(lines)
  return paragraphsOf(lines)
    .map((paragraph) => {
      const direction = { isPageFromRight, isFromRight: isReadFromRight(paragraph, isPageFromRight) }
      return paragraph.map(({ pieces }) => readLine(pieces, direction)).join('\n')
    })
    .join('\n\n')
    .trim()
}

function paragraphsOf(lines: readonly Line[]): Line[][] {
  const paragraphs: Line[][] = []
  for (const line of lines.filter(({ pieces }) => pieces.some(({ text }) => text.trim()))) {
    const above = paragraphs.at(-1)?.at(-1)
    const gap = above?.turn === line.turn ? (above.y - line.y) / Math.max(above.height, line.height) : Infinity
    if (gap <= paragraphGap) paragraphs.at(-1)!.push(line)
    else paragraphs.push([line])
  }
  return paragraphs
}

function linesOf(items: readonly TextItem[]): Line[] {
  const lines: Line[] = []
  for (const part of partsOf(items)) {
    const line = lines.slice(-openLines).findLast((line) => isSameLine(line, part) && isShortBeside(part, line))
    if (line) {
      line.pieces.push(...part.pieces)
      // What stands in the middle of several rows is drawn before them.
      if (lines.at(-1)!.y > line.y) lines.push(...lines.splice(lines.lastIndexOf(line), 1))
    } else lines.push(part)
  }
  return lines
}

/** What is drawn in one go at the same height, with the small signs above and below. */
function partsOf(items: readonly TextItem[]): Line[] {
  const parts: Line[] = []
  const tilt = tiltOf(items)
  for (const item of items) {
    const text = item.str.replaceAll('\0', '')
    if (!text) continue
    // The lines of Chinese or Japanese that run down the page follow each other from the right, as if it was turned.
    const turn = (nearestTurn(angleOf(item) - tilt + 360) % 360) + tilt - (item.dir === 'ttb' ? 90 : 0)
    const piece = pieceOf({ ...item, str: text }, turn)
    const alone = { turn, y: piece.y, height: piece.height, pieces: [piece] }
    const part = parts.at(-1)
    if (part?.turn !== turn) parts.push(alone)
    else if (isSameLine(part, alone) || !text.trim()) part.pieces.push(piece)
    else if (!isContinued(part.pieces.at(-1)!, piece)) parts.push(alone)
    else if (piece.height <= part.height && !isInitial(part, piece)) part.pieces.push(piece)
    else parts[parts.length - 1] = { ...alone, pieces: [...part.pieces, piece] }
  }
  return parts
}

const isSameLine = (a: Line, b: Line) =>
  a.turn === b.turn && Math.abs(a.y - b.y) <= Math.max(2.5, 0.45 * Math.min(a.height, b.height))

/** A little higher or lower, as the number of a footnote. */
function isContinued(last: Piece, next: Piece): boolean {
  const height = Math.max(last.height, next.height)
  const gap = next.x - (last.x + last.width)
  return Math.abs(gap) < 0.3 * height && Math.abs(last.y - next.y) < 0.6 * height
}

/** A large letter beside several lines, of which it begins the first. */
const isInitial = (part: Line, next: Piece) => part.height > 2 * next.height && lengthOf(part) <= 2

/** The lines of a scan aren't quite straight. */
function tiltOf(items: readonly TextItem[]): number {
  const tilts = items.map((item) => angleOf(item) - nearestTurn(angleOf(item))).sort((a, b) => a - b)
  return tilts[tilts.length >> 1] ?? 0
}

const angleOf = ({ transform: [a = 1, b = 0] }: TextItem) => (Math.atan2(b, a) * 180) / Math.PI
const nearestTurn = (angle: number) => Math.round(angle / leastTurn) * leastTurn

function pieceOf({ str, dir, transform, width, height }: TextItem, turn: number): Piece {
  const [a = 1, b = 0, c = 0, d = 1, x = 0, y = 0] = transform
  const isDown = dir === 'ttb'
  const [across, up] = [Math.hypot(a, b), Math.hypot(c, d)]
  // Of letters that are drawn as pictures, such as those of old papers, only the width is known.
  const letter =
    (across < up / 10 ? (2 * width) / str.length : Math.max(across, up, isDown ? 0 : height)) || usualLetter
  return { text: str, dir, ...turned(x, y, turn), width: isDown ? height : width, height: letter }
}

function turned(x: number, y: number, turn: number) {
  const angle = (turn * Math.PI) / 180
  return { x: x * Math.cos(angle) + y * Math.sin(angle), y: y * Math.cos(angle) - x * Math.sin(angle) }
}

/** Lines that follow each other down the page. */
function runsOf(lines: readonly Line[]): Line[][] {
  const runs: Line[][] = []
  for (const line of lines) {
    const above = runs.at(-1)?.at(-1)
    if (above?.turn === line.turn && above.y > line.y) runs.at(-1)!.push(line)
    else runs.push([line])
  }
  return runs
}

/** Puts a run behind the earlier lines, or beside them if it is the next column of a table. */
function place(run: readonly Line[], lines: Line[]): void {
  const pairs = run.map((line) => ({ line, other: lines.findLast((other) => isNear(line, other, near)) }))
  const found = pairs.flatMap(({ line, other }) => (other ? [{ line, other }] : []))
  if (found.length > 0 && !isNextColumn(found)) return void lines.push(...run)
  let above: Line | undefined
  for (const { line, other } of pairs) {
    const isJoined = other && isSameLine(line, other)
    if (isJoined) other.pieces.push(...line.pieces)
    else insert(line, lines, above)
    above = isJoined ? other : line
  }
}

const isNear = (a: Line, b: Line, share: number) =>
  a.turn === b.turn && Math.abs(a.y - b.y) <= share * Math.min(a.height, b.height)

/** So are words that were drawn in another go than the rest of their line, such as all bold ones. */
function isNextColumn(pairs: readonly { readonly line: Line; readonly other: Line }[]): boolean {
  const apart = pairs.filter(
    ({ line, other }) => !isSameLine(line, other) || gapOf(line, other) >= wordGap * line.height,
  )
  if (apart.length < pairs.length / 2) return true
  // Two lists side by side.
  if (pairs.filter(({ line, other }) => hasColumns(line) && hasColumns(other)).length > pairs.length / 2) return false
  // Two columns of a text, though formulas between its lines are short.
  if (apart.filter(({ line, other }) => !isShortBeside(line, other)).length > pairs.length / 3) return false
  const isRowByRow = pairs.filter(({ line, other }) => isNear(line, other, beside)).length >= pairs.length / 2
  const isOfNumbers = pairs.filter(({ line }) => isNumber(line)).length > pairs.length / 2 // for whatever stands there
  const isList = pairs.every(({ other }) => lengthOf(other) <= longestMark)
  const longer = pairs.reduce((sum, { line, other }) => sum + Math.max(lengthOf(line), lengthOf(other)), 0)
  return isRowByRow && (isOfNumbers || isList || longer <= longestLonger * pairs.length)
}

/** Perhaps with a unit. */
function isNumber(line: Line): boolean {
  const text = textsOf(line)
    .map((piece) => piece.text)
    .join('')
  return (text.match(/\p{N}/gu)?.length ?? 0) > (text.match(/\p{L}/gu)?.length ?? 0)
}

/** A blank may be as wide as the gap between two columns. */
const textsOf = ({ pieces }: Line) => pieces.filter(({ text }) => text.trim())

const hasColumns = (line: Line) =>
  textsOf(line).some(
    ({ x }, index, texts) => index > 0 && x - texts[index - 1]!.x - texts[index - 1]!.width > line.height,
  )

/** Negative where one stands within the other. */
function gapOf(a: Line, b: Line): number {
  const [left, right] = [textsOf(a), textsOf(b)].map((pieces) => ({
    start: Math.min(...pieces.map(({ x }) => x)),
    end: Math.max(...pieces.map(({ x, width }) => x + width)),
  }))
  return Math.max(left!.start - right!.end, right!.start - left!.end)
}

/** Chinese, Japanese and Korean signs are as wide as two letters. */
const wideSign = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/gu
const lengthOf = ({ pieces }: Line) =>
  pieces.reduce((length, { text }) => length + text.trim().replace(wideSign, '$&$&').length, 0)
const isShortBeside = (a: Line, b: Line) => Math.min(lengthOf(a), lengthOf(b)) <= longestShorter

/** By its height; behind `above`, in the same column. */
function insert(line: Line, lines: Line[], above?: Line): void {
  const start = above ? lines.indexOf(above) : 0
  const below = lines.findIndex(
    ({ turn, y }, index) =>
      (index >= start && turn === line.turn && y < line.y) || (above && index > start && y > lines[index - 1]!.y),
  )
  lines.splice(below < 0 ? lines.length : below, 0, line)
}

/** That of most letters. */
function usualTurn(lines: readonly Line[]): number {
  const lengths = [...Map.groupBy(lines, ({ turn }) => turn)].map(([turn, all]) => ({
    turn,
    length: all.reduce((sum, line) => sum + lengthOf(line), 0),
  }))
  return lengths.toSorted((a, b) => b.length - a.length)[0]?.turn ?? 0
}

/** Joins the line beside the box; without any, it stands alone. */
function fillIn({ box: [left = 0, bottom = 0, right = 0, top = 0], text }: FilledIn, lines: Line[], turn: number) {
  const corners = [turned(left, bottom, turn), turned(right, top, turn)]
  const [low = 0, high = 0] = corners.map(({ y }) => y).sort((a, b) => a - b)
  const [x = 0, end = 0] = corners.map((corner) => corner.x).sort((a, b) => a - b)
  const gapTo = ({ pieces }: Line) =>
    Math.min(...pieces.map((piece) => Math.max(x - piece.x - piece.width, piece.x - end, 0)))
  const [line] = lines
    .filter((line) => line.turn === turn && isBesideBox(line, low, high))
    .sort((a, b) => gapTo(a) - gapTo(b) || b.y - a.y)
  const { y, height } = line ?? { y: high - 1.2 * usualLetter, height: usualLetter }
  // Its label may stand within the box.
  const labels = (line?.pieces ?? []).filter((piece) => piece.x >= x && piece.x < end)
  const start = Math.max(x, ...labels.map((label) => label.x + 0.01))
  const piece: Piece = { text, x: start, y, width: end - start, height, isFilledIn: true }
  if (line) line.pieces.push(piece)
  else insert({ turn, y, height, pieces: [piece] }, lines)
}

/** Whether half of its letters' height, or of the box, is at the height of the other. */
function isBesideBox({ y, height }: Line, low: number, high: number): boolean {
  const shared = Math.min(high, y + 0.8 * height) - Math.max(low, y - 0.2 * height)
  return shared >= Math.min(height, high - low) / 2
}
