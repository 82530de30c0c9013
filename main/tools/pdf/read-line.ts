import bidiFactory from 'bidi-js'
import type { Piece } from './page-lines.ts'

/** How most of the page is read, and how the paragraph. */
export interface Direction {
  readonly isPageFromRight: boolean
  readonly isFromRight: boolean
}

/**
 * What stands on a line as it is read, with two blanks between columns. Hebrew and Arabic are drawn in parts, and the library
 * has put the letters of each in order: they are turned back, put side by side, and read as a whole.
 */
export function readLine(pieces: readonly Piece[], { isPageFromRight, isFromRight }: Direction): string {
  const isTurned = ({ text }: Piece) => hasFromRight.test(text) || (isPageFromRight && isWrittenFromRight(text))
  if (!pieces.some(isTurned)) return cellsOf(pieces, ({ text }) => text).join('  ')
  const cells = cellsOf(withMarks(pieces), asSeen, (text) => {
    const seen = withBracketsAsSeen(text)
    if (hasFromRight.test(seen)) return inReadingOrder(seen, isFromRight || !hasFromLeft.test(seen))
    return isWrittenFromRight(seen) ? inReadingOrder(seen, true) : seen
  })
  return (isPageFromRight ? cells.reverse() : cells).join('  ')
}

/** Whether most words run from right to left. If they are as many as the others, or there are none, `otherwise` holds. */
export function isReadFromRight(lines: readonly { readonly pieces: readonly Piece[] }[], otherwise = false): boolean {
  if (!lines.some(({ pieces }) => pieces.some(({ text }) => hasFromRight.test(text)))) {
    return otherwise && !lines.some(({ pieces }) => pieces.some(({ text }) => hasFromLeft.test(text)))
  }
  const words = lines.flatMap(({ pieces }) =>
    cellsOf(pieces, ({ text }) => text)
      .join(' ')
      .split(/\s+/),
  )
  const fromRight = words.filter((word) => hasFromRight.test(word)).length
  const fromLeft = words.filter((word) => hasFromLeft.test(word)).length
  return fromRight === fromLeft ? otherwise : fromRight > fromLeft
}

/** Those of Hebrew, Arabic and their relatives, also as fonts draw them within a word. */
const hasFromRight = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/
const hasFromLeft = /\p{Lu}|\p{Ll}/u
const hasArabic = /\p{Script=Arabic}/u
const signOfNumber = /(?<![\p{L}\p{N}])[-+−](?=\p{N})/gu

/** Numbers, but for such as "+44 20", and a sentence that seems to begin with its end. */
const isWrittenFromRight = (text: string) => /^(?!\+)[\p{N}\p{P}\p{S}\s]*$/u.test(text) || /^[.!?:,;]\S+\s/.test(text)

/** What stands between the wide gaps of a line, from left to right. What was filled in stands alone, and is read already. */
function cellsOf(pieces: readonly Piece[], textOf: (piece: Piece) => string, read = (text: string) => text): string[] {
  const cells: string[] = []
  let cell = ''
  let last: Piece | undefined
  let space: Piece | undefined
  const end = () => {
    const text = cell.replace(/(?<![ \t])[ \t]+$/, '')
    if (text) cells.push(last?.isRead ? text : read(text))
    cell = ''
  }
  for (const piece of pieces.toSorted((a, b) => a.x - b.x)) {
    if (!piece.text.trim()) {
      space = piece // it may be as wide as the gap between two columns
      continue
    }
    // What is drawn in another font stands on the blank that the library has put there.
    const blank = space && space.x < piece.x - 0.1 ? space.text : ''
    const gap = last && !/[ \t]$/.test(cell) ? gapBetween(last, piece) || blank : ''
    if (gap.length > 1) end()
    else cell += gap
    cell += textOf(piece)
    last = piece
    space = undefined
  }
  end()
  return cells
}

function gapBetween(last: Piece, next: Piece): string {
  const gap = next.x - (last.x + last.width)
  const height = Math.min(last.height, next.height)
  if (last.isRead || next.isRead || gap > Math.max(24, 2.2 * height)) return '  '
  return gap > Math.max(1.5, 0.18 * height) && !next.text.startsWith(' ') ? ' ' : ''
}

const isMark = /^\s*\p{M}+$/u

/** A vowel sign is drawn right before its letter or, where all is drawn from the right, behind it. */
function withMarks(pieces: readonly Piece[]): Piece[] {
  const isLetter = ({ text }: Piece) => text.trim() !== '' && !isMark.test(text)
  return pieces.map((piece, index) => {
    if (!isMark.test(piece.text)) return piece
    const before = pieces.slice(0, index).findLast(isLetter)
    const after = pieces.slice(index).find(isLetter)
    const letter = after && (!before || after.x > before.x) ? after : before
    return letter ? { ...piece, text: piece.text.trim(), x: letter.x - 0.01, width: 0 } : piece
  })
}

/** The package is what its types call its default export. */
const bidi = (bidiFactory as unknown as typeof bidiFactory.default)()
type Levels = ReturnType<typeof bidi.getEmbeddingLevels>

/** The letters of a piece as they stand on the page, from left to right. */
const asSeen = ({ dir, isRead, text }: Piece) =>
  hasFromRight.test(text) && !isRead
    ? flipped(text, bidi.getEmbeddingLevels(text, dir === 'rtl' ? 'rtl' : 'ltr'))
    : text

/** Some programs name a bracket by what it means, others by how it looks: its words stand on the side where it is open. */
const withBracketsAsSeen = (text: string) =>
  text.replace(/[()[\]]/g, (bracket, index: number) => {
    const pair = '()'.includes(bracket) ? '()' : '[]'
    for (const words of [/\S/, /[\p{L}\p{N}%"]/u]) {
      const isAfter = words.test(text[index + 1] ?? '')
      if (isAfter !== words.test(text[index - 1] ?? '')) return pair[isAfter ? 0 : 1]!
    }
    return bracket
  })

/** Of what is seen from left to right. `isFromRight` tells how the whole is read; some of its words may run the other way. */
function inReadingOrder(seen: string, isFromRight: boolean): string {
  // A "%" stands on the other side of a number that follows Arabic letters. The first number seen has none before it.
  const text = hasArabic.test(seen) && isFromRight ? `\u0627${seen}` : seen
  const levels = bidi.getEmbeddingLevels(text, isFromRight ? 'rtl' : 'ltr')
  for (const { index } of text.matchAll(signOfNumber)) levels.levels[index] = levels.levels[index + 1]!
  const mirrored = bidi.getMirroredCharactersMap(text, levels.levels)
  const signs = Array.from({ length: text.length }, (_, index) => mirrored.get(index) ?? text[index]).join('')
  // The library puts a blank before the sign that ends a word.
  const read = flipped(signs, levels)
    .slice(0, seen.length)
    .replace(/ (\p{M}+)/gu, '$1 ')
  // The plain form of a vowel sign would stand behind a blank.
  return read.replace(/[\ufb1d-\ufdff\ufe70-\ufefc]/g, (form) => form.normalize('NFKC').replace(/^ (?=\p{M})/u, ''))
}

function flipped(text: string, levels: Levels): string {
  const letters = text.split('')
  for (let [start = 0, end = 0] of bidi.getReorderSegments(text, levels)) {
    for (; start < end; start++, end--) [letters[start], letters[end]] = [letters[end]!, letters[start]!]
  }
  return letters.join('')
}
