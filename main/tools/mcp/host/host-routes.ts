import { type JsonRecord, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { redactBriefSecrets } from '../../../base/brief-redaction.ts'
import { controlPlaneStatusApp } from '../../../host/schemes/control-plane-status-app.ts'
import type { HostBackend } from '../../host/host-backend.ts'
import { handleTavikContextToolCall, tavikContextMcpTools } from '../../host/tavik-context-tools.ts'
import { handleBuiltinMcpToolCall, toolsHiddenFromChildren, vantrelMcpTools } from '../../host/vantrel-tools.ts'

/** A tool of the program that belongs to one of the person's servers. */
export interface CustomTool {
  readonly serverId: string
  readonly serverName: string
  readonly name: string
  readonly description: string
  readonly inputSchema: JsonRecord
  readonly execute: (input: JsonRecord) => Promise<unknown>
}

/** Who asks, and for what. */
export interface HostRequest {
  readonly path: string
  readonly query: URLSearchParams
  /** How many agents stand between the caller and the person. */
  readonly depth: number
  readonly workspace: string
  readonly backend: HostBackend
  /** The project that the caller works in, with the tools that it has there. */
  readonly repoRoot: string
  readonly customTools: () => readonly CustomTool[]
}

/** A failure of the protocol; others are the program's own. */
class RpcError extends Error {
  readonly code: number
  constructor(code: number, message: string) {
    super(message)
    this.code = code
  }
}

interface Route {
  readonly serverName: string
  readonly tools: (request: HostRequest) => readonly object[]
  readonly call: (request: HostRequest, name: string, input: unknown) => Promise<object>
  /** Views for results of its tools. */
  readonly apps?: readonly (typeof controlPlaneStatusApp)[]
}

const routes: Readonly<Record<string, Route>> = {
  '/mcp/vantrel': {
    serverName: 'vantrel',
    tools: ({ depth }) => vantrelMcpTools.filter(({ name }) => !isHidden(name, depth)),
    async call({ backend, depth, workspace }, name, input) {
      if (isHidden(name, depth)) {
        const reason = `blocked inside delegated child harnesses (delegateDepth=${depth})`
        throw new RpcError(-32602, `Refused: tool "${name}" is ${reason} to prevent recursive delegation loops.`)
      }
      const isSaying = depth > 0 && name === 'SendSessionMessage'
      const given = isSaying ? await withQuotedMessage(backend, recordOf(input) ?? {}) : input
      const value = await handleBuiltinMcpToolCall(backend, name, given, workspace)
      return { ...textResult(JSON.stringify(value, null, 2)), structuredContent: value }
    },
    apps: [controlPlaneStatusApp],
  },
  '/mcp/tavik-context': {
    serverName: 'tavik-context',
    tools: () => tavikContextMcpTools,
    async call({ backend, query }, name, input) {
      const value = await handleTavikContextToolCall(backend, name, input, query.get('sessionId') ?? undefined)
      const { text } = redactBriefSecrets(JSON.stringify(value, null, 2))
      return { ...textResult(text), structuredContent: structureOf(text) }
    },
  },
  '/mcp/gateway': {
    serverName: 'vantrel-managed',
    tools: ({ customTools }) =>
      customTools().map(({ serverName, name, description, inputSchema }) => ({
        name: `${serverName}_${name}`,
        description,
        inputSchema,
      })),
    async call({ customTools, repoRoot }, name, input) {
      const tool = customTools().find((each) => [`${each.serverName}_${each.name}`, each.name].includes(name))
      if (!tool) throw new RpcError(-32602, `Tool not enabled for repository ${repoRoot}: ${name}`)
      const value = await tool.execute(recordOf(input) ?? {})
      return textResult(typeof value === 'string' ? value : JSON.stringify(value, null, 2))
    },
  },
}

/** An agent that helps another one gives nobody orders. */
async function withQuotedMessage(backend: HostBackend, input: JsonRecord): Promise<JsonRecord> {
  const [sessionId, message] = [trimmedTextOf(input.sessionId), trimmedTextOf(input.message)]
  return sessionId && message ? { ...input, message: await backend.quoteForeignText(sessionId, message) } : input
}

const isHidden = (name: string, depth: number) => depth > 0 && toolsHiddenFromChildren.has(name)
const textResult = (text: string) => ({ content: [{ type: 'text', text }] })

/** What was blacked out may have broken the structure. */
function structureOf(text: string): object {
  try {
    const value: unknown = JSON.parse(text)
    return recordOf(value) ?? { result: value }
  } catch {
    return { result: text }
  }
}

/** The answer to one message of an MCP client. */
export async function answerMessage(message: JsonRecord, request: HostRequest): Promise<JsonRecord> {
  const { id = null } = message
  try {
    const params = recordOf(message.params) ?? {}
    return { jsonrpc: '2.0', id, result: await resultOf(textOf(message.method) ?? '', params, request) }
  } catch (error) {
    const code = error instanceof RpcError ? error.code : -32603
    return { jsonrpc: '2.0', id, error: { code, message: messageOf(error) } }
  }
}

async function resultOf(method: string, params: JsonRecord, request: HostRequest): Promise<object> {
  const route = Object.hasOwn(routes, request.path) ? routes[request.path] : undefined
  if (method === 'ping') return {}
  if (method === 'initialize') {
    return {
      protocolVersion: trimmedTextOf(params.protocolVersion) ?? '2025-03-26',
      serverInfo: { name: route?.serverName ?? 'vantrel', version: '1.0.0' },
      capabilities: { tools: { listChanged: true }, ...(route?.apps && { resources: {} }) },
    }
  }
  if (route?.apps && method === 'resources/list') {
    return {
      resources: route.apps.map(({ uri, name, description, mimeType }) => ({ uri, name, description, mimeType })),
    }
  }
  if (route?.apps && method === 'resources/read') {
    const app = route.apps.find(({ uri }) => uri === params.uri)
    if (!app) throw new RpcError(-32602, `Resource not found: ${textOf(params.uri)}`)
    return { contents: [{ uri: app.uri, mimeType: app.mimeType, text: app.content }] }
  }
  if (route && method === 'tools/list') return { tools: route.tools(request) }
  if (route && method === 'tools/call') return route.call(request, textOf(params.name) ?? '', params.arguments)
  throw new RpcError(-32601, `Method not found: ${method}`)
}
