import type { Node } from 'prosemirror-model'
import type { PluginView } from 'prosemirror-state'
import type { EditorView } from 'prosemirror-view'
import { isLongBlock, type SyntaxToken } from './decorate-blocks.ts'

/** Nobody waits for colours while they type. */
const PAUSE_MS = 150

/** Colours blocks that are too long to be cut at each token: the browser paints over their text, which stays whole. */
export const colourLongBlocks =
  (read: (block: Node, doc: Node) => readonly SyntaxToken[]) =>
  (view: EditorView): PluginView => {
    let shown = new Map<string, Highlight>()
    let timer: ReturnType<typeof setTimeout> | undefined

    const clear = () => {
      // Another editor may have put its own in their place.
      for (const [name, colour] of shown) if (CSS.highlights.get(name) === colour) CSS.highlights.delete(name)
      shown = new Map()
    }
    const colour = () => {
      clear()
      const { doc } = view.state
      doc.descendants((block, position) => {
        if (!block.isTextblock) return true
        if (isLongBlock(block)) {
          const placeOf = textPlaces(view, position + 1)
          for (const token of read(block, doc)) addRange(shown, token, placeOf)
        }
        return false
      })
      for (const [name, ranges] of shown) CSS.highlights.set(name, ranges)
    }
    const colourSoon = () => {
      clearTimeout(timer)
      timer = setTimeout(colour, PAUSE_MS)
    }
    colourSoon()
    return {
      update(_, before) {
        if (before.doc !== view.state.doc) colourSoon()
      },
      destroy() {
        clearTimeout(timer)
        clear()
      },
    }
  }

type PlaceOf = (offset: number) => { readonly node: globalThis.Node; readonly offset: number }

/** Where a character of a block is in the page. Tokens come in the order of the text, mostly in one long piece of it. */
function textPlaces(view: EditorView, start: number): PlaceOf {
  let piece = { node: view.dom as globalThis.Node, from: 0, to: -1 }
  return (offset) => {
    if (offset < piece.from || offset > piece.to) {
      const { node, offset: within } = view.domAtPos(start + offset, 1)
      const from = offset - within
      const isText = node.nodeType === globalThis.Node.TEXT_NODE
      piece = { node, from, to: isText ? from + (node.nodeValue?.length ?? 0) : offset }
    }
    return { node: piece.node, offset: offset - piece.from }
  }
}

function addRange(colours: Map<string, Highlight>, { from, to, class: name }: SyntaxToken, placeOf: PlaceOf) {
  const [start, end] = [placeOf(from), placeOf(to)]
  // It moves with the text until that is read again.
  const range = new Range()
  range.setStart(start.node, start.offset)
  range.setEnd(end.node, end.offset)
  const known = colours.get(name)
  if (known) known.add(range)
  else colours.set(name, new Highlight(range))
}
