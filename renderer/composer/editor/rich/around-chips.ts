import { type Command, TextSelection } from 'prosemirror-state'
import type { EditorView } from 'prosemirror-view'
import { isInlineChipNode } from '../document/chips.ts'

/** What browsers don't manage where a chip begins a line or a selection. */

/** Home stops behind the chip. */
export const goBeforeFirstChip =
  (does: 'move' | 'select'): Command =>
  ({ selection: { $head, anchor }, tr }, dispatch, view) => {
    const chip = $head.parent.firstChild
    if (!chip || !isInlineChipNode(chip) || !view?.endOfTextblock('up')) return false
    const start = $head.start()
    const from = does === 'select' ? anchor : start
    dispatch?.(tr.setSelection(TextSelection.create(tr.doc, from, start)).scrollIntoView())
    return true
  }

/** End does nothing before the chip. From behind it, the browser goes on. */
export const stepOverFirstChip =
  (does: 'move' | 'select'): Command =>
  ({ selection: { $head, anchor }, tr }, dispatch) => {
    const chip = $head.parentOffset === 0 && $head.nodeAfter
    if (!chip || !isInlineChipNode(chip)) return false
    const behind = $head.pos + chip.nodeSize
    dispatch?.(tr.setSelection(TextSelection.create(tr.doc, does === 'select' ? anchor : behind, behind)))
    return false
  }

/**
 * An input method that writes over the selection loses its text, and the chip stays. A selection of text alone is left
 * to it: some write that text anew.
 */
export function clearForComposition({ state: { doc, selection, tr }, dispatch }: EditorView): void {
  let hasChip = false
  doc.nodesBetween(selection.from, selection.to, (node) => {
    hasChip ||= isInlineChipNode(node)
  })
  if (hasChip) dispatch(tr.deleteSelection())
}
