/** Puts a text on the clipboard; answers whether it got there. */
export function copyText(text: string): boolean {
  let isWritten = false
  const write = (event: ClipboardEvent) => {
    event.clipboardData!.setData('text/plain', text)
    event.preventDefault()
    event.stopImmediatePropagation()
    isWritten = true
  }
  const copy = () => document.execCommand('copy')
  addEventListener('copy', write, true)
  copy()
  if (!isWritten && document.activeElement instanceof HTMLElement) {
    const field = document.activeElement // nothing can be copied while a password has the focus
    field.blur()
    copy()
    field.focus({ preventScroll: true })
  }
  removeEventListener('copy', write, true)
  return isWritten
}
