import type { Node } from 'prosemirror-model'
import { Decoration, DecorationSet } from 'prosemirror-view'
import { derive, perItem } from '#platform/page/index.ts'

/** The editor cuts a text at each token, again at every key. Longer blocks are coloured without that (`colour-long-blocks.ts`). */
const LONGEST_CUT_CHARS = 8000

export const isLongBlock = (block: Node): boolean => block.content.size > LONGEST_CUT_CHARS

/** A part of a text that is shown in a way of its own. */
export interface SyntaxToken {
  readonly from: number
  readonly to: number
  readonly class: string
  readonly title?: string
  readonly spellcheck?: 'false'
}

/** Finds tokens in the text of a block; chips count as one character. */
export type Tokenize = (block: Node) => readonly SyntaxToken[]

/** Shows the tokens of all blocks. While a person types, only the block that changes is read again. */
export function decorateBlocks(read: Tokenize): (doc: Node) => DecorationSet {
  const tokensOf = perItem(read)
  return derive((doc: Node) => {
    const decorations: Decoration[] = []
    doc.descendants((node, position) => {
      if (!node.isTextblock) return true
      const tokens = isLongBlock(node) ? [] : tokensOf(node)
      for (const { from, to, ...attributes } of tokens) {
        decorations.push(Decoration.inline(position + 1 + from, position + 1 + to, attributes))
      }
      return false
    })
    return DecorationSet.create(doc, decorations)
  })
}
