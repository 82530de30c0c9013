import { closeHistory, isHistoryTransaction } from 'prosemirror-history'
import { Plugin, PluginKey, TextSelection } from 'prosemirror-state'
import { isPlaceholderDoc } from '../document/plain-text.ts'
import { ComposerSchema } from '../document/schema.ts'

/** What the editor sees to after each change. */

/** Only code can hold line feeds. Elsewhere the browser would take them for blanks at the next key. */
export const lineBreaks = new Plugin({
  key: new PluginKey('vx/lineBreaks'),
  appendTransaction(_, before, { doc, tr }) {
    if (doc === before.doc) return null
    doc.descendants(({ text = '', marks, type }, position) => {
      // Both are as long, so that the places behind hold.
      for (const { index } of text.matchAll(/\n/g)) {
        const at = position + index
        tr.replaceWith(at, at + 1, ComposerSchema.node('hardBreak', null, undefined, marks))
      }
      return !type.spec.code
    })
    return tr.docChanged ? tr : null
  },
})

/** There is always a paragraph at the end to go on in. */
export const trailingParagraph = new Plugin({
  key: new PluginKey('vx/trailingParagraph'),
  appendTransaction: (_, __, { doc, tr }) =>
    doc.lastChild?.type.name === 'paragraph'
      ? null
      : tr.insert(doc.content.size, ComposerSchema.nodes.paragraph.create()),
})

/** Where nothing is written, nothing can be selected: keys then do what they do in an empty prompt. */
export const collapseSelectionOnEmptyDoc = new Plugin({
  key: new PluginKey('vx/collapseSelectionOnEmptyDoc'),
  appendTransaction: (_, __, { doc, selection, tr }) =>
    selection.empty || !isPlaceholderDoc(doc) ? null : tr.setSelection(TextSelection.create(doc, 1)),
})

/** Lets an undo take back what was typed word by word. */
export const undoStops = new Plugin({
  key: new PluginKey('vx/undoStops'),
  appendTransaction(transactions, before, { doc, selection: { $from }, tr }) {
    if (doc.content.size !== before.doc.content.size + 1 || transactions.some(isHistoryTransaction)) return null
    const typed = $from.parent.textBetween(Math.max(0, $from.parentOffset - 2), $from.parentOffset, '', '\0')
    return /^\S\s$/.test(typed) ? closeHistory(tr) : null
  },
})
