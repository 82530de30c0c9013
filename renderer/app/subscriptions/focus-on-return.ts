import { Effect } from 'effect'
import { Page, subscription } from '#platform/page/index.ts'
import { listenToHost } from '../../host-bridge/channel.ts'
import { FocusComposer } from '../model/commands/page.ts'

/** Back at the window, the person can type at once. Another field that they were in keeps the focus. */
export const focusOnReturn = subscription<never>('vantrel/AppFocus', () =>
  Page.use((page) =>
    Effect.callback<never>(() => {
      const onFocus = () => {
        if (!isTyping(document.activeElement)) page.run('Focus on return', FocusComposer({}).work)
      }
      const stopListening = listenToHost({ onFocus })
      addEventListener('focus', onFocus)
      return Effect.sync(() => {
        stopListening()
        removeEventListener('focus', onFocus)
      })
    }),
  ),
)

const isTyping = (element: Element | null) =>
  element instanceof HTMLElement && (element.isContentEditable || element.matches('input, textarea, select'))
