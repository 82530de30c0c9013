import { subscription } from '#platform/page/index.ts'
import { postDesktopMessage } from '../../host-bridge/channel.ts'

const PREWARM_EVERY_MS = 60_000

/** Whoever goes to the composer is about to ask something: the host opens the way to the model. */
export const prewarmOnFocus = subscription<never>('vantrel/AppPrewarm', () => {
  let lastMs = -PREWARM_EVERY_MS
  const prewarm = ({ target, timeStamp }: FocusEvent) => {
    const isComposer = target instanceof Element && target.matches('[data-testid="app-input"]')
    if (!isComposer || timeStamp - lastMs < PREWARM_EVERY_MS) return
    lastMs = timeStamp
    postDesktopMessage({ method: 'prewarmInference' })
  }
  document.addEventListener('focusin', prewarm)
  return () => document.removeEventListener('focusin', prewarm)
})
