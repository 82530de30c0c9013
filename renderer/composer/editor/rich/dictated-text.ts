import type { EditorState } from 'prosemirror-state'
import { Decoration, DecorationSet } from 'prosemirror-view'

/** Shows at the caret what has been heard so far. It becomes text when the composer writes it. */
export function showDictated({ doc, selection }: EditorState, dictated: string | null): DecorationSet {
  if (dictated === null) return DecorationSet.empty
  const draw = () => {
    const shown = document.createElement('span')
    shown.className = 'vx-rich-dictation-stream'
    shown.ariaHidden = 'true'
    shown.textContent = dictated
    return shown
  }
  return DecorationSet.create(doc, [Decoration.widget(selection.to, draw, { side: 1, key: `dictated ${dictated}` })])
}
