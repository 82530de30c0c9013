import { closeHistory } from 'prosemirror-history'
import { type EditorState, Selection, type Transaction } from 'prosemirror-state'
import { docFromPlainText, sliceFromPlainText } from '../document/plain-text.ts'
import { positionAt, serializeComposerDoc } from '../document/serialize.ts'

/** Puts another prompt in place of the text. What both begin with stays as it is, with its chips. */
export function rewrite({ doc, tr }: EditorState, prompt: string): Transaction {
  const before = serializeComposerDoc(doc)
  let same = 0
  while (same < before.length && before[same] === prompt[same]) same++
  tr.replace(positionAt(doc, same), positionAt(doc, before.length), sliceFromPlainText(prompt.slice(same)))
  if (serializeComposerDoc(tr.doc) !== prompt) tr.replaceWith(0, tr.doc.content.size, docFromPlainText(prompt).content)
  return closeHistory(tr).setSelection(Selection.atEnd(tr.doc)).scrollIntoView()
}
