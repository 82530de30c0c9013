import { themedHtmlDocument } from './themed-document.ts'

const padding = 14

/** What a client of ours shows beside results of the program's tools, when it can show views. */
export const controlPlaneStatusApp = {
  uri: 'ui://vantrel/control-plane-status',
  name: 'vantrel_status_app',
  description: 'Interactive MCP App view for Vantrel Control Plane tool results.',
  mimeType: 'text/html;profile=mcp-app',
  get content(): string {
    return themedHtmlDocument({
      title: 'Vantrel Control Plane',
      bodyPadding: `${padding}px`,
      extraCss:
        '#card{border:1px solid var(--color-border);border-radius:12px;padding:14px}h1{margin:0 0 8px;font-size:1rem}' +
        '#status{margin:0;white-space:pre-wrap;overflow-wrap:anywhere}',
      bodyHtml:
        '<main id="card"><h1>Vantrel MCP App</h1>' +
        '<pre id="status">Connected to Vantrel Control Plane (MCP 2026-07-28)</pre></main>' +
        `<script>(${talkToHost})(${2 * padding})</script>`,
    })
  },
}

interface AppWindow {
  parent: { postMessage(message: object, targetOrigin: string): void }
  document: { getElementById(id: string): { textContent: string; offsetHeight: number } }
  addEventListener(type: 'message', listener: (event: { source: unknown; data: unknown }) => void): void
}

/** Runs in the view. Nobody but the page around it is heard. */
function talkToHost(around: number) {
  const { addEventListener, document, parent } = globalThis as unknown as AppWindow
  const post = (message: object) => parent.postMessage({ jsonrpc: '2.0', ...message }, '*')
  const tellHeight = (most: number) => {
    const height = Math.min(most, document.getElementById('card').offsetHeight + around)
    post({ method: 'ui/size-changed', params: { height } })
  }
  addEventListener('message', ({ data, source }) => {
    if (source !== parent || typeof data !== 'object' || data === null) return
    const message: { id?: unknown; method?: unknown; params?: unknown; result?: unknown } = data
    if (message.id === 'init-1' && message.result) {
      post({ method: 'ui/notifications/initialized', params: {} })
      tellHeight(Number.POSITIVE_INFINITY)
    }
    if (message.method === 'ui/notifications/tool-result' && message.params) {
      document.getElementById('status').textContent = JSON.stringify(message.params, null, 2)
      tellHeight(480)
    }
  })
  const appInfo = { name: 'vantrel-status', version: '2.0.0' }
  post({ id: 'init-1', method: 'ui/initialize', params: { protocolVersion: '2026-07-28', appInfo } })
}
