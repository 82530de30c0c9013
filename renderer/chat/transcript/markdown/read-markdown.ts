import { completeMarkdown, type MarkdownDocument, parseMarkdown } from '#platform/page/index.ts'
import { rewriteMarkdown } from './rewrite-markdown.ts'
import { splitMarkdownBlocks } from './split-blocks.ts'

/** A part of a text: a document or, when it can't be read as one, the text itself. */
export type MarkdownPart = MarkdownDocument | string

/** The parts of a text. Those that don't grow any more keep their reference, so they needn't be drawn again. */
export function readMarkdown(text: string, isGrowing: boolean): readonly MarkdownPart[] {
  const blocks = splitMarkdownBlocks(text.replace(/\r\n?/g, '\n')).filter((block) => block.trim() !== '')
  return blocks.map((block, index) => {
    if (!isGrowing) return finishedBlocks.get(block) ?? readBlock(block)
    return index === blocks.length - 1 ? readBlock(completeMarkdown(block)) : readFinishedBlock(block)
  })
}

/** More than a reply has: those that don't fit would be read anew with every word. */
const BLOCKS_REMEMBERED = 2000
/** Blocks of growing texts. Any other text is read only once. */
const finishedBlocks = new Map<string, MarkdownPart>()

function readFinishedBlock(block: string): MarkdownPart {
  const known = finishedBlocks.get(block)
  if (known) return known
  const [oldest] = finishedBlocks.keys()
  if (finishedBlocks.size >= BLOCKS_REMEMBERED && oldest !== undefined) finishedBlocks.delete(oldest)
  const part = readBlock(block)
  finishedBlocks.set(block, part)
  return part
}

const readBlock = (text: string): MarkdownPart => parseMarkdown(text) ?? parseMarkdown(rewriteMarkdown(text)) ?? text
