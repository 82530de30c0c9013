import { closeHistory } from 'prosemirror-history'
import { type EditorState, Selection, type Transaction } from 'prosemirror-state'
import type { ContextChip } from '#shared/contracts/composer-payload.ts'
import { chipTextForm } from '../document/chips.ts'
import { docFromPlainText, sliceFromPlainText } from '../document/plain-text.ts'
import { chipNodeFromSpec } from '../document/schema.ts'
import { positionAt, serializeComposerDoc } from '../document/serialize.ts'
import { mentionOf } from '../mention.ts'

/**
 * Puts another prompt in place of the text. What both begin with stays as it is, with its chips; in the rest, the names
 * of the given ones become chips.
 */
export function rewrite({ doc, tr }: EditorState, prompt: string, chips: readonly ContextChip[] = []): Transaction {
  const before = serializeComposerDoc(doc)
  let same = 0
  while (same < before.length && before[same] === prompt[same]) same++
  tr.replace(positionAt(doc, same), positionAt(doc, before.length), sliceFromPlainText(prompt.slice(same)))
  if (serializeComposerDoc(tr.doc) !== prompt) tr.replaceWith(0, tr.doc.content.size, docFromPlainText(prompt).content)
  restoreChips(tr, chips)
  return closeHistory(tr).setSelection(Selection.atEnd(tr.doc)).scrollIntoView()
}

/** Chips leave the editor as their text. Makes chips of it again. */
export function restoreChips(tr: Transaction, chips: readonly ContextChip[]): Transaction {
  const specs = chips.flatMap((chip) => mentionOf(chip) ?? [])
  if (specs.length === 0) return tr
  const byText = new Map(specs.map(chipNodeFromSpec).map((chip) => [chipTextForm(chip), chip]))
  // The longest first: one name may begin like another.
  const names = [...byText.keys()].sort((a, b) => b.length - a.length).map(RegExp.escape)
  const pattern = new RegExp(`(?<![\\p{L}\\p{N}])(?:${names.join('|')})(?![\\p{L}\\p{N}])`, 'gu')
  const found: { readonly at: number; readonly name: string }[] = []
  tr.doc.descendants(({ text = '', type }, position) => {
    for (const { 0: name, index } of text.matchAll(pattern)) found.push({ at: position + index, name })
    return !type.spec.code
  })
  // From the last on, so that the places of the others hold.
  for (const { at, name } of found.reverse()) tr.replaceWith(at, at + name.length, byText.get(name)!)
  return tr
}
