import type { Node } from 'prosemirror-model'
import { type EditorState, Plugin, PluginKey } from 'prosemirror-state'
import { Decoration, DecorationSet } from 'prosemirror-view'
import { perItem } from '#platform/page/index.ts'

/** Text between the signs of markdown, signs included. */
interface Emphasis {
  readonly from: number
  readonly to: number
  /** Of the sign on either side. */
  readonly length: number
  readonly kind: 'code' | 'bold' | 'italic'
}

/** Where two overlap, the kind named first holds. */
const kinds = [
  { kind: 'code', length: 1, pattern: /(?<!`)`[^`\n]+`(?!`)/g },
  { kind: 'bold', length: 2, pattern: /(?<!\*)\*\*[^*\n]+\*\*(?!\*)/g },
  { kind: 'italic', length: 1, pattern: /(?<!\*)\*(?!\s)[^*\n]+(?<!\s)\*(?!\*)/g },
] as const

/** In one paragraph. The editor cuts it at each sign, again at every key; where there are more, they stand as typed. */
const MOST_SHOWN = 500

/** Commands, and prompts in which the signs may mean something else. */
const unlikeMarkdown = /^\s*(?:!|\/[^\s/]+(?:[\s:,.]|$))|@\[|``|~~|ultra(?:code|plan|review|think)/i

/** Shows `**this**` bold as it is typed, without its signs until the caret comes near. The text stays as it is. */
export const typedEmphasisPlugin = new Plugin({
  key: new PluginKey('vx/typedEmphasis'),
  props: { decorations },
})

function decorations({ doc, selection }: EditorState): DecorationSet {
  if (unlikeMarkdown.test(doc.textContent)) return DecorationSet.empty
  const shown: Decoration[] = []
  doc.descendants((block, position) => {
    if (!block.isTextblock) return true
    for (const emphasis of findEmphasis(block)) {
      const [from, to] = [position + 1 + emphasis.from, position + 1 + emphasis.to]
      const isNear = selection.to >= from && selection.from <= to
      const sign = { class: `vx-typed-emphasis-delim${isNear ? ' vx-typed-emphasis-delim--active' : ''}` }
      const [start, end] = [from + emphasis.length, to - emphasis.length]
      shown.push(
        Decoration.inline(from, start, sign),
        Decoration.inline(start, end, { class: `vx-typed-emphasis-${emphasis.kind}` }),
        Decoration.inline(end, to, sign),
      )
    }
    return false
  })
  return DecorationSet.create(doc, shown)
}

const findEmphasis = perItem((block: Node): readonly Emphasis[] => {
  let found: Emphasis[] = []
  if (block.type.spec.code) return found
  block.forEach(({ text, marks }, offset) => {
    if (!text || marks.some(({ type }) => type.name === 'code')) return
    for (const { kind, length, pattern } of kinds) {
      const ofKind = Array.from(text.matchAll(pattern), ({ 0: match, index }): Emphasis => {
        const from = offset + index
        return { from, to: from + match.length, length, kind }
      })
      found = joinFree(found, ofKind)
    }
  })
  return found.length > MOST_SHOWN ? [] : found
})

/** Adds those that overlap none of the others. Both lists are in the order of the text, and so is what this gives. */
function joinFree(taken: readonly Emphasis[], more: readonly Emphasis[]): Emphasis[] {
  const joined: Emphasis[] = []
  let next = 0
  for (const emphasis of more) {
    while (next < taken.length && taken[next]!.to <= emphasis.from) joined.push(taken[next++]!)
    if (next === taken.length || taken[next]!.from >= emphasis.to) joined.push(emphasis)
  }
  return [...joined, ...taken.slice(next)]
}
