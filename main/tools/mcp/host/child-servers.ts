import { createHash } from 'node:crypto'
import type { AcpServer } from '../../../acp/client.ts'
import { findDelegateHomeMcpConfigs } from '../import/discover-servers.ts'
import { isEnvironmentReference } from '../store/environment-reference.ts'
import { filterSessionMcpServers, isListed, type SessionToolOverrides } from '../store/session-servers.ts'
import type { ScopedMcpGatewayBinding } from './scoped-credentials.ts'
import type { ServerSource } from './server-relay.ts'
import type { SessionMcpHost } from './session-mcp-host.ts'

export interface ChildSession {
  /** Without one, all agents of this kind in this project share a credential. */
  readonly sessionId?: string
  readonly harness?: string
  /** Its project; without one the open folder. */
  readonly repoRoot?: string
  /** How many agents stand between the child and the person. */
  readonly delegateDepth?: number
  readonly parentSessionId?: string
  readonly overrides?: SessionToolOverrides
  readonly geminiHome?: string
}

export interface ChildServersOptions {
  readonly host: SessionMcpHost
  readonly source: ServerSource
  readonly workspace: () => string
  /** Where other agents keep their own configuration. */
  readonly homeDir?: string
}

/** The tool servers of agents that work for ours: the program itself, and those of the person, which they reach through it. */
export class ChildServers {
  readonly #options: ChildServersOptions

  constructor(options: ChildServersOptions) {
    this.#options = options
  }

  /** None while the host isn't there. */
  buildChildMcpServers(child: ChildSession = {}): readonly AcpServer[] {
    const { host, homeDir, source } = this.#options
    if (host.port === 0) return []
    const credential = this.#credentialFor(child)
    const { allowedServerIds, harness, repoRoot } = credential
    const remote = (name: string, path: string, query: Readonly<Record<string, string | undefined>> = {}) => {
      const said = Object.entries(query).filter((entry): entry is [string, string] => !!entry[1])
      const address = said.length > 0 ? `${path}?${new URLSearchParams(said)}` : path
      const headers = [{ name: 'Authorization', value: `Bearer ${credential.bearerToken}` }]
      return { type: 'http', name, url: `${host.baseUrl}${address}`, headers } as const
    }
    const delegateDepth = credential.depth > 0 ? String(credential.depth) : undefined
    const own = [
      remote('vantrel', '/mcp/vantrel', { delegateDepth }),
      remote('tavik-context', '/mcp/tavik-context', { delegateDepth, sessionId: child.parentSessionId?.trim() }),
    ]
    const servers = filterSessionMcpServers({
      servers: source.listServers(),
      excludedServerIds: source.getExcludedServerIdsForRepo(repoRoot),
      overrides: credential.overrides,
      nativeNames: findDelegateHomeMcpConfigs(harness, { homeDir, geminiHome: child.geminiHome }),
    }).filter((server) => !allowedServerIds || isListed(server, allowedServerIds))
    const others = servers.flatMap((server): AcpServer[] => {
      const { id, name, args, command, env = {}, transport, url } = server
      if (transport !== 'stdio') return url ? [remote(name, `/mcp/up/${encodeURIComponent(id)}`)] : []
      // Secrets stay here. The child looks references up itself.
      const references = Object.entries(env).filter(([, value]) => isEnvironmentReference(value))
      const settings = {
        ...(args?.length && { args }),
        ...(references.length > 0 && { env: Object.fromEntries(references) }),
      }
      return command ? [{ type: 'stdio', name, command, ...settings }] : []
    })
    const hasCustomTools = host.hasCustomTools(servers.map(({ id }) => id))
    return [
      ...own,
      ...others,
      ...(hasCustomTools ? [remote('vantrel-managed', '/mcp/gateway', { repo: repoRoot })] : []),
    ]
  }

  /** By name, as the Claude Agent SDK takes them. */
  getClaudeSdkMcpServersForWorkspace(child: Omit<ChildSession, 'harness'> = {}) {
    const servers = this.buildChildMcpServers({ delegateDepth: 1, ...child, harness: 'claude' }).map(
      ({ name, ...server }) => {
        if (server.type === 'stdio') return [name, server] as const
        const headers = Object.fromEntries(server.headers.map((header) => [header.name, header.value]))
        return [name, { ...server, headers }] as const
      },
    )
    return Object.fromEntries(servers)
  }

  /** One credential for a session in a project, however often its servers are listed. */
  #credentialFor({ overrides, ...child }: ChildSession): ScopedMcpGatewayBinding {
    const { credentials } = this.#options.host
    const repoRoot = (child.repoRoot ?? this.#options.workspace()).trim()
    const harness = child.harness?.trim() || 'generic'
    const depth = Math.max(0, Math.trunc(child.delegateDepth ?? 0))
    const folder = createHash('sha256').update(repoRoot).digest('hex').slice(0, 12)
    const sessionId = child.sessionId?.trim() || `workspace:${harness}:${folder}`
    const request = { sessionId, harness, repoRoot, depth }
    const known = credentials.all().find((credential) => {
      return Object.entries(request).every(([name, value]) => credential[name as keyof typeof request] === value)
    })
    if (known && overrides) known.overrides = overrides
    return known ?? credentials.issueScopedMcpGatewayBinding({ ...request, overrides })
  }
}
