import { typedKey } from '#shared/text/typed-key.ts'

/** The paste that the keys ask for follows at once. */
const PASTE_FOLLOWS_MS = 800

/**
 * Cmd+Shift+V asks for the next paste to go into the text, however long it is. Ask the result at a paste, once. The keys
 * themselves go on to the browser, which pastes.
 */
export function watchInlinePaste(element: HTMLElement, signal: AbortSignal): () => boolean {
  let askedAt = Number.NEGATIVE_INFINITY
  const listen = (event: KeyboardEvent) => {
    const isPaste = (event.metaKey || event.ctrlKey) && event.shiftKey && typedKey(event).toLowerCase() === 'v'
    if (isPaste) askedAt = event.timeStamp
  }
  element.addEventListener('keydown', listen, { capture: true, signal })
  return () => {
    const isAsked = performance.now() - askedAt <= PASTE_FOLLOWS_MS
    askedAt = Number.NEGATIVE_INFINITY
    return isAsked
  }
}
