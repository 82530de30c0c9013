import {
  distance,
  gapOf,
  hasColumns,
  isNumber,
  isSameLine,
  isShortBeside,
  type Line,
  lengthOf,
  longestShorter,
} from './page-lines.ts'

/** How far the heights of two lines may differ, in letters: of such as overlap, and of such as stand side by side. */
const near = 0.8
const beside = 0.2
/** The widest between words, in letters' heights. */
const wordGap = 0.6
/** In letters, for neighbours in a table or form. */
const longestLonger = 50

/**
 * Puts lines beside earlier ones, if they are the next column of a table, and those that stand beside none by their height. Gives
 * whether they are.
 */
export function joinColumn(run: readonly Line[], lines: Line[]): boolean {
  const pairs = run.map((line) => ({ line, other: lines.findLast((other) => isNear(line, other, near)) }))
  const found = pairs.flatMap(({ line, other }) => (other ? [{ line, other }] : []))
  if (found.length > 0 && !isNextColumn(found)) return false
  for (const { line, other } of pairs) {
    if (other && isSameLine(line, other)) other.pieces.push(...line.pieces)
    else insert([line], lines)
  }
  return true
}

const isNear = (a: Line, b: Line, share: number) =>
  a.turn === b.turn && distance(a, b) <= share * Math.min(a.height, b.height)

/** So are words that were drawn in another go than the rest of their line, such as all bold ones. */
function isNextColumn(pairs: readonly { readonly line: Line; readonly other: Line }[]): boolean {
  const apart = pairs.filter(
    ({ line, other }) => !isSameLine(line, other) || gapOf(line, other) >= wordGap * line.height,
  )
  if (apart.length < pairs.length / 2) return true
  const isRowByRow = pairs.filter(({ line, other }) => isNear(line, other, beside)).length >= pairs.length / 2
  const [lines, others] = [pairs.map(({ line }) => line), pairs.map(({ other }) => other)]
  if (isRowByRow && (isOfNumbers(lines, others) || isOfNumbers(others, lines))) return true
  // Two lists side by side.
  if (pairs.filter(({ line, other }) => hasColumns(line) && hasColumns(other)).length > pairs.length / 2) return false
  // Two columns of a text, though formulas between its lines are short.
  if (apart.filter(({ line, other }) => !isShortBeside(line, other)).length > pairs.length / 3) return false
  const longer = pairs.reduce((sum, { line, other }) => sum + Math.max(lengthOf(line), lengthOf(other)), 0)
  return isRowByRow && longer <= longestLonger * pairs.length
}

/** Whatever stands beside short numbers makes a table with them. An index has long lists of numbers on both sides. */
const isOfNumbers = (column: readonly Line[], others: readonly Line[]) =>
  column.filter((line) => isNumber(line) && lengthOf(line) <= longestShorter).length > column.length / 2 &&
  others.filter(isNumber).length <= others.length / 2

/** Puts a part where its height is, behind the last text above it in its own column. */
export function insert(part: readonly Line[], lines: Line[]): void {
  const [first] = part
  if (!first) return
  const isAbove = (other?: Line) => other?.turn === first.turn && other.y > first.y
  const isBelow = (other: Line) => other.turn === first.turn && other.y <= first.y
  const inColumn = lines.findLastIndex((other) => isAbove(other) && gapOf(first, other) < 0)
  const above = inColumn < 0 ? lines.findLastIndex(isAbove) : inColumn
  let place = above < 0 ? lines.findIndex(isBelow) : above + 1
  while (above >= 0 && isAbove(lines[place]) && lines[place]!.y < lines[place - 1]!.y) place++
  lines.splice(lines.some(isBelow) ? place : lines.length, 0, ...part)
}
