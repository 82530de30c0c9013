import { once } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { modelFetch } from '#platform/engine/index.ts'
import type { McpServerRecord } from '#shared/contracts/mcp-connector.ts'
import { type JsonRecord, recordOf } from '#shared/json/fields.ts'
import { parseSecureOAuthUrl } from '../secure-url.ts'
import { filterSessionMcpServers, isListed } from '../store/session-servers.ts'
import { answerJson, bearerToken, readBody } from './http-exchange.ts'
import type { ScopedCredentials, ScopedMcpGatewayBinding } from './scoped-credentials.ts'
import { buildLastHopUpstreamHeaders, needsSignIn, type UpstreamServer } from './upstream-server.ts'

/** The person's servers and their secrets. */
export interface ServerSource {
  listServers(): readonly McpServerRecord[]
  getExcludedServerIdsForRepo(repoRoot: string): ReadonlySet<string>
  getAccessTokenForServer(serverId: string): string | null
  getSecretHeadersForServer(serverId: string): Readonly<Record<string, string>>
  /** A new token in place of one that the server no longer takes, or null. */
  refreshServerToken(serverId: string, oldToken: string): Promise<string | null>
}

export interface ServerRelayOptions {
  readonly credentials: ScopedCredentials
  readonly source: ServerSource
  readonly env: NodeJS.ProcessEnv
  /** A server has turned a request away for want of a sign-in, or takes requests again. */
  readonly onSignInChange: () => void
}

interface Relay {
  readonly credential: ScopedMcpGatewayBinding
  readonly server: McpServerRecord
  readonly upstream: AbortController
  readonly response: ServerResponse
}

export const relayPath = '/mcp/up/'

const revoked = { error: 'mcp_gateway_revoked' }

/**
 * Hands requests of agents on to the person's servers. The agent shows its own credential and never sees the server's
 * address or secrets. A request ends at once when its agent or its server may no longer be there.
 */
export class ServerRelay {
  readonly #options: ServerRelayOptions
  readonly #relays = new Set<Relay>()
  readonly #wantSignIn = new Set<string>()

  constructor(options: ServerRelayOptions) {
    this.#options = options
  }

  get signInRequiredServerIds(): readonly string[] {
    return [...this.#wantSignIn]
  }

  clearSignInRequired(serverId: string): void {
    if (this.#wantSignIn.delete(serverId.trim())) this.#options.onSignInChange()
  }

  async handleMcpGatewayUpstreamRequest(
    request: IncomingMessage,
    response: ServerResponse,
    path: string,
  ): Promise<void> {
    const { credentials } = this.#options
    // A website that guesses the address must get nowhere.
    if (request.headers.origin !== undefined) {
      const message = 'Browser Origin headers are forbidden.'
      return answerJson(response, 403, { error: 'mcp_origin_forbidden', message })
    }
    if (!['POST', 'GET', 'DELETE'].includes(request.method ?? 'GET')) {
      return answerJson(response, 405, { error: 'method_not_allowed' })
    }
    const key = decodeKey(path.slice(relayPath.length))
    if (key === undefined) return answerJson(response, 400, { error: 'mcp_invalid_route' })
    const credential = credentials.find(bearerToken(request))
    if (!credential) return answerJson(response, 401, { error: 'mcp_invalid_session_credential' })
    const upstream = this.#find(key)
    if (!upstream) return answerJson(response, 404, { error: 'mcp_server_not_found' })
    const { server } = upstream
    const refusal = this.#refusalOf(credential, upstream)
    if (refusal) return answerJson(response, refusal.status, refusal.body)

    const session = sessionIdIn(request.headers['mcp-session-id'])
    if (session && !credential.openedSessions.get(server.id)?.has(session)) {
      return answerJson(response, 404, { error: 'mcp_session_not_owned' })
    }
    const relay: Relay = { credential, server, response, upstream: new AbortController() }
    const onClose = () => relay.upstream.abort(new Error('mcp_client_disconnected'))
    this.#relays.add(relay)
    response.on('close', onClose)
    try {
      const body = request.method === 'POST' ? await readBody(request) : undefined
      if (body === null) return answerJson(response, 413, { error: 'payload_too_large' })
      await this.#pass(relay, upstream, request, body)
    } catch (error) {
      if (relay.upstream.signal.aborted) return
      if (response.headersSent) response.destroy()
      else answerJson(response, 502, { error: 'mcp_upstream_unreachable', message: reasonOf(error) })
    } finally {
      response.off('close', onClose)
      this.#relays.delete(relay)
    }
  }

  /** Ends what runs for a server that was changed or removed. Its clients have to greet it again. */
  revokeServerRelays(idOrName: string): number {
    const key = idOrName.trim()
    const isMeant = ({ id, name }: McpServerRecord) => id === key || name === key
    const server = this.#options.source.listServers().find(isMeant)
    for (const { openedSessions } of this.#options.credentials.all()) openedSessions.delete(server?.id ?? key)
    return this.end(({ server }) => isMeant(server))
  }

  /** Gives how many requests it were. */
  end(
    isMeant: (relay: { readonly credential: ScopedMcpGatewayBinding; readonly server: McpServerRecord }) => boolean,
  ): number {
    const relays = [...this.#relays].filter(isMeant)
    for (const relay of relays) {
      const { response, upstream } = relay
      this.#relays.delete(relay)
      upstream.abort(new Error(revoked.error))
      if (response.headersSent && !response.writableEnded) response.destroy()
      else answerJson(response, 401, revoked)
    }
    return relays.length
  }

  #find(key: string): UpstreamServer | null {
    const { env, source } = this.#options
    const servers = source.listServers()
    const server = servers.find(({ id }) => id === key) ?? servers.find(({ name }) => name === key)
    if (!server?.url || server.transport === 'stdio') return null
    const accessToken = source.getAccessTokenForServer(server.id)
    return { server, accessToken, secretHeaders: source.getSecretHeadersForServer(server.id), env }
  }

  #refusalOf(credential: ScopedMcpGatewayBinding, upstream: UpstreamServer): Refusal | null {
    const { server } = upstream
    const { id: serverId, name: serverName, displayName } = server
    const { allowedServerIds, overrides, repoRoot } = credential
    if (allowedServerIds && !isListed(server, allowedServerIds)) {
      return { status: 403, body: { error: 'mcp_route_revoked' } }
    }
    const excludedServerIds = this.#options.source.getExcludedServerIdsForRepo(repoRoot)
    if (filterSessionMcpServers({ servers: [server], excludedServerIds, overrides }).length === 0) {
      return { status: 403, body: { error: 'mcp_repo_excluded', serverId } }
    }
    if (!parseSecureOAuthUrl(server.url)) return { status: 403, body: { error: 'mcp_insecure_upstream', serverId } }
    if (!needsSignIn(upstream)) return null
    this.#markSignIn(serverId)
    const message = `Log in to ${displayName || serverName} in Vantrel, then retry.`
    return { status: 401, body: { error: 'mcp_sign_in_required', serverId, serverName, message } }
  }

  async #pass(relay: Relay, server: UpstreamServer, request: IncomingMessage, body?: Buffer): Promise<void> {
    const { response, credential } = relay
    const { id: serverId, name: serverName } = relay.server
    const { signal } = relay.upstream
    const ask = (upstream: UpstreamServer) =>
      modelFetch(parseSecureOAuthUrl(relay.server.url)!, {
        method: request.method,
        headers: buildLastHopUpstreamHeaders(upstream, request.headers),
        ...(body && { body: new Uint8Array(body) }),
        signal,
        redirect: 'manual',
      })
    let answer = await ask(server)
    if (answer.status === 401 && server.accessToken) {
      const accessToken = await this.#options.source.refreshServerToken(serverId, server.accessToken)
      signal.throwIfAborted()
      if (accessToken && accessToken !== server.accessToken) {
        await answer.body?.cancel()
        answer = await ask({ ...server, accessToken })
      }
    }
    const { body: content, headers, status } = answer
    try {
      if (status >= 300 && status < 400) {
        const message = `Refused redirect from MCP upstream ${serverName}.`
        return answerJson(response, 502, { error: 'mcp_upstream_redirect', message })
      }
      if (status === 401 || status === 403) {
        this.#markSignIn(serverId)
        return answerJson(response, status, {
          error: 'mcp_sign_in_required',
          serverId,
          serverName,
          upstreamStatus: status,
        })
      }
      if (answer.ok) {
        this.clearSignInRequired(serverId)
        const opened = sessionIdIn(headers.get('mcp-session-id'))
        const known = credential.openedSessions.get(serverId) ?? new Set()
        if (opened) credential.openedSessions.set(serverId, known.add(opened))
        if (request.method === 'DELETE') known.delete(sessionIdIn(request.headers['mcp-session-id']) ?? '')
      }
      response.writeHead(status, {
        ...Object.fromEntries([...headers].filter(([name]) => name === 'content-type' || name.startsWith('mcp-'))),
        'cache-control': 'no-store, no-transform',
        'x-accel-buffering': 'no',
      })
      response.flushHeaders()
      // Piece by piece, as it comes: a stream of events may last for hours.
      for await (const chunk of content ?? []) {
        if (!response.write(chunk)) await once(response, 'drain', { signal })
      }
      response.end()
    } finally {
      await content?.cancel().catch(() => {}) // read to its end, or broken
    }
  }

  #markSignIn(serverId: string): void {
    if (this.#wantSignIn.has(serverId)) return
    this.#wantSignIn.add(serverId)
    this.#options.onSignInChange()
  }
}

interface Refusal {
  readonly status: number
  readonly body: JsonRecord
}

/** Undefined for a path that isn't encoded properly. */
function decodeKey(path: string): string | undefined {
  try {
    return decodeURIComponent(path).trim()
  } catch {
    return undefined
  }
}

const sessionIdIn = (header: string | string[] | null | undefined) => [header].flat()[0]?.trim() || undefined

/** The whole message would tell the agent where the server is. */
function reasonOf(error: unknown): string {
  const code = error instanceof Error && recordOf(error.cause)?.code
  return `Upstream MCP request failed${typeof code === 'string' ? ` (${code})` : ''}.`
}
