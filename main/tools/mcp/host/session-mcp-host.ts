import { once } from 'node:events'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { parseRecord } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { timingSafeStringEqual } from '../../../base/sign-in/pkce.ts'
import type { HostBackend } from '../../host/host-backend.ts'
import { filterSessionMcpServers, type SessionToolOverrides } from '../store/session-servers.ts'
import { answerMessage, type CustomTool } from './host-routes.ts'
import { answerEmpty, answerJson, bearerToken, readBody } from './http-exchange.ts'
import { randomHex, ScopedCredentials, type ScopedMcpGatewayBinding } from './scoped-credentials.ts'
import { relayPath, ServerRelay, type ServerSource } from './server-relay.ts'

export interface SessionMcpHostOptions {
  readonly backend: HostBackend
  /** The folder that the person has open. */
  readonly workspace: () => string
  readonly source: ServerSource
  /** Answers what lies below `/v1`; false when that isn't its own. */
  readonly control?: (request: IncomingMessage, response: ServerResponse) => Promise<boolean>
  readonly customTools?: readonly CustomTool[]
  /** Where references in headers are looked up. */
  readonly env?: NodeJS.ProcessEnv
  readonly onSignInChange?: () => void
}

/**
 * The program's address for agents and programs on this computer. Whoever knows the host secret may do everything; an
 * agent that works for us gets a credential of its own, and with it the tools that its depth and project allow.
 */
export class SessionMcpHost {
  readonly credentials = new ScopedCredentials()
  readonly relay: ServerRelay
  readonly bearerSecret = randomHex(32)
  readonly #options: SessionMcpHostOptions
  #server: Server | undefined

  constructor(options: SessionMcpHostOptions) {
    const { env = process.env, onSignInChange = () => {}, source } = options
    this.#options = options
    this.relay = new ServerRelay({ credentials: this.credentials, source, env, onSignInChange })
  }

  /** 0 while nobody can call. */
  get port(): number {
    return (this.#server?.address() as AddressInfo | null | undefined)?.port ?? 0
  }

  get baseUrl(): string {
    return `http://127.0.0.1:${this.port}`
  }

  async start(): Promise<{ readonly baseUrl: string; readonly port: number }> {
    if (!this.#server) {
      this.#server = createServer({ noDelay: true }, (request, response) => {
        this.handleHttpRequest(request, response).catch((error) => {
          logNonFatalError('sessionMcpHost', error, 'request')
          response.destroy()
        })
      })
      this.#server.listen(0, '127.0.0.1')
    }
    if (!this.#server.listening) await once(this.#server, 'listening')
    return { baseUrl: this.baseUrl, port: this.port }
  }

  async close(): Promise<void> {
    const server = this.#server
    this.#server = undefined
    for (const credential of this.credentials.all()) this.revokeScopedMcpBinding(credential)
    if (!server) return
    const closed = once(server, 'close')
    server.close()
    server.closeAllConnections()
    await closed
  }

  hasCustomTools(serverIds: readonly string[]): boolean {
    return this.#options.customTools?.some(({ serverId }) => serverIds.includes(serverId)) ?? false
  }

  /** Ends all that runs with a credential. Gives how many requests it were. */
  revokeScopedMcpBinding(credential: ScopedMcpGatewayBinding): number {
    this.credentials.revoke(credential)
    return this.relay.end((relay) => relay.credential === credential)
  }

  revokeSessionMcpBindings(sessionId: string): number {
    const own = this.credentials.all().filter((credential) => credential.sessionId === sessionId.trim())
    return own.reduce((count, credential) => count + this.revokeScopedMcpBinding(credential), 0)
  }

  /** What a session may use, whatever the settings say. */
  setSessionToolOverrides(sessionId: string, overrides: SessionToolOverrides | undefined): void {
    this.credentials.setOverrides(sessionId, overrides)
    this.relay.end(() => true)
  }

  async handleHttpRequest(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = URL.parse(request.url ?? '', 'http://127.0.0.1')
    if (!url) return answerEmpty(response, 400)
    if (url.pathname.startsWith(relayPath))
      return this.relay.handleMcpGatewayUpstreamRequest(request, response, url.pathname)

    const token = bearerToken(request)
    const isHost = token !== undefined && timingSafeStringEqual(token, this.bearerSecret)
    const credential = this.credentials.find(token)
    const isControl = url.pathname === '/v1' || url.pathname.startsWith('/v1/')
    // There an agent could answer its own requests for permission.
    if (!isHost && (!credential || isControl)) return answerJson(response, 401, { error: 'Unauthorized' })
    if (isControl && (await this.#options.control?.(request, response))) return

    if (request.method === 'DELETE') return answerEmpty(response, 204)
    if (request.method !== 'POST') return answerJson(response, 405, { error: 'Method Not Allowed' })
    const body = await readBody(request)
    if (!body) return answerEmpty(response, 413)
    const message = parseRecord(body.toString())
    if (!message) return answerJson(response, 400, unreadable(body.toString()))
    if (!('id' in message)) return answerEmpty(response, 202)
    answerJson(response, 200, await answerMessage(message, this.#requestOf(request, url, credential)))
  }

  #requestOf(
    { headers }: IncomingMessage,
    { pathname, searchParams: query }: URL,
    credential?: ScopedMcpGatewayBinding,
  ) {
    const { backend, customTools = [], source } = this.#options
    const workspace = this.#options.workspace()
    const repoRoot = credential?.repoRoot || query.get('repo') || workspace
    const said = Number.parseInt(query.get('delegateDepth') ?? [headers['x-vx-delegate-depth']].flat()[0] ?? '', 10)
    return {
      path: pathname,
      query,
      workspace,
      backend,
      repoRoot,
      // An agent writes its own requests: it can make itself smaller, never larger.
      depth: Math.max(credential?.depth ?? 0, said || 0),
      customTools() {
        const excludedServerIds = source.getExcludedServerIdsForRepo(repoRoot)
        const choice = { servers: source.listServers(), excludedServerIds, overrides: credential?.overrides }
        const ids = filterSessionMcpServers(choice).map(({ id }) => id)
        return customTools.filter(({ serverId }) => ids.includes(serverId))
      },
    }
  }
}

function unreadable(text: string) {
  const failure = (code: number, message: string) => ({ jsonrpc: '2.0', id: null, error: { code, message } })
  try {
    JSON.parse(text)
    return failure(-32600, 'Invalid Request')
  } catch {
    return failure(-32700, 'Parse error')
  }
}
