import { port } from '#platform/page/index.ts'

/** Who reads an answer has the focus in the message field: keys that turn pages mean the transcript, if they do nothing there. */
export const TurnPages = port('chat/TurnPages', (thread) => {
  const turnPage = (event: KeyboardEvent) => {
    const { altKey, ctrlKey, defaultPrevented, key, metaKey, shiftKey } = event
    const pages = key === 'PageUp' ? -1 : key === 'PageDown' ? 1 : 0
    const field = document.activeElement
    const isFree = field?.matches('[data-vx-editor]') && field.scrollHeight <= field.clientHeight
    if (pages === 0 || altKey || ctrlKey || metaKey || shiftKey || defaultPrevented || !isFree) return
    event.preventDefault()
    scrollByPages(thread, pages)
  }
  window.addEventListener('keydown', turnPage)
  return { detach: () => window.removeEventListener('keydown', turnPage) }
})

/** The last lines of a page stay in sight. */
export const scrollByPages = (thread: Element, pages: number) =>
  thread.scrollBy({ top: pages * 0.85 * thread.clientHeight })
