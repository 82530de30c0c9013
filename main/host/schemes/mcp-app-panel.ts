import { personal } from '../../base/person.ts'
import { desktopShell } from '../../base/shell.ts'
import { type McpAppVerdict, validateMcpAppEnvelope } from '../ipc/mcp-app-envelope.ts'
import { escapeHtml, pointsOutside, removeElements, removeOwnPolicy } from './artifact-document.ts'
import { framedPolicy } from './framed-policy.ts'
import { mcpBridgeScript } from './panel-bridge.ts'
import { decoded, framedDocument, refusal } from './responses.ts'
import { themeStyleBlock } from './themed-document.ts'

/** A view that an MCP server sent with a result. */
export interface McpPanel {
  namespace: string
  panelId: string
  title: string
  htmlBody: string
}

const panelOrigin = 'vx-mcp-app://panel'
const policy = framedPolicy({ media: false })

/** The panels that the person at the computer has got in this run, by where they come from. */
export class McpPanelRegistry {
  readonly #panels = personal(() => new Map<string, McpPanel>())

  /** Gives the address for the panel's frame. A panel that was there under the same name is replaced. */
  registerPanel(panel: McpPanel): string {
    const key = panelKey(panel.namespace, panel.panelId)
    this.#panels().set(key, panel)
    return `${panelOrigin}/${key}`
  }

  getPanel(namespace: string, panelId: string): McpPanel | undefined {
    return this.#panels().get(panelKey(namespace, panelId))
  }

  /**
   * Checks a message before its page acts on it. Sandboxed frames all have the origin "null"; that a message with it came
   * from the panel's frame is what the page has to find out.
   */
  receivePostMessage(origin: string, payload: unknown, verifiedFrameSource: boolean): McpAppVerdict {
    const isFromPanel = origin === panelOrigin || (origin === 'null' && verifiedFrameSource)
    return isFromPanel
      ? validateMcpAppEnvelope(payload)
      : { ok: false, reason: 'schema_validation_failed', byteLength: 0 }
  }
}

function panelKey(namespace: string, panelId: string): string {
  const server = namespace.trim().toLowerCase()
  return [server, panelId.trim()].map((part) => part.replace(/[^A-Za-z0-9._-]/g, '_')).join('/')
}

let processRegistry: McpPanelRegistry | undefined

export function getMcpPanelRegistry(): McpPanelRegistry {
  processRegistry ??= new McpPanelRegistry()
  return processRegistry
}

/** Serves panels to the frames that show them. */
export function registerMcpAppProtocol(registry = getMcpPanelRegistry()): void {
  desktopShell.schemes.handle('vx-mcp-app', ({ url }) => handleMcpAppRequest(url, registry))
}

export function handleMcpAppRequest(address: string, registry: McpPanelRegistry): Response {
  const url = new URL(address)
  const pieces = url.pathname.split('/').map((piece) => decoded(piece)?.trim())
  if (pieces.includes(undefined)) return refusal(400, 'Bad MCP App URL')
  if (url.host !== 'panel') return refusal(404, 'Not found')
  const [namespace, panelId] = pieces.filter(Boolean)
  if (!namespace || !panelId) return refusal(404, 'Missing MCP namespace/panelId')
  const panel = registry.getPanel(namespace, panelId)
  return panel ? framedDocument(wrapMcpPanelHtml(panel), policy) : refusal(404, 'MCP UI panel not found')
}

/** The panel's own HTML, between what lets it talk to its page and what keeps it from anything else. */
export function wrapMcpPanelHtml({ namespace, panelId, title, htmlBody }: McpPanel): string {
  const withoutFrames = removeElements('object|embed|applet|iframe|frame|frameset', removeOwnPolicy(htmlBody))
  const body = removeElements('script', withoutFrames, (tag) => pointsOutside('src', tag))
  return [
    '<!doctype html><html><head><meta charset="utf-8">',
    `<meta http-equiv="Content-Security-Policy" content="${escapeHtml(policy)}">`,
    `<title>${escapeHtml(title || `${namespace}/${panelId}`)}</title>`,
    mcpBridgeScript,
    themeStyleBlock({ bodyPadding: '12px' }),
    `</head><body>${body}</body></html>`,
  ].join('')
}
