import { completeMarkdown, type MarkdownDocument, parseMarkdown } from '#platform/page/index.ts'
import { withoutReversal } from '../../../base/hidden-characters.ts'
import { withFormulasAsCode } from './formulas.ts'
import { rewriteMarkdown } from './rewrite-markdown.ts'
import { splitAtGaps, splitMarkdownBlocks } from './split-blocks.ts'
import { withWholeRows } from './whole-rows.ts'

/** A part of a text: a document or, when it can't be read as one, the text itself. */
export type MarkdownPart = MarkdownDocument | string

/** The parts of a text. Those that don't grow any more keep their reference, so they needn't be drawn again. */
export function readMarkdown(text: string, isGrowing: boolean): readonly MarkdownPart[] {
  const source = withoutReversal(text.replace(/\r\n?/g, '\n'))
  const blocks = splitMarkdownBlocks(source).filter(isFilled)
  return blocks.flatMap((block, index) => {
    if (!isGrowing) return finishedBlocks.get(block) ?? readBlock(block)
    return index === blocks.length - 1 ? readBlock(completeMarkdown(block)) : readFinishedBlock(block)
  })
}

const isFilled = (block: string) => block.trim() !== ''

/** More than a reply has: those that don't fit would be read anew with every word. */
const BLOCKS_REMEMBERED = 2000
/** Blocks of growing texts. Any other text is read only once. */
const finishedBlocks = new Map<string, readonly MarkdownPart[]>()

function readFinishedBlock(block: string): readonly MarkdownPart[] {
  const known = finishedBlocks.get(block)
  if (known) return known
  const [oldest] = finishedBlocks.keys()
  if (finishedBlocks.size >= BLOCKS_REMEMBERED && oldest !== undefined) finishedBlocks.delete(oldest)
  const parts = readBlock(block)
  finishedBlocks.set(block, parts)
  return parts
}

/** What can't be read as a whole is read piece by piece, so that one piece doesn't spoil the others. */
function readBlock(text: string): readonly MarkdownPart[] {
  const whole = readDocument(text)
  return whole
    ? [whole]
    : splitAtGaps(text)
        .filter(isFilled)
        .map((piece) => readDocument(piece) ?? piece.trimEnd())
}

function readDocument(text: string): MarkdownDocument | null {
  const source = withWholeRows(withFormulasAsCode(text))
  return parseMarkdown(source) ?? parseMarkdown(rewriteMarkdown(source))
}
