import { port } from '#platform/page/index.ts'
import { typedKey } from '#shared/text/typed-key.ts'

const meantAttributes = ['align', 'colspan', 'dir', 'href', 'rowspan', 'start']
const controls =
  'button, summary, svg, [hidden], .vx-sr-only, .vx-md-code-copy, [data-slot="message-actions"], details:not([open]) > *'
/** What their parts mean nothing without. */
const surroundings = '.vx-markdown-table-wrap, table, thead, tbody, tr, ol, ul, pre'
const blocks = 'p, h1, h2, h3, h4, h5, h6, ul, ol, blockquote, table'

/** What is copied of a conversation arrives in other programs as it means, not as it looks here. */
export const CopyPlainly = port('chat/CopyPlainly', (transcript) => {
  const copy = (event: ClipboardEvent) => {
    const selection = getSelection()
    const range = selection?.rangeCount && selection.getRangeAt(0)
    if (!event.clipboardData || !range || range.collapsed) return
    event.preventDefault()
    event.clipboardData.setData('text/plain', selection.toString())
    event.clipboardData.setData('text/html', plainHtml(withSurroundings(range)))
  }
  // The browser would select the whole page, and ask the message field what to copy.
  const selectAll = (event: KeyboardEvent) => {
    const { altKey, ctrlKey, metaKey, shiftKey, target } = event
    const isMeant = (ctrlKey || metaKey) && !altKey && !shiftKey && typedKey(event) === 'a'
    const selection = getSelection()
    if (!isMeant || !selection?.anchorNode || !transcript.contains(selection.anchorNode)) return
    if ((target as Element).matches('input, textarea')) return
    event.preventDefault()
    selection.selectAllChildren(transcript)
  }
  transcript.addEventListener('copy', copy)
  document.addEventListener('keydown', selectAll)
  return {
    detach() {
      transcript.removeEventListener('copy', copy)
      document.removeEventListener('keydown', selectAll)
    },
  }
})

/** The drawn answer to which a button below it belongs. */
export function answerHtml(button: HTMLElement): string {
  const answer = button.closest('.vx-message')?.querySelector('.vx-app-reply')
  return answer ? plainHtml(answer.cloneNode(true)) : ''
}

function plainHtml(content: Node): string {
  // The message field knows it by the class, and takes the text alone.
  const copy = document.createElement('div')
  copy.append(content)
  for (const box of copy.querySelectorAll('input')) writeBox(box)
  for (const control of copy.querySelectorAll(controls)) control.remove()
  for (const element of copy.querySelectorAll<HTMLElement>('*')) {
    const { textAlign } = element.style
    for (const name of element.getAttributeNames()) {
      if (!meantAttributes.includes(name)) element.removeAttribute(name)
    }
    if (textAlign) element.setAttribute('align', textAlign)
  }
  keepLines(copy)
  for (const block of copy.querySelectorAll<HTMLElement>(blocks)) tellSide(block)
  // Some words out of a paragraph. All else would follow the side of Hebrew within code.
  if (!copy.querySelector(`${blocks}, pre`)) tellSide(copy)
  copy.className = 'vx-transcript'
  return copy.outerHTML
}

/** Word processors don't see by themselves that a text is Hebrew or Arabic, and begins at the right. */
function tellSide(block: HTMLElement) {
  const { dir } = block
  block.dir = 'auto'
  if (block.matches(':dir(rtl)')) block.dir = 'rtl'
  else if (block.parentElement?.closest('[dir=rtl]')) block.dir = 'ltr'
  else if (!dir) block.removeAttribute('dir')
}

/** The box of a task, as a sign in front of its first words. */
function writeBox(box: HTMLInputElement) {
  const sign = box.checked ? '☑ ' : '☐ '
  if (box.nextSibling instanceof HTMLParagraphElement) box.nextSibling.prepend(sign)
  else box.before(sign)
  box.remove()
}

/** Other programs would put the lines of a poem one behind the other. */
function keepLines(copy: HTMLElement) {
  const texts = document.createTreeWalker(copy, NodeFilter.SHOW_TEXT)
  const broken: Text[] = []
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    if (text.data.includes('\n') && !text.parentElement?.closest('pre')) broken.push(text)
  }
  for (const text of broken) {
    text.replaceWith(
      ...text.data.split('\n').flatMap((line, index) => (index ? [document.createElement('br'), line] : line)),
    )
  }
}

function withSurroundings(range: Range): Node {
  const { commonAncestorContainer: common } = range
  let content: Node = range.cloneContents()
  let around = common instanceof Element ? common : common.parentElement
  // Of code, also a part of a line.
  around = around?.closest('pre') ?? around
  while (around?.matches(surroundings)) {
    const copy = around.cloneNode()
    copy.appendChild(content)
    content = copy
    around = around.parentElement
  }
  return content
}
