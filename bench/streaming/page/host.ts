/*
 * Gives the page a desktop bridge that is answered from memory. Requests from the page are looked
 * up by method name in a small table, while events travel the other way through the listener that
 * the page has registered. The bridge is put on the window, so this has to run before the page's
 * code looks for it there.
 */
import { createDesktopBridge } from '#main/host/bridge/desktop-bridge.ts'
import { defaultDesktopInitialState } from '#main/host/bridge/resolve-state.ts'
import type { ChatMessage } from '#shared/contracts/chat-session.ts'
import { DesktopIpcChannels as channels } from '#shared/ipc/channels.ts'
import type { AgentWorkerEvent } from '#shared/ipc/events.ts'

export type Conversations = Readonly<Record<string, readonly ChatMessage[]>>

/**
 * Stands in for the main process behind the bridge of the page: knows some conversations, the newest first, and says
 * nothing by itself. Gives the way to push events.
 */
export function installHost(conversations: Conversations): (event: AgentWorkerEvent) => void {
  const listeners = new Map<string, (payload: unknown) => void>()
  // An event is dropped when nobody listens on the channel yet.
  const push = (event: AgentWorkerEvent) => listeners.get(channels.EVENT)?.(event)
  const answers: Readonly<Record<string, (params: { id?: string }) => object>> = {
    // The times fall with the position, 0, -1, -2 and so on, which makes the first key the newest.
    ideListLocalConversations: () => ({
      conversations: Object.keys(conversations).map((id, index) => ({
        id,
        title: id,
        workspace: '',
        updatedMs: -index,
      })),
    }),
    ideLoadLocalConversation: ({ id = '' }) => ({ messages: conversations[id] }),
  }
  const bridge = createDesktopBridge(
    {
      isMainFrame: true,
      args: [],
      platform: 'linux',
      send(_, payload) {
        const { method } = payload as { method?: string }
        // The one event that is sent unasked by the caller: it answers the page's question about
        // its account.
        if (method === 'getAuth') push({ kind: 'auth', state: 'local_only', accountId: '', email: '', label: '' })
      },
      async invoke<Reply>(_: string, payload: unknown) {
        const { method, params } = payload as { method: string; params: { id?: string } }
        // A method without an entry gets only ok: false, and doesn't throw.
        return { ok: method in answers, ...answers[method]?.(params) } as Reply
      },
      on(channel, listener) {
        listeners.set(channel, listener as (payload: unknown) => void)
        return () => listeners.delete(channel)
      },
      pathForFile: () => '',
    },
    defaultDesktopInitialState('linux'),
  )
  Object.assign(window, { VantrelDesktop: bridge })
  return push
}
