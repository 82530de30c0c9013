import type { FilledIn } from './filled-in.ts'
import { insert, joinColumn } from './join-lines.ts'
import type { PagePart } from './lines-of-part.ts'
import {
  type Line,
  linesOf,
  type Piece,
  paragraphsOf,
  runsOf,
  type TextItem,
  turned,
  usualLetter,
  usualTurn,
} from './page-lines.ts'
import { linesAlongTree } from './read-along-tree.ts'
import { isReadFromRight, readLine } from './read-line.ts'
import type { Mark } from './texts-by-mark.ts'

/**
 * The text of a page in the order that its file tells. Without that, it's the one in which the page was drawn: the columns of a
 * paper follow each other. Tables and forms may be drawn column by column, too, but are read row by row.
 */
export function joinPdfTextItems(
  items: readonly (TextItem | Mark)[],
  filledIn: readonly FilledIn[] = [],
  tree?: PagePart | null,
): string {
  const told = tree && linesAlongTree(tree, items, filledIn)
  const lines = told?.lines ?? linesAsDrawn(items.filter((item) => 'str' in item))
  for (const field of told?.otherFields ?? filledIn) fillIn(field, lines, usualTurn(lines))
  const isPageFromRight = isReadFromRight(lines)
  return paragraphsOf(lines)
    .map((paragraph) => {
      const direction = { isPageFromRight, isFromRight: isReadFromRight(paragraph, isPageFromRight) }
      return paragraph.map(({ pieces }) => readLine(pieces, direction)).join('\n')
    })
    .join('\n\n')
    .trim()
}

function linesAsDrawn(items: readonly TextItem[]): Line[] {
  const lines: Line[] = []
  for (const run of runsOf(linesOf(items))) if (!joinColumn(run, lines)) lines.push(...run)
  return lines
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
  const piece: Piece = { text, x: start, y, width: end - start, height, isRead: true }
  if (line) line.pieces.push(piece)
  else insert([{ turn, y, height, pieces: [piece] }], lines)
}

/** Whether half of its letters' height, or of the box, is at the height of the other. */
function isBesideBox({ y, height }: Line, low: number, high: number): boolean {
  const shared = Math.min(high, y + 0.8 * height) - Math.max(low, y - 0.2 * height)
  return shared >= Math.min(height, high - low) / 2
}
