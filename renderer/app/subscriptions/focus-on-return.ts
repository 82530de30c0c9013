import { Effect } from 'effect'
import { Page, subscription } from '#platform/page/index.ts'
import { listenToHost } from '../../host-bridge/channel.ts'
import { FocusComposer } from '../model/commands/page.ts'

/** Back at the window, the person can type at once. Another field that they were in keeps the focus. */
export const focusOnReturn = subscription<never>('vantrel/AppFocus', () =>
  Page.use((page) =>
    Effect.callback<never>(() => {
      let tabbedAt = Number.NEGATIVE_INFINITY
      const onKey = ({ key, timeStamp }: KeyboardEvent) => {
        if (key === 'Tab') tabbedAt = timeStamp
      }
      const onFocus = () => {
        // Behind the last element of the page Tab leaves the window, and comes back to the first one.
        if (performance.now() - tabbedAt < stepMs) return
        if (!isTyping(document.activeElement)) page.run('Focus on return', FocusComposer({}).work)
      }
      const stopListening = listenToHost({ onFocus })
      addEventListener('focus', onFocus)
      addEventListener('keydown', onKey, { capture: true })
      return Effect.sync(() => {
        stopListening()
        removeEventListener('focus', onFocus)
        removeEventListener('keydown', onKey, { capture: true })
      })
    }),
  ),
)

const stepMs = 300

const isTyping = (element: Element | null) =>
  element instanceof HTMLElement && (element.isContentEditable || element.matches('input, textarea, select'))
