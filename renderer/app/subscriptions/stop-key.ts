import { subscription } from '#platform/page/index.ts'

/** So soon after another one, the key was meant for what that has closed. */
const SAME_WISH_MS = 400

/**
 * Escape, pressed after a click on a text of the conversation. The page itself has the focus then, so the message field, by
 * which the key stops the agent, doesn't hear it. People press it for much else: with a link or a button in focus, a text
 * selected, or the last press beside the conversation, it isn't told.
 */
export const escapeInThread = subscription<void>('vantrel/AppStopKey', (emit) => {
  let hasPressedThread = false
  let lastAt = Number.NEGATIVE_INFINITY
  let isRepeated = false
  const listening = new AbortController()
  const { signal } = listening
  const notePress = ({ target }: PointerEvent) => {
    hasPressedThread = target instanceof Element && target.closest('.vx-app-thread') !== null
  }
  const noteKey = ({ key, repeat, timeStamp }: KeyboardEvent) => {
    if (key !== 'Escape') return
    isRepeated = repeat || timeStamp - lastAt < SAME_WISH_MS
    lastAt = timeStamp
  }
  const hear = ({ defaultPrevented, key, target }: KeyboardEvent) => {
    const isFree = target === document.body && getSelection()?.isCollapsed !== false
    if (key === 'Escape' && !defaultPrevented && !isRepeated && hasPressedThread && isFree) emit()
  }
  addEventListener('pointerdown', notePress, { capture: true, signal })
  addEventListener('keydown', noteKey, { capture: true, signal })
  addEventListener('keydown', hear, { signal })
  return () => listening.abort()
})
