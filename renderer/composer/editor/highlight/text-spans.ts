import type { Node } from 'prosemirror-model'
import { Decoration, DecorationSet } from 'prosemirror-view'
import { derive, perItem } from '#platform/page/index.ts'

/** The editor cuts a text at each span, again at every key, which takes too long in a longer block. */
const LONGEST_COLOURED_CHARS = 8000

/** A part of a text that is shown in a way of its own. */
export interface TextSpan {
  readonly from: number
  readonly to: number
  readonly class: string
  readonly title?: string
}

/** Finds spans in the text of a block; chips count as one character. */
export type ReadSpans = (block: Node) => readonly TextSpan[]

/** Shows the spans of all blocks. While a person types, only the block that changes is read again. */
export function decorateBlocks(read: ReadSpans): (doc: Node) => DecorationSet {
  const spansOf = perItem(read)
  return derive((doc: Node) => {
    const decorations: Decoration[] = []
    doc.descendants((node, position) => {
      if (!node.isTextblock) return true
      const spans = node.content.size > LONGEST_COLOURED_CHARS ? [] : spansOf(node)
      for (const { from, to, ...attributes } of spans) {
        decorations.push(Decoration.inline(position + 1 + from, position + 1 + to, attributes))
      }
      return false
    })
    return DecorationSet.create(doc, decorations)
  })
}
