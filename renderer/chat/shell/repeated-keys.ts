/** So soon after another one, a key belongs to the same wish. */
const SAME_WISH_MS = 400

/**
 * Escape and Enter are often pressed twice, or a moment too long. What the first has closed or answered gives the focus to
 * the message field, where the second would stop the agent, or send what is half written. Gives the way to end this.
 */
export function stopRepeatedKeys(): () => void {
  let first: { readonly key: string; readonly target: EventTarget | null } = { key: '', target: null }
  let lastAt = 0
  const watch = (event: KeyboardEvent) => {
    const { key, repeat, target, timeStamp } = event
    // A key that is held repeats only after half a second.
    const isRepeated = key === first.key && (repeat || timeStamp - lastAt < SAME_WISH_MS)
    lastAt = timeStamp
    if (!isRepeated) first = { key, target }
    const isInField = target instanceof Element && target.closest('[data-vx-editor]') !== null
    if (isRepeated && isInField && (key === 'Escape' || (key === 'Enter' && target !== first.target))) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
  }
  window.addEventListener('keydown', watch, { capture: true })
  return () => window.removeEventListener('keydown', watch, { capture: true })
}
