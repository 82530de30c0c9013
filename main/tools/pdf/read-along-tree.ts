import type { FilledIn } from './filled-in.ts'
import { insert, joinColumn } from './join-lines.ts'
import { cellOf, isColumnBeside, isContinuedBy, isInRow, linesOfPart, linked, type PagePart } from './lines-of-part.ts'
import {
  columnsOf,
  gapOf,
  isSameLine,
  type Line,
  linesOf,
  paragraphsOf,
  runsOf,
  type TextItem,
  textsOf,
  tiltOf,
  turned,
  usualLetter,
  usualTurn,
} from './page-lines.ts'
import { isReadFromRight } from './read-line.ts'
import { type Mark, textsByMark } from './texts-by-mark.ts'

/**
 * A page in the order that its file tells, with the fields that this leaves out. Undefined if it names fewer lines than it
 * leaves out, or all as one text.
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
  const parts = new Map([...texts.named].map(([name, part]) => [name, read(part)]))
  const unnamed: Line[][] = []
  for (const part of texts.unnamed.flatMap((mark) => paragraphsOf(read(mark)))) {
    // Each bold word and small sign of a line may have a mark of its own.
    const last = unnamed.at(-1)
    if (last && isContinuedBy(last, part)) unnamed[unnamed.length - 1] = linked(last, part)
    else unnamed.push(part)
  }
  const boxes = [...texts.boxes].map(([box, part]) => ({ box, words: read(part).flatMap(columnsOf) }))
  const named = [...parts.values(), ...boxes.map(({ words }) => words)].flat()
  const leftOut = [...unnamed.flat(), ...read(texts.loose.flat())]
  if (named.length < leftOut.length || parts.size < 2) return

  const isFromRight = isReadFromRight([...named, ...leftOut])
  const direction = { isPageFromRight: isFromRight, isFromRight }
  const isApart = (words: readonly Line[]) => !joinWords(words, parts, isFromRight)
  const unjoined = unnamed.filter(isApart)
  // What has no mark, such as the "£" that a page's style puts before each price.
  const loose = texts.loose
    .flatMap(read)
    .flatMap(columnsOf)
    .filter((words) => isApart([words]))
  for (const { box, words } of boxes) {
    // An empty field has a box, too: what follows it may be a sign of the next text.
    const [chosen, ...others] = words.filter((part) => isApart([part]))
    if (chosen) parts.set(box, [chosen])
    loose.push(...others)
  }
  const apart = unjoined.filter(isApart) // the bracket beside such words joins them only now
  const turn = usualTurn(named)
  const fields = fieldsInOrder(filledIn, names, parts, turn)
  for (const field of fields) parts.set(nameOf(field), [lineOf(field, turn)])

  const lines = withColumns(linesOfPart(tree, parts, direction))
  // What the tree leaves out goes in by its height: in its row or table or, else, as a whole.
  const joinRow = (part: readonly Line[]) => {
    const cell = cellOf(part, direction)
    const gapTo = (line: Line) => gapOf(line, { pieces: [cell] })
    const [row] = lines.filter((line) => isInRow(part, line)).sort((a, b) => gapTo(a) - gapTo(b))
    row?.pieces.push(cell)
    return row !== undefined
  }
  for (const run of runsOf(loose.filter((words) => !joinRow([words])))) {
    const rest = paragraphsOf(run).filter((part) => !joinRow(part))
    if (!joinColumn(rest.flat(), lines)) for (const part of rest) insert(part, lines)
  }
  for (const part of apart) {
    if (joinRow(part)) continue
    if (isColumnBeside(part, lines)) joinColumn(part, lines)
    else insert(part, lines)
  }
  return { lines, otherFields: filledIn.filter((field) => !fields.includes(field)) }
}

const namesIn = ({ children = [], id }: PagePart): string[] => [...(id ? [id] : []), ...children.flatMap(namesIn)]
const nameOf = ({ id }: FilledIn) => `pdfjs_internal_id_${id}`

/**
 * Those that stand where the tree names them. Some that were added later are named behind all texts, which tells nothing; a
 * single one there, beside or below the last text, belongs to that.
 */
function fieldsInOrder(
  filledIn: readonly FilledIn[],
  names: readonly string[],
  parts: ReadonlyMap<string, readonly Line[]>,
  turn: number,
): readonly FilledIn[] {
  const placeOf = (field: FilledIn) => names.indexOf(nameOf(field))
  const lastText = names.findLastIndex((name) => parts.get(name)?.length)
  const text = parts.get(names[lastText] ?? '')?.at(-1)
  const isOfText = (field: Line) =>
    text !== undefined && (isSameLine(field, text) || (field.y < text.y && gapOf(field, text) < 0))
  const [behind, ...others] = filledIn.filter((field) => placeOf(field) > lastText)
  const isInOrder = behind !== undefined && others.length === 0 && isOfText(lineOf(behind, turn))
  return filledIn.filter((field) => placeOf(field) >= 0 && (isInOrder || placeOf(field) < lastText))
}

/** What was filled in, at the top of its box. */
function lineOf({ box: [left = 0, bottom = 0, right = 0, top = 0], text }: FilledIn, turn: number): Line {
  const [a, b] = [turned(left, bottom, turn), turned(right, top, turn)]
  const end = Math.min(a.y, b.y) + 0.2 * usualLetter
  const y = Math.max(end, Math.max(a.y, b.y) - 1.2 * usualLetter)
  const place = { x: Math.min(a.x, b.x), y, width: Math.abs(a.x - b.x), height: usualLetter }
  return { turn, y, end, height: usualLetter, pieces: [{ text, ...place, isRead: true }] }
}

/** Adds words that the tree doesn't name to the nearest text before or behind them on their line. */
function joinWords(words: readonly Line[], parts: Map<string, readonly Line[]>, isFromRight: boolean): boolean {
  // A number that stands beside the first line of a text isn't in its middle.
  const isInOrder = (part: readonly Line[], next: readonly Line[]) =>
    part.length + next.length === 2 || part.at(-1)!.pieces[0]!.x < next[0]!.pieces[0]!.x !== isFromRight
  let nearest: { readonly name: string; readonly text: readonly Line[]; readonly gap: number } | undefined
  for (const [name, part] of parts) {
    for (const [text, next] of [
      [part, words],
      [words, part],
    ] as const) {
      if (!isContinuedBy(text, next) || !isInOrder(text, next)) continue
      const gap = Math.abs(gapOf(text.at(-1)!, next[0]!))
      if (!nearest || gap < nearest.gap) nearest = { name, text: linked(text, next), gap }
    }
  }
  if (nearest) parts.set(nearest.name, nearest.text)
  return nearest !== undefined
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
