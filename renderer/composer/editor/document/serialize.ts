import type { Fragment, Node } from 'prosemirror-model'
import { stripLeadingZeroWidthSpaces } from '../paste/sanitize-pasted-text.ts'
import { chipTextForm, isInlineChipNode } from './chips.ts'
import { headingLevel } from './schema.ts'

/** The prompt that a document stands for: a light markdown in which each chip is its text. */
export const serializeComposerDoc = (doc: Node): string => textOf(writeDoc(doc))

/** The same for a part of one, as it goes to the clipboard. */
export const serializeFragment = (content: Fragment): string => textOf(writeBlocks(content, 0))

/** Where in the document a place in its prompt is. */
export function positionAt(doc: Node, offset: number): number {
  let rest = Math.max(0, offset)
  let position = 1
  for (const { text, from, to } of writeDoc(doc)) {
    if (rest < text.length) return Math.min(from + rest, to)
    rest -= text.length
    position = to
  }
  return position
}

/** A piece of the prompt and what it stands for. Signs that the document doesn't hold stand for the place beside them. */
interface Piece {
  readonly text: string
  readonly from: number
  readonly to: number
}

const textOf = (pieces: readonly Piece[]) => pieces.map(({ text }) => text).join('')

const sign = (text: string, at: number): Piece => ({ text, from: at, to: at })

function writeDoc(doc: Node): Piece[] {
  const { content, lastChild, childCount } = doc
  // The editor keeps a paragraph at the end to go on in. It's no part of the prompt before something stands in it.
  const isWaiting =
    lastChild?.childCount === 0 && isParagraph(lastChild) && !isParagraph(doc.child(Math.max(0, childCount - 2)))
  return writeBlocks(isWaiting ? content.cut(0, content.size - lastChild.nodeSize) : content, 0)
}

function writeBlocks(blocks: Fragment, start: number): Piece[] {
  const pieces: Piece[] = []
  let before: Node | null = null
  blocks.forEach((block, offset) => {
    const position = start + offset
    if (before) pieces.push(sign(isList(before) || isList(block) ? '\n\n' : '\n', lastPlaceIn(before, position)))
    pieces.push(...writeBlock(block, position, 0))
    before = block
  })
  return pieces
}

function writeBlock(block: Node, position: number, depth: number): Piece[] {
  const [start, end] = [position + 1, position + block.nodeSize - 1]
  switch (block.type.name) {
    case 'heading':
      return [sign(`${'#'.repeat(headingLevel(block))} `, start), ...writeInline(block, start)]
    case 'codeBlock': {
      const code = { text: block.textContent, from: start, to: end }
      return [sign(`\`\`\`${block.attrs.language ?? ''}\n`, start), code, sign('\n```', end)]
    }
    case 'bulletList':
    case 'orderedList':
      return writeList(block, start, depth)
    default:
      return block.isInline ? writeInlineNode(block, position) : writeInline(block, start)
  }
}

function writeList(list: Node, start: number, depth: number): Piece[] {
  const pieces: Piece[] = []
  const indent = '   '.repeat(depth)
  list.forEach((item, itemOffset, index) => {
    const marker = list.type.name === 'bulletList' ? '* ' : `${(list.attrs.order ?? 1) + index}. `
    item.forEach((child, offset, place) => {
      const position = start + itemOffset + 1 + offset
      if (pieces.length > 0) pieces.push(sign('\n', pieces.at(-1)!.to))
      if (!isList(child)) pieces.push(sign(indent + (place === 0 ? marker : '   '), position + 1))
      pieces.push(...writeBlock(child, position, isList(child) ? depth + 1 : depth))
    })
  })
  return pieces
}

function writeInline(block: Node, start: number): Piece[] {
  const pieces: Piece[] = []
  block.forEach((node, offset) => {
    pieces.push(...writeInlineNode(node, start + offset))
  })
  const [first, ...others] = pieces
  if (!first) return []
  const text = stripLeadingZeroWidthSpaces(first.text)
  return [{ ...first, text, from: first.from + first.text.length - text.length }, ...others]
}

function writeInlineNode(node: Node, from: number): Piece[] {
  const to = from + node.nodeSize
  if (isInlineChipNode(node)) return [{ text: chipTextForm(node), from, to }]
  if (node.type.name === 'hardBreak') return [{ text: '\n', from, to }]
  const marks = emphasisOf(node)
  const text = { text: node.text ?? '', from, to }
  return marks ? [sign(marks, from), text, sign([...marks].reverse().join(''), to)] : [text]
}

/** What stands before marked text; behind it, the same in reverse. */
function emphasisOf({ marks }: Node): string {
  const has = (name: string) => marks.some(({ type }) => type.name === name)
  if (has('code')) return '`'
  return (has('bold') ? '**' : '') + (has('italic') ? '*' : '') + (has('strike') ? '~~' : '')
}

const isList = ({ type }: Node) => type.name === 'bulletList' || type.name === 'orderedList'
const isParagraph = ({ type }: Node) => type.name === 'paragraph'

/** The last place for a caret in a block that ends at a position. */
function lastPlaceIn(block: Node, end: number): number {
  let place = end - 1
  for (let last = block; !last.isTextblock && last.lastChild; last = last.lastChild) place--
  return place
}
