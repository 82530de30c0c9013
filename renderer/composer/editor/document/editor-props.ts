import type { Mark, Slice } from 'prosemirror-model'
import type { EditorView } from 'prosemirror-view'
import { sliceFromPlainText } from './plain-text.ts'
import { serializeFragment } from './serialize.ts'

/** Properties of the rich editor's view, but for what its host does with keys and changes. */
export const composerEditorProps = (ariaLabel: string) => ({
  attributes: {
    class: 'vx-rich-editor',
    enterkeyhint: 'enter',
    role: 'textbox',
    'aria-multiline': 'true',
    'aria-label': ariaLabel,
    'data-vx-editor-surface': 'rich',
  },
  clipboardTextSerializer: ({ content }: Slice) => serializeFragment(content),
  clipboardTextParser: (text: string, _: unknown, plain: boolean, { state }: EditorView) =>
    sliceFromPlainText(text, plain ? [] : marksAtCaret(state)),
  // A link in a prompt is text: it never opens while one writes.
  handleDOMEvents: { click: holdLink, auxclick: holdLink },
})

export const marksAtCaret = ({ storedMarks, selection }: EditorView['state']): readonly Mark[] =>
  storedMarks ?? selection.$from.marks()

function holdLink(_: EditorView, event: Event): boolean {
  const link = event.target instanceof Element && event.target.closest('a[href]')
  if (!link || link.closest('[contenteditable="false"]')) return false
  event.preventDefault()
  return true
}
