/** The end of a composition reaches some pages before the key that ended it. */
const KEY_AFTER_COMPOSITION_MS = 20

/**
 * Tells keys that belong to the composition of a text, for example of accents or syllables: Enter or Escape that ends
 * one must do nothing else.
 */
export function composingTester(document: Document, signal: AbortSignal): (event: KeyboardEvent) => boolean {
  let endedAt = Number.NEGATIVE_INFINITY
  document.addEventListener('compositionend', ({ timeStamp }) => (endedAt = timeStamp), { capture: true, signal })
  return ({ isComposing, keyCode, timeStamp }) =>
    isComposing || keyCode === 229 || timeStamp - endedAt < KEY_AFTER_COMPOSITION_MS
}
