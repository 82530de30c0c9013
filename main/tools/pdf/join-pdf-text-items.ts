/** A piece of text as it stands on a page, whose y grows upwards. */
export interface TextItem {
  readonly str: string
  /** The last two numbers are where it begins. */
  readonly transform: readonly number[]
  readonly width: number
  readonly height: number
  readonly hasEOL: boolean
}

interface Piece {
  readonly text: string
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

interface Line {
  readonly y: number
  readonly height: number
  readonly pieces: Piece[]
}

/** A line that was left this long ago isn't continued: its neighbour in the next column is another one. */
const openLines = 6

/** The text of a page, its lines and columns where they stand on it. */
export function joinPdfTextItems(items: readonly TextItem[]): string {
  let text = ''
  let above: Line | undefined
  for (const line of linesOf(items).toSorted((a, b) => b.y - a.y)) {
    const written = writeLine(line.pieces)
    if (!written) continue
    if (above && above.y - line.y > 1.9 * Math.max(above.height, line.height)) text += '\n'
    text += `${written}\n`
    above = line
  }
  return text.trim()
}

function linesOf(items: readonly TextItem[]): Line[] {
  const lines: Line[] = []
  for (const item of items) {
    if (!item.str && !item.hasEOL) continue
    const piece = pieceOf(item)
    const line = lines
      .slice(-openLines)
      .findLast(({ y, height }) => Math.abs(y - piece.y) <= Math.max(2.5, 0.45 * Math.min(height, piece.height)))
    if (line) line.pieces.push(piece)
    else lines.push({ y: piece.y, height: piece.height, pieces: [piece] })
  }
  return lines
}

function pieceOf({ str, transform, width, height }: TextItem): Piece {
  const [a = 1, b = 0, c = 0, d = 1, x = 0, y = 0] = transform
  return { text: str, x, y, width, height: Math.max(Math.hypot(a, b), Math.hypot(c, d), height) || 10 }
}

function writeLine(pieces: readonly Piece[]): string {
  let text = ''
  let last: Piece | undefined
  let space = ''
  for (const piece of pieces.toSorted((a, b) => a.x - b.x)) {
    if (!piece.text.trim()) {
      space = piece.text // it may be as wide as the gap between two columns
      continue
    }
    if (last && !/[ \t]$/.test(text)) text += gapBetween(last, piece) || space
    text += piece.text
    last = piece
    space = ''
  }
  return text.replace(/(?<![ \t])[ \t]+$/, '')
}

function gapBetween(last: Piece, next: Piece): string {
  const gap = next.x - (last.x + last.width)
  const height = Math.min(last.height, next.height)
  if (gap > Math.max(24, 2.2 * height)) return '  '
  return gap > Math.max(1.5, 0.18 * height) && !next.text.startsWith(' ') ? ' ' : ''
}
