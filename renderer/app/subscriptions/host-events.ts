/*
 * Turns what the agent side of the host pushes into `WorkerEvent` messages, and shortcuts that the
 * host names into theirs. Listening starts before the start events are told and before the host is
 * asked anything, so an answer that comes at once finds its listener.
 */
import { subscription } from '#platform/page/index.ts'
import type { AgentWorkerEvent } from '#shared/ipc/events.ts'
import { listenToHost, postDesktopMessage, readStartEvents } from '../../host-bridge/channel.ts'
import { AppMsg } from '../model/messages.ts'
import { shortcutMessage } from './shortcuts.ts'

const signedOut: AgentWorkerEvent = { kind: 'auth', state: 'signed_out', accountId: '', email: '', label: '' }

/** What the agent side of the host pushes. It is asked first for where things stand. */
export const hostEvents = subscription<AppMsg>('vantrel/AppWorkerEvents', (emit) => {
  const tell = (event: AgentWorkerEvent, at = Date.now()) => emit(AppMsg.WorkerEvent({ event, at }))
  const stopListening = listenToHost({
    onEvent: tell,
    onShortcut(name) {
      const message = shortcutMessage(name)
      if (message) emit(message)
    },
  })
  const tellOnline = () => postDesktopMessage({ method: 'networkOnline' })
  addEventListener('online', tellOnline)

  for (const event of readStartEvents()) tell(event)
  const hasHost = postDesktopMessage({ method: 'getAuth' })
  // With nobody there to answer `getAuth`, the page would wait for a sign-in state that never
  // comes.
  if (!hasHost) tell(signedOut)
  postDesktopMessage({ method: 'getCwd' })
  postDesktopMessage({ method: 'getUpdateState' })

  return () => {
    stopListening()
    removeEventListener('online', tellOnline)
  }
})
