import type { Node } from 'prosemirror-model'
import { type Command, type EditorState, NodeSelection, Plugin, PluginKey } from 'prosemirror-state'
import { Decoration, DecorationSet } from 'prosemirror-view'
import { isInlineChipNode } from './chips.ts'

/** Backspace behind a chip selects it, so that it doesn't go with one stroke too many. The next stroke removes it. */
export const selectChipBefore: Command = ({ selection, tr }, dispatch) => {
  const chip = selection.empty && selection.$from.nodeBefore
  if (!chip || !isInlineChipNode(chip)) return false
  dispatch?.(tr.setSelection(NodeSelection.create(tr.doc, selection.from - chip.nodeSize)))
  return true
}

/** The chips that stand in one document and not in the other. */
export function chipsOnlyIn(one: Node, other: Node): readonly Node[] {
  const others = chipsIn(other)
  return [...chipsIn(one)].flatMap(([id, chip]) => (others.has(id) ? [] : [chip]))
}

function chipsIn(doc: Node): ReadonlyMap<string, Node> {
  const chips = new Map<string, Node>()
  doc.descendants((node) => {
    if (isInlineChipNode(node) && node.attrs.id) chips.set(node.attrs.id, node)
  })
  return chips
}

/** Shows what a skill expects behind its chip, as long as nothing stands there. */
export const skillHintPlugin = new Plugin({
  key: new PluginKey('vx/inlineChips'),
  props: { decorations: skillHints },
})

function skillHints({ doc }: EditorState) {
  const hints: Decoration[] = []
  doc.descendants((node, position, parent) => {
    const hint = node.type.name === 'skillChip' && parent?.lastChild === node && node.attrs.skillArgumentHint.trim()
    if (hint) hints.push(Decoration.widget(position + node.nodeSize, () => drawHint(hint), { side: 1 }))
  })
  return DecorationSet.create(doc, hints)
}

function drawHint(hint: string): HTMLElement {
  const shown = document.createElement('span')
  shown.className = 'vx-skill-chip-hint'
  shown.ariaHidden = 'true'
  shown.textContent = ` ${hint}`
  return shown
}
