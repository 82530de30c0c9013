import { toBrowserUrl } from '#platform/shell/urls.ts'
import { longestPanelMessage } from '../ipc/mcp-app-envelope.ts'
import { lockScript } from './lock-script.ts'

/** What a panel's window has, as far as its bridge needs it. */
interface PanelWindow {
  location: { host: string }
  parent: { postMessage(text: string, targetOrigin: string): void }
  addEventListener(type: 'message', listener: (event: { data: unknown }) => void): void
}

type Listener = (text: string) => void

const panelHost = new URL(toBrowserUrl('vx-mcp-app://panel/')).host

/** Stands before a panel's own scripts: the way to its page, and no other one. */
export const mcpBridgeScript = `${lockScript}<script>(${definePanelBridge})(${JSON.stringify(panelHost)}, ${longestPanelMessage})</script>`

/** Runs in the panel. Defines `vxMcpBridge`, which exchanges texts of a limited size with the page. */
function definePanelBridge(host: string, longest: number) {
  const panel = globalThis as unknown as PanelWindow
  if (panel.location.host !== host) return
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
      if (panel.parent !== globalThis) panel.parent.postMessage(text, '*')
      return true
    },
    onMessage(listener: unknown) {
      if (typeof listener !== 'function') return () => {}
      listeners.add(listener as Listener)
      return () => listeners.delete(listener as Listener)
    },
  }
  Object.defineProperty(globalThis, 'vxMcpBridge', { value: Object.freeze(bridge) })
}
