import {
  continued,
  distance,
  gapOf,
  isNumber,
  isSameLine,
  type Line,
  lengthOf,
  type Piece,
  textsOf,
} from './page-lines.ts'
import { type Direction, readLine } from './read-line.ts'

/** A part of a page, which has others in it, or names texts or a field. */
export interface PagePart {
  readonly role?: string
  readonly id?: string
  readonly children?: readonly PagePart[]
}

type Lines = readonly Line[]

/** The widest between words, and how far they may overlap, in letters' heights. */
const widestGap = 1
const overlap = 0.5
/** In letters. */
const longestLabel = 20
/** In lines. What is longer is a column of text. */
const longestCell = 6

/**
 * The lines of a part, out of those of what it names, in its order. What stands side by side in it are the cells of a row, which
 * is one line. Unless the file calls it a row, one of them has to have a single line.
 */
export function linesOfPart(
  { children = [], id, role }: PagePart,
  named: Map<string, Lines>,
  direction: Direction,
): Lines {
  if (id) {
    const lines = named.get(id) ?? []
    named.delete(id) // some trees name a text twice
    return lines
  }
  const isTableRow = role === 'TR'
  // A dot, a number or a tab may stand far before the rest of its text.
  const isItem = role === 'P' || role === 'LI' || role === 'LBody'
  const parts = children.map((child) => linesOfPart(child, named, direction)).filter((part) => part.length > 0)
  const lines: Line[] = []
  let row: Lines[] = []
  const endRow = () => {
    // Lists on a slide, addresses and columns of text keep their lines.
    const isOneLine = row.length > 1 && (isTableRow || row.some((cell) => cell.length === 1))
    lines.push(...(isOneLine ? [rowOf(row, direction)] : row.flat()))
    row = []
  }
  for (const [index, part] of parts.entries()) {
    const last = row.at(-1) ?? []
    const above = lines.slice(-1)
    const isColumn = isColumnBeside(part, last)
    const isCell =
      !isColumn &&
      row.every((cell) => isCellBeside(part, cell)) &&
      (isTableRow || isBesideRow(part, row.flat(), { above, next: parts[index + 1] }))
    // A text goes on in the next part, but neither in what was filled in nor in another text beside it.
    const isText = isItem || !isCell || (part.length === 1 && !part[0]!.pieces[0]!.isRead)
    if (!isTableRow && isText && isContinuedBy(last, part, isItem)) row[row.length - 1] = linked(last, part)
    else if (!isCell && isNumberBehind(part, last, above)) above[0]!.pieces.push(cellOf(part, direction))
    else {
      if (isColumn) row.pop() // it stays as it is, with the other beside it
      if (!isCell) endRow()
      if (isColumn) lines.push(...last)
      row.push(part)
    }
  }
  endRow()
  return lines
}

/** By the next word on the line, or a small sign above or below. The text of a list's item may stand further away. */
export function isContinuedBy(part: Lines, next: Lines, isItem = false): boolean {
  const [line, first] = [part.at(-1), next[0]]
  if (!line || line.turn !== first?.turn) return false
  const height = Math.max(line.height, first.height)
  if (distance(line, first) >= 0.6 * height) return false
  const gap = gapOf(line, first)
  return gap > -overlap * height && (isItem || gap < widestGap * height)
}

/** Both as one text. */
export const linked = (part: Lines, [first, ...next]: Lines): Line[] => [
  ...part.slice(0, -1),
  continued(part.at(-1)!, first!),
  ...next,
]

const isCellBeside = (part: Lines, other: Lines) =>
  [part, other].every((cell) => cell.length === 1 || (cell.length <= longestCell && !cell.some(isRow))) &&
  part[0]!.turn === other[0]!.turn &&
  isApart(part, other)

interface Neighbours {
  readonly above: Lines
  readonly next: Lines | undefined
}

/** Not a single line of a column, of which others stand above or below it, beside the same text. */
function isBesideRow(part: Lines, row: Lines, { above, next = [] }: Neighbours): boolean {
  const isColumn = next.length > 0 && next[0]!.y < part.at(-1)!.y && isLevel(next, row) && !isApart(next, part)
  return isLevel(part, row) && !isLevel(part, above) && !isColumn
}

/** Whether a number belongs to the row above. The text before it had another one below. */
const isNumberBehind = (part: Lines, last: Lines, above: Lines) =>
  above.some(isRow) && part.every(isNumber) && isApart(part, last) && isInRow(part, above[0]!)

/** Whether both make a table with numbers. */
export function isColumnBeside(column: Lines, lines: Lines): boolean {
  const others = column.flatMap((line) => lines.findLast((other) => isSameLine(line, other)) ?? [])
  if (column.length < 2 || others.length < column.length) return false
  return [column, others].some((side) => side.filter(isNumber).length > side.length / 2)
}

/** Whether a part is one more cell on a line. A longer text beside it isn't. */
export function isInRow(part: Lines, line: Line): boolean {
  if (!isLevel(part, [line]) || textsOf(line).some((text) => gapOf(joined(part), { pieces: [text] }) < 0)) return false
  if (part.length === 1) return isRow(line) || isNumber(part[0]!) || lengthOf(line) <= longestLabel
  const [a, b] = [heightsOf(part), heightsOf([line])]
  return isRow(line) && part.length <= longestCell && a.top - a.bottom <= 3 * (b.top - b.bottom)
}

const isRow = ({ pieces }: Line) => pieces.length > 1 && pieces.every(({ isRead }) => isRead)
/** Neither above nor below. */
const isApart = (part: Lines, other: Lines) => gapOf(joined(part), joined(other)) >= 0
const joined = (lines: Lines) => ({ pieces: lines.flatMap(({ pieces }) => pieces) })

/** Whether a quarter of the lower one is at the height of the other. */
function isLevel(part: Lines, other: Lines): boolean {
  if (part[0]?.turn !== other[0]?.turn) return false
  const [a, b] = [heightsOf(part), heightsOf(other)]
  return Math.min(a.top, b.top) - Math.max(a.bottom, b.bottom) >= Math.min(a.top - a.bottom, b.top - b.bottom) / 4
}

const heightsOf = (lines: Lines) => ({
  top: Math.max(...lines.map(({ height, y }) => y + 0.8 * height)),
  bottom: Math.min(...lines.map(({ end, height, y }) => (end ?? y) - 0.2 * height)),
})

function rowOf(cells: readonly Lines[], direction: Direction): Line {
  const lines = cells.flat()
  return {
    turn: lines[0]!.turn,
    y: Math.max(...lines.map(({ y }) => y)),
    end: Math.min(...lines.map(({ end, y }) => end ?? y)),
    height: Math.max(...lines.map(({ height }) => height)),
    pieces: cells.map((cell) => cellOf(cell, direction)),
  }
}

/** All lines as one piece of text. */
export function cellOf(lines: Lines, direction: Direction): Piece {
  const texts = lines.flatMap(textsOf)
  const x = Math.min(...texts.map((text) => text.x))
  const width = Math.max(...texts.map((text) => text.x + text.width)) - x
  const text = lines.map(({ pieces }) => readLine(pieces, direction)).join(' ')
  return { text, x, y: lines[0]!.y, width, height: lines[0]!.height, isRead: true }
}
