import type { EditorState } from 'prosemirror-state'
import { Decoration, DecorationSet } from 'prosemirror-view'

/** Shows at the caret what has been heard so far. It becomes text when the composer writes it. */
export function showDictated({ doc, selection }: EditorState, dictated: string | null): DecorationSet {
  if (dictated === null) return DecorationSet.empty
  const { nodeBefore } = selection.$to
  const followsWord = nodeBefore?.isText === true && !/\s$/.test(nodeBefore.text ?? '')
  const text = followsWord ? ` ${dictated}` : dictated
  const draw = () => {
    const shown = document.createElement('span')
    shown.className = 'vx-rich-dictation-stream'
    shown.ariaHidden = 'true'
    shown.textContent = text
    return shown
  }
  return DecorationSet.create(doc, [Decoration.widget(selection.to, draw, { side: 1, key: `dictated ${text}` })])
}
