import type { FilledIn } from './filled-in.ts'
import { insert, joinColumn } from './join-lines.ts'
import {
  continued,
  distance,
  gapOf,
  isNumber,
  isSameLine,
  isShortBeside,
  type Line,
  lengthOf,
  linesOf,
  type Piece,
  paragraphsOf,
  runsOf,
  type TextItem,
  textsOf,
  tiltOf,
  turned,
  usualLetter,
  usualTurn,
} from './page-lines.ts'
import { type Direction, isReadFromRight, readLine } from './read-line.ts'
import { type Mark, textsByMark } from './texts-by-mark.ts'

/** A part of a page, which has others in it, or names texts or a field. */
export interface PagePart {
  readonly role?: string
  readonly id?: string
  readonly children?: readonly PagePart[]
}

/** The widest between words, and how far they may overlap, in letters' heights. */
const widestGap = 1
const overlap = 0.5
/** In letters. */
const longestLabel = 20
/** In lines. What is longer is a column of text. */
const longestCell = 6

/**
 * A page in the order that its file tells, with the fields that this leaves out. Undefined if it names fewer lines than it
 * leaves out.
 */
export function linesAlongTree(
  tree: PagePart,
  items: readonly (TextItem | Mark)[],
  filledIn: readonly FilledIn[],
): { readonly lines: Line[]; readonly otherFields: readonly FilledIn[] } | undefined {
  const names = [...new Set(namesIn(tree))]
  const texts = textsByMark(items, new Set(names))
  const tilt = tiltOf(items.filter((item) => 'str' in item))
  const read = (part: readonly TextItem[]) => linesOf(part, tilt).filter((line) => textsOf(line).length > 0)
  const parts = new Map(
    [...texts.named].map(([name, part]) => [
      name,
      read(part).map((line, index): Line => (index > 0 ? { ...line, isNext: true } : line)),
    ]),
  )
  const unnamed = texts.unnamed.flatMap((part) => paragraphsOf(read(part)))
  const loose = read(texts.loose)
  const named = [...parts.values()].flat()
  const leftOut = [...unnamed.flat(), ...loose]
  if (named.length < leftOut.length) return

  const isFromRight = isReadFromRight([...named, ...leftOut])
  const direction = { isPageFromRight: isFromRight, isFromRight }
  const turn = usualTurn(named)
  const apart = unnamed.filter((part) => !joinWords(part, parts, isFromRight))
  // Fields that were added later may be named behind all texts, which tells nothing.
  const lastText = names.findLastIndex((name) => parts.get(name)?.length)
  const fields = new Set(names.slice(0, lastText))
  for (const field of filledIn) if (fields.has(nameOf(field))) parts.set(nameOf(field), [lineOf(field, turn)])

  const lines = withColumns(linesIn(tree, parts, direction))
  const joinRow = (part: readonly Line[]) => {
    const row = lines.findLast((line) => isInRow(part, line))
    row?.pieces.push(cellOf(part, direction))
    return row !== undefined
  }
  for (const run of runsOf(loose)) {
    const rest = paragraphsOf(run).filter((part) => !joinRow(part))
    if (!joinColumn(rest.flat(), lines)) for (const part of rest) insert(part, lines)
  }
  for (const part of apart) {
    if (joinRow(part)) continue
    if (isColumnBeside(part, lines)) joinColumn(part, lines)
    else insert(part, lines)
  }
  return { lines, otherFields: filledIn.filter((field) => !fields.has(nameOf(field))) }
}

const namesIn = ({ children = [], id }: PagePart): string[] => [...(id ? [id] : []), ...children.flatMap(namesIn)]
const nameOf = ({ id }: FilledIn) => `pdfjs_internal_id_${id}`

/** What was filled in, at the top of its box. */
function lineOf({ box: [left = 0, bottom = 0, right = 0, top = 0], text }: FilledIn, turn: number): Line {
  const [a, b] = [turned(left, bottom, turn), turned(right, top, turn)]
  const end = Math.min(a.y, b.y) + 0.2 * usualLetter
  const y = Math.max(end, Math.max(a.y, b.y) - 1.2 * usualLetter)
  const place = { x: Math.min(a.x, b.x), y, width: Math.abs(a.x - b.x), height: usualLetter }
  return { turn, y, end, height: usualLetter, pieces: [{ text, ...place, isRead: true }] }
}

/** Adds words that the tree doesn't name to the text before or behind them on their line. */
function joinWords(words: readonly Line[], parts: Map<string, readonly Line[]>, isFromRight: boolean): boolean {
  // A number that stands beside the first line of a text isn't in its middle.
  const isInOrder = (part: readonly Line[], next: readonly Line[]) =>
    part.length + next.length === 2 || part.at(-1)!.pieces[0]!.x < next[0]!.pieces[0]!.x !== isFromRight
  for (const [name, part] of parts) {
    if (isContinuedBy(part, words) && isInOrder(part, words)) parts.set(name, linked(part, words))
    else if (isContinuedBy(words, part) && isInOrder(words, part)) parts.set(name, linked(words, part))
    else continue
    return true
  }
  return false
}

/** By the next word on the line, or a small sign above or below; `isFarToo` if it may stand anywhere on the line. */
function isContinuedBy(part: readonly Line[], next: readonly Line[], isFarToo = false): boolean {
  const [line, first] = [part.at(-1), next[0]]
  if (!line || line.turn !== first?.turn) return false
  const height = Math.max(line.height, first.height)
  if (distance(line, first) >= 0.6 * height) return false
  const gap = gapOf(line, first)
  return gap > -overlap * height && (isFarToo || gap < widestGap * height)
}

const linked = (part: readonly Line[], [first, ...next]: readonly Line[]): Line[] => [
  ...part.slice(0, -1),
  continued(part.at(-1)!, first!),
  ...next,
]

/** The lines of a part. What stands side by side in it are the cells of a row, which is one line. */
function linesIn(
  { children = [], id, role }: PagePart,
  parts: Map<string, readonly Line[]>,
  direction: Direction,
): readonly Line[] {
  if (id) {
    const named = parts.get(id) ?? []
    parts.delete(id) // some trees name a text twice
    return named
  }
  const isTableRow = role === 'TR'
  const isItem = role === 'LI' || role === 'LBody' // its dot or number may stand far before it
  const lines: Line[] = []
  let row: (readonly Line[])[] = []
  const endRow = () => {
    lines.push(...(row.length > 1 ? [rowOf(row, direction)] : row.flat()))
    row = []
  }
  const inside = children.map((child) => linesIn(child, parts, direction)).filter((part) => part.length > 0)
  for (const [index, part] of inside.entries()) {
    const last = row.at(-1) ?? []
    const isColumn = isColumnBeside(part, last)
    // Of two texts side by side, the last line of one is no cell beside the whole of the other, nor is the first.
    const isBeside =
      isTableRow ||
      (isLevel(part, row.flat()) && !isLevel(part, lines.slice(-1)) && !isBelow(inside[index + 1], part, row.flat()))
    const isOfNumbers = !isTableRow && [part, ...row].some(isListOfNumbers)
    const isCell = isBeside && !isColumn && !isOfNumbers && row.every((cell) => isCellBeside(part, cell))
    const isText = isItem || !isCell || (part.length === 1 && !part[0]!.pieces[0]!.isRead)
    const isFarToo = isItem || (!isCell && last.length > 0 && isShortBeside(last.at(-1)!, part[0]!))
    const above = lines.at(-1)
    if (!isTableRow && isText && isContinuedBy(last, part, isFarToo)) row[row.length - 1] = linked(last, part)
    // A number behind a text that had another one below it.
    else if (!isCell && above && isRow(above) && part.every(isNumber) && isInRow(part, above) && isApart(part, last))
      above.pieces.push(cellOf(part, direction))
    else {
      if (isColumn) row.pop()
      if (!isCell) endRow()
      if (isColumn) lines.push(...last)
      row.push(part)
    }
  }
  endRow()
  return lines
}

const isCellBeside = (part: readonly Line[], other: readonly Line[]) =>
  [part, other].every((cell) => cell.length === 1 || (cell.length <= longestCell && !cell.some(isRow))) &&
  part[0]!.turn === other[0]!.turn &&
  isApart(part, other)

/** Whether the next part stands below this one, but still beside the others. */
const isBelow = (next: readonly Line[] | undefined, part: readonly Line[], others: readonly Line[]) =>
  next !== undefined && next[0]!.y < part.at(-1)!.y && isLevel(next, others) && !isApart(next, part)

/** Not one that goes on in the next line. */
const isListOfNumbers = (lines: readonly Line[]) =>
  lines.length > 1 && lines.filter((line) => isNumber(line) && !line.isNext).length > lines.length / 2

const isRow = ({ pieces }: Line) => pieces.length > 1 && pieces.every(({ isRead }) => isRead)
/** Neither above nor below. */
const isApart = (part: readonly Line[], other: readonly Line[]) => gapOf(joined(part), joined(other)) >= 0
const joined = (lines: readonly Line[]) => ({ pieces: lines.flatMap(({ pieces }) => pieces) })

/** Whether a quarter of the lower one is at the height of the other. */
function isLevel(part: readonly Line[], other: readonly Line[]): boolean {
  if (part[0]?.turn !== other[0]?.turn) return false
  const [a, b] = [heightsOf(part), heightsOf(other)]
  return Math.min(a.top, b.top) - Math.max(a.bottom, b.bottom) >= Math.min(a.top - a.bottom, b.top - b.bottom) / 4
}

const heightsOf = (lines: readonly Line[]) => ({
  top: Math.max(...lines.map(({ height, y }) => y + 0.8 * height)),
  bottom: Math.min(...lines.map(({ end, height, y }) => (end ?? y) - 0.2 * height)),
})

function rowOf(cells: readonly (readonly Line[])[], direction: Direction): Line {
  const lines = cells.flat()
  return {
    turn: lines[0]!.turn,
    y: Math.max(...lines.map(({ y }) => y)),
    end: Math.min(...lines.map(({ end, y }) => end ?? y)),
    height: Math.max(...lines.map(({ height }) => height)),
    pieces: cells.map((cell) => cellOf(cell, direction)),
  }
}

function cellOf(lines: readonly Line[], direction: Direction): Piece {
  const texts = lines.flatMap(textsOf)
  const x = Math.min(...texts.map((text) => text.x))
  const width = Math.max(...texts.map((text) => text.x + text.width)) - x
  const text = lines.map(({ pieces }) => readLine(pieces, direction)).join(' ')
  return { text, x, y: lines[0]!.y, width, height: lines[0]!.height, isRead: true }
}

/** Some name a table column by column. Where one has numbers, what belongs together stands on one line. */
function withColumns(all: readonly Line[]): Line[] {
  const lines: Line[] = []
  for (const run of runsOf(all)) {
    const others = run.map((line) => lines.findLast((other) => isSameLine(line, other) && gapOf(line, other) >= 0))
    const end = others.findIndex((other) => !other)
    const column = run.slice(0, end < 0 ? run.length : end)
    const isColumn = isColumnBeside(column, lines)
    for (const [index, line] of run.entries()) {
      if (isColumn && index < column.length) others[index]!.pieces.push(...line.pieces)
      else lines.push(line)
    }
  }
  return lines
}

/** Whether both make a table with numbers. */
function isColumnBeside(column: readonly Line[], lines: readonly Line[]): boolean {
  const others = column.flatMap((line) => lines.findLast((other) => isSameLine(line, other)) ?? [])
  if (column.length < 2 || others.length < column.length) return false
  return [column, others].some((side) => side.filter(isNumber).length > side.length / 2)
}

/** Whether a part that the tree leaves out is a cell of a row. A longer text beside it isn't. */
function isInRow(part: readonly Line[], line: Line): boolean {
  if (!isLevel(part, [line]) || textsOf(line).some((text) => gapOf(joined(part), { pieces: [text] }) < 0)) return false
  if (part.length === 1) return isRow(line) || isNumber(part[0]!) || lengthOf(line) <= longestLabel
  const [a, b] = [heightsOf(part), heightsOf([line])]
  return isRow(line) && part.length <= longestCell && a.top - a.bottom <= 3 * (b.top - b.bottom)
}
