import { longestPanelMessage } from '../ipc/mcp-app-envelope.ts'
import { lockScript } from './lock-script.ts'

/** What a panel's window has, as far as its bridge needs it. */
interface PanelWindow {
  window: object
  parent: { postMessage(text: string, targetOrigin: string): void }
  addEventListener(type: 'message', listener: (event: { data: unknown }) => void): void
}

type Listener = (text: string) => void

/** Stands before a panel's own scripts: the way to its page, and no other one. */
export const mcpBridgeScript = `${lockScript}<script>(${definePanelBridge})(${longestPanelMessage})</script>`

/** Runs in the panel. Defines `vxMcpBridge`, which exchanges texts of a limited size with the page. */
function definePanelBridge(longest: number) {
  const panel = globalThis as unknown as PanelWindow
  const listeners = new Set<Listener>()
  const encoder = new TextEncoder()
  const isMessage = (data: unknown): data is string =>
    typeof data === 'string' && data.length <= longest && encoder.encode(data).length <= longest

  panel.addEventListener('message', ({ data }) => {
    if (!isMessage(data)) return
    for (const listener of listeners) {
      try {
        listener(data)
      } catch {
        // The others still have to hear it.
      }
    }
  })
  const bridge = {
    send(text: unknown) {
      if (!isMessage(text) || text === '') return false
      if (panel.parent !== panel.window) panel.parent.postMessage(text, '*')
      return true
    },
    onMessage(listener: Listener) {
      if (typeof listener === 'function') listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
  Object.defineProperty(globalThis, 'vxMcpBridge', { value: Object.freeze(bridge) })
}
