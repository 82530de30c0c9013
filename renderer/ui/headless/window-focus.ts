/** So long after the window has got the focus back, presses and focus changes still belong to that. */
const SETTLING_MS = 180

let isFocused = true
let focusedAt = Number.NEGATIVE_INFINITY
let isInstalled = false

/** Follows whether the window has the focus. Once for each page. */
export function installWindowFocusTracker(): () => void {
  if (isInstalled) return () => {}
  isInstalled = true
  const installed = new AbortController()
  const { signal } = installed
  isFocused = document.hasFocus()
  window.addEventListener('blur', () => (isFocused = false), { signal })
  window.addEventListener(
    'focus',
    () => {
      if (!isFocused) focusedAt = performance.now()
      isFocused = true
    },
    { signal },
  )
  return () => {
    installed.abort()
    isInstalled = false
    isFocused = true
  }
}

/**
 * Whether a dialog or menu was asked to close only because the person has gone to another window or come back: then it
 * stays open.
 */
export const isStrayClose = (reason: string): boolean =>
  (reason === 'outside-press' || reason === 'focus-out') && (!isFocused || performance.now() - focusedAt < SETTLING_MS)
