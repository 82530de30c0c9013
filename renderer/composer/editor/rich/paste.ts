/*
 * Decides what a paste becomes: chosen files, a large paste handed to the composer, inline code,
 * literal text in code, structured HTML or plain text. `paste` returns true once it has dealt with
 * the event, so that its caller can cancel the browser's own paste. `cleanPasted` works at a later
 * point, on the slice that the view parses from `pasteHTML` or `pasteText`, where it strips text
 * and makes links.
 */
import { closeHistory } from 'prosemirror-history'
import { Fragment, type Node, Slice } from 'prosemirror-model'
import type { EditorView } from 'prosemirror-view'
import { marksAtCaret } from '../document/editor-props.ts'
import { ComposerSchema } from '../document/schema.ts'
import { EditorPortEvent } from '../handle.ts'
import { collectPastedFiles } from '../paste/clipboard-files.ts'
import { EDITOR_PASTE_TYPE, parseEditorPasteMeta, shouldWrapPasteAsInlineCode } from '../paste/code-paste.ts'
import { isLargePaste } from '../paste/large-paste.ts'
import {
  cleanSlackHtml,
  isBashModePrompt,
  isSlackHtml,
  isTabularPaste,
  isTranscriptHtml,
  pastedUrlPattern,
} from '../paste/pasted-html.ts'
import { sanitizePastedText } from '../paste/sanitize-pasted-text.ts'

const { code, link } = ComposerSchema.marks

/** Pastes what is wanted of a clipboard. `inline`: as plain text, however long it is. False when there is nothing. */
export function paste(
  view: EditorView,
  { clipboardData }: ClipboardEvent,
  inline: boolean,
  emit: (event: EditorPortEvent) => void,
): boolean {
  const files = collectPastedFiles(clipboardData)
  if (files.length > 0) {
    emit(EditorPortEvent.ChoseFiles({ files }))
    return true
  }
  const read = (type: string) => clipboardData?.getData(type) ?? ''
  const { text, removed } = sanitizePastedText(read('text/plain').replace(/\r\n?/g, '\n'))
  const html = read('text/html')
  if (!text && !html) return false

  if (!inline && isLargePaste(text) && !isBashModePrompt(view.state.doc.textContent)) {
    emit(EditorPortEvent.HandledLargePaste({ text }))
  } else {
    // Ends the current undo step, so that the paste doesn't join what was typed just before.
    view.dispatch(closeHistory(view.state.tr))
    const meta = parseEditorPasteMeta(read(EDITOR_PASTE_TYPE))
    const { $from, $to } = view.state.selection
    // A chip has no text, so it is read as '\0' and still counts as something that stands before
    // or after the paste.
    const place = {
      before: $from.parent.textBetween(0, $from.parentOffset, '', '\0'),
      after: $to.parent.textBetween($to.parentOffset, $to.parent.content.size, '', '\0'),
      inCode: $from.parent.type.spec.code === true || marksAtCaret(view.state).some(({ type }) => type === code),
    }
    const structured = inline || meta || place.inCode ? '' : structuredHtml(html, text)
    if (shouldWrapPasteAsInlineCode(text, meta, place)) {
      const { tr } = view.state
      // `false` keeps the marks around the caret off the pasted text. Taking the stored code mark
      // away lets what is typed next be plain again.
      tr.replaceSelectionWith(ComposerSchema.text(text, [code.create({ pastedContent: true })]), false)
      view.dispatch(tr.removeStoredMark(code).scrollIntoView())
    } else if (place.inCode) view.dispatch(view.state.tr.insertText(text).scrollIntoView())
    else if (structured) view.pasteHTML(structured)
    else view.pasteText(text)
  }
  // Last: a new text takes older notices away.
  if (removed > 0) emit(EditorPortEvent.NoticedHiddenCharsStripped({ count: removed }))
  return true
}

/** HTML whose lists, code or emphasis are worth keeping; else the text is wanted alone. */
function structuredHtml(html: string, text: string): string {
  if (!text) return html
  if (isTranscriptHtml(html)) return ''
  if (isSlackHtml(html)) return cleanSlackHtml(html)
  // Emphasis alone isn't enough: without `pre`, `ul` or `ol` the HTML is dropped and the plain
  // text is pasted. A table rules the HTML out even beside a list.
  const isStructured = /<(?:pre|ul|ol)[\s>]/i.test(html) && !/<table[\s>]/i.test(html)
  return isStructured && !isTabularPaste(html, text) ? html : ''
}

/** Pasted content without what nobody sees in it; the addresses are links. */
export const cleanPasted = ({ content, openStart, openEnd }: Slice): Slice =>
  new Slice(cleanFragment(content), openStart, openEnd)

/**
 * Only text nodes are split or dropped. The blocks around them stay, so the open depths of the
 * slice still fit.
 */
const cleanFragment = ({ content }: Fragment, parent?: Node): Fragment =>
  Fragment.from(
    content.flatMap((node) => (node.isText ? cleanText(node, parent) : node.copy(cleanFragment(node.content, node)))),
  )

function cleanText(node: Node, parent?: Node): Node[] {
  const { text } = sanitizePastedText(node.text ?? '')
  const pieces: Node[] = []
  const add = (piece: string, marks = node.marks) => {
    // ProseMirror refuses empty text nodes, and a piece is empty where an address begins or ends
    // the text.
    if (piece) pieces.push(ComposerSchema.text(piece, marks))
  }
  let end = 0
  // Code holds no links.
  const addresses = parent?.type.spec.code ? [] : text.matchAll(pastedUrlPattern)
  for (const { 0: found, index } of addresses) {
    // The sentence goes on, or ends, behind the address.
    const href = found.replace(/[.,;:!?]+$/, '')
    // If 'x.y,' is found at index 4, `href` is 'x.y' and `end` becomes 7, so the comma opens the
    // next plain piece.
    add(text.slice(end, index))
    add(href, link.create({ href, pasted: true }).addToSet(node.marks))
    end = index + href.length
  }
  add(text.slice(end))
  return pieces
}
