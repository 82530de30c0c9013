import { port } from '#platform/page/index.ts'
import { EditorPortEvent, registerEditorHandle } from '../handle.ts'
import { collectPastedFiles } from '../paste/clipboard-files.ts'
import { EDITOR_PASTE_TYPE, parseEditorPasteMeta, shouldWrapPasteAsInlineCode } from '../paste/code-paste.ts'
import { watchInlinePaste } from '../paste/inline-paste.ts'
import { isLargePaste } from '../paste/large-paste.ts'
import { sanitizePastedText } from '../paste/sanitize-pasted-text.ts'

/** What the plain editor does besides being a text field: it can be reached by its test id, and sees to pastes. */
export const TextareaEditorPort = port<EditorPortEvent, { testId: string; autoFocus: boolean }, HTMLTextAreaElement>(
  'vx-composer/TextareaEditorPort',
  (field, { testId, autoFocus }, emit) => {
    const gone = new AbortController()
    const isInlinePaste = watchInlinePaste(field, gone.signal)
    field.addEventListener('paste', (event) => paste(event, field, isInlinePaste(), emit), { signal: gone.signal })
    const unregister = registerEditorHandle(testId, {
      focus: () => field.focus({ preventScroll: true }),
      // A chip has no place in plain text: it stands above the field, and the word that called it goes.
      insertChip: ({ renderedText }, from, to) => {
        const text = renderedText ? `${renderedText} ` : ''
        const skipsSpace = text && field.value[to] === ' '
        replaceText(field, from, skipsSpace ? to + 1 : to, text)
      },
      removeChip: () => {},
      getTriggerAnchorRect: () => field.getBoundingClientRect(),
    })
    // Not the view: the rich editor takes the test id over when it has loaded.
    field.dataset.testid = testId
    if (autoFocus) field.focus({ preventScroll: true })
    return {
      detach() {
        gone.abort()
        unregister()
      },
    }
  },
)

function paste(
  event: ClipboardEvent,
  field: HTMLTextAreaElement,
  inline: boolean,
  emit: (event: EditorPortEvent) => void,
) {
  const { clipboardData } = event
  const files = collectPastedFiles(clipboardData)
  if (files.length > 0) {
    event.preventDefault()
    return emit(EditorPortEvent.ChoseFiles({ files }))
  }
  const read = (type: string) => clipboardData?.getData(type) ?? ''
  const { text, removed, normalized } = sanitizePastedText(read('text/plain'))
  const tellRemoved = () => removed > 0 && emit(EditorPortEvent.NoticedHiddenCharsStripped({ count: removed }))
  if (!inline && isLargePaste(text)) {
    event.preventDefault()
    emit(EditorPortEvent.HandledLargePaste({ text }))
    return tellRemoved()
  }

  const { selectionStart: from, selectionEnd: to, value } = field
  const before = value.slice(value.lastIndexOf('\n', from - 1) + 1, from)
  const [after = ''] = value.slice(to).split('\n', 1)
  const meta = parseEditorPasteMeta(read(EDITOR_PASTE_TYPE))
  const isCode = shouldWrapPasteAsInlineCode(text, meta, { before, after, inCode: false })
  // Otherwise the browser pastes what is wanted.
  if (!isCode && removed === 0 && !normalized) return
  event.preventDefault()
  replaceText(field, from, to, isCode ? `\`${text}\`` : text)
  tellRemoved()
}

/** As if it had been typed, so that it can be undone. */
function replaceText(field: HTMLTextAreaElement, from: number, to: number, text: string) {
  field.focus({ preventScroll: true })
  field.setSelectionRange(from, to)
  if (text || from < to) document.execCommand(text ? 'insertText' : 'delete', false, text)
}
