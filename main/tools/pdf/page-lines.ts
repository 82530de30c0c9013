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

/** A piece of text with the page turned so that it stands upright. */
export interface Piece {
  readonly text: string
  readonly dir?: string
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  /** What a person has filled in, or all lines of a cell: it is read already, and no part of a word beside it. */
  readonly isRead?: true
}

export interface Line {
  /** By how many degrees the page was turned. */
  readonly turn: number
  readonly y: number
  /** Where the lowest text stands, if it's a row whose cells have several lines. */
  readonly end?: number
  readonly height: number
  readonly pieces: Piece[]
}

/** The height of a letter, if it isn't known. */
export const usualLetter = 10
/** In degrees. */
const leastTurn = 5
/** The cells of a row may be drawn one by one, each with a few lines. */
const openLines = 3
/** In letters, for neighbours in a table or form: the columns of a text are wider. */
export const longestShorter = 20
/** From one line to the next, in letters' heights. */
const paragraphGap = 1.9

/** In the order in which they are drawn. */
export function linesOf(items: readonly TextItem[], tilt = tiltOf(items)): Line[] {
  const lines: Line[] = []
  for (const part of partsOf(items, tilt)) {
    const line = lines.slice(-openLines).findLast((line) => isSameLine(line, part) && isCellBeside(part, line))
    if (line) {
      line.pieces.push(...part.pieces)
      // What stands in the middle of several rows is drawn before them.
      if (lines.at(-1)!.y > line.y) lines.push(...lines.splice(lines.lastIndexOf(line), 1))
    } else lines.push(part)
  }
  return lines
}

const isCellBeside = (part: Line, line: Line) => isNumber(part) || isShortBeside(part, line)

/** What is drawn in one go at the same height, with the small signs above and below. */
function partsOf(items: readonly TextItem[], tilt: number): Line[] {
  const parts: Line[] = []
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
    else if (isContinued(part.pieces.at(-1)!, piece)) parts[parts.length - 1] = continued(part, alone)
    else parts.push(alone)
  }
  return parts
}

/** The line that both make. Its height is that of its letters, not of a small sign among them. */
export function continued(line: Line, next: Line): Line {
  const pieces = [...line.pieces, ...next.pieces]
  return next.height <= line.height && !isInitial(line, next) ? { ...line, pieces } : { ...next, pieces }
}

export const isSameLine = (a: Line, b: Line) =>
  a.turn === b.turn && distance(a, b) <= Math.max(2.5, 0.45 * Math.min(a.height, b.height))

/** From one to the other, up or down. */
export const distance = (a: Line, b: Line) => Math.max(0, (a.end ?? a.y) - b.y, (b.end ?? b.y) - a.y)

/** A little higher or lower, as the number of a footnote. */
function isContinued(last: Piece, next: Piece): boolean {
  const height = Math.max(last.height, next.height)
  const gap = next.x - (last.x + last.width)
  return Math.abs(gap) < 0.3 * height && Math.abs(last.y - next.y) < 0.6 * height
}

/** A large letter beside several lines, of which it begins the first. */
const isInitial = (part: Line, next: Line) => part.height > 2 * next.height && lengthOf(part) <= 2

/** The lines of a scan aren't quite straight. */
export function tiltOf(items: readonly TextItem[]): number {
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
  return {
    text: str,
    dir,
    ...turned(x, y, turn),
    width: isDown ? height : width,
    height: letter,
  }
}

export function turned(x: number, y: number, turn: number) {
  const angle = (turn * Math.PI) / 180
  return {
    x: x * Math.cos(angle) + y * Math.sin(angle),
    y: y * Math.cos(angle) - x * Math.sin(angle),
  }
}

/** That of most letters. */
export function usualTurn(lines: readonly Line[]): number {
  const lengths = [...Map.groupBy(lines, ({ turn }) => turn)].map(([turn, all]) => ({
    turn,
    length: all.reduce((sum, line) => sum + lengthOf(line), 0),
  }))
  return lengths.toSorted((a, b) => b.length - a.length)[0]?.turn ?? 0
}

/** Lines that follow each other down the page. */
export function runsOf(lines: readonly Line[]): Line[][] {
  const runs: Line[][] = []
  for (const line of lines) {
    const above = runs.at(-1)?.at(-1)
    if (above?.turn === line.turn && above.y > line.y) runs.at(-1)!.push(line)
    else runs.push([line])
  }
  return runs
}

/** Perhaps with a unit, or a sign such as the dot of a list. */
export function isNumber(line: Line): boolean {
  const text = textsOf(line)
    .map((piece) => piece.text)
    .join('')
  return (text.match(/\p{N}/gu)?.length ?? 0) >= (text.match(/\p{L}/gu)?.length ?? 0)
}

/** A blank may be as wide as the gap between two columns. */
export const textsOf = ({ pieces }: Pick<Line, 'pieces'>) => pieces.filter(({ text }) => text.trim())

export const hasColumns = (line: Line) =>
  textsOf(line).some(
    ({ x }, index, texts) => index > 0 && x - texts[index - 1]!.x - texts[index - 1]!.width > line.height,
  )

/** What stands apart on a line, in the order in which it's drawn. */
export function columnsOf(line: Line): Line[] {
  const columns: Line[] = []
  for (const piece of textsOf(line)) {
    const last = columns.at(-1)
    if (last && Math.abs(gapOf(last, { pieces: [piece] })) <= line.height) last.pieces.push(piece)
    else columns.push({ ...line, pieces: [piece] })
  }
  return columns
}

/** Negative where one stands within the other. */
export function gapOf(a: Pick<Line, 'pieces'>, b: Pick<Line, 'pieces'>): number {
  const [left, right] = [textsOf(a), textsOf(b)].map((pieces) => ({
    start: Math.min(...pieces.map(({ x }) => x)),
    end: Math.max(...pieces.map(({ x, width }) => x + width)),
  }))
  return Math.max(left!.start - right!.end, right!.start - left!.end)
}

/** Chinese, Japanese and Korean signs are as wide as two letters. */
const wideSign = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/gu
export const lengthOf = ({ pieces }: Line) =>
  pieces.reduce((length, { text }) => length + text.trim().replace(wideSign, '$&$&').length, 0)
export const isShortBeside = (a: Line, b: Line) => Math.min(lengthOf(a), lengthOf(b)) <= longestShorter

export function paragraphsOf(lines: readonly Line[]): Line[][] {
  const paragraphs: Line[][] = []
  for (const line of lines.filter(({ pieces }) => pieces.some(({ text }) => text.trim()))) {
    const above = paragraphs.at(-1)?.at(-1)
    const gap =
      above?.turn === line.turn ? ((above.end ?? above.y) - line.y) / Math.max(above.height, line.height) : Infinity
    if (gap <= paragraphGap) paragraphs.at(-1)!.push(line)
    else paragraphs.push([line])
  }
  return paragraphs
}
