import { createHash } from 'node:crypto'
import { Effect } from 'effect'
import { define, type EngineApi, type EnginePlugin, type McpServerConfig } from '#platform/engine/index.ts'
import type { McpServerRecord } from '#shared/contracts/mcp-connector.ts'
import type { ScopedMcpGatewayBinding } from './host/scoped-credentials.ts'
import type { SessionMcpHost } from './host/session-mcp-host.ts'
import { parseSecureOAuthUrl } from './secure-url.ts'
import { isEnvironmentReference, resolveReference } from './store/environment-reference.ts'
import type { DesktopMcpStore } from './store/mcp-store.ts'

export type ServerEngine = Pick<EngineApi, 'mcp'>

/**
 * Gives the person's own agents their tool servers. Those at an address are reached as other agents reach them, so the
 * engine learns no secrets of theirs, and tokens are renewed.
 */
export class AgentServers {
  readonly #store: DesktopMcpStore
  readonly #host: SessionMcpHost
  readonly #given = new Set<string>()
  #credential: ScopedMcpGatewayBinding | undefined
  #last: Promise<void> = Promise.resolve()

  constructor(store: DesktopMcpStore, host: SessionMcpHost) {
    this.#store = store
    this.#host = host
  }

  /** Brings the engine's servers up to date, and tries those again that have failed. */
  apply(engine: ServerEngine): Promise<void> {
    this.#last = this.#last.catch(() => {}).then(() => this.#apply(engine))
    return this.#last
  }

  async #apply({ mcp }: ServerEngine): Promise<void> {
    await this.#host.start()
    const servers = this.#store.listServers()
    const gone = [...this.#given].filter((name) => !servers.some((server) => server.name === name))
    const configs = [
      ...gone.map((name) => ({ name, config: null })),
      ...servers.map((server) => this.#describe(server)),
    ]
    for (const each of configs) {
      if (each.config) this.#given.add(each.name)
      else this.#given.delete(each.name)
      await Effect.runPromise(mcp.configure(each))
    }
  }

  /** One that is switched off is told too: another of its name may stand in the engine's own configuration. */
  #describe(server: McpServerRecord): { readonly name: string; readonly config: McpServerConfig } {
    const { name, args = [], command = '', enabled, transport } = server
    const config: McpServerConfig =
      transport === 'stdio'
        ? { type: 'local', command: [command, ...args], environment: enabled ? this.#environment(server) : {}, enabled }
        : { ...this.#remote(server), enabled }
    return { name, config }
  }

  #environment({ id, env = {} }: McpServerRecord): Record<string, string> {
    const references = Object.entries(env).flatMap(([name, value]) => {
      const found = isEnvironmentReference(value) ? resolveReference(value, process.env) : value
      return found === undefined ? [] : [[name, found] as const]
    })
    return { ...Object.fromEntries(references), ...this.#store.secrets.all(id, 'env') }
  }

  #remote({ id, url = '', oauth, headers, hasAccessToken, secretHeaderKeys }: McpServerRecord) {
    const hasSecrets = Boolean(oauth || headers || hasAccessToken || secretHeaderKeys)
    // In a home network servers often have no certificate. One that is told no secrets needs none.
    if (!parseSecureOAuthUrl(url) && !hasSecrets) return { type: 'remote', url } as const
    const { credentials, baseUrl } = this.#host
    this.#credential ??= credentials.issueScopedMcpGatewayBinding({
      sessionId: 'engine',
      harness: 'vantrel',
      repoRoot: '',
    })
    // With another address or account the tools are others, and the engine has to ask for them again.
    const version = createHash('sha256').update(`${url} ${oauth?.connectedAtMs}`).digest('hex').slice(0, 12)
    return {
      type: 'remote',
      url: `${baseUrl}/mcp/up/${encodeURIComponent(id)}?version=${version}`,
      headers: { authorization: `Bearer ${this.#credential.bearerToken}` },
    } as const
  }
}

/** What the plugin needs of the engine host. */
export interface SessionFolders {
  readonly getCwd: (sessionId: string) => string
}

/**
 * Keeps a server's tools from agents in projects where the person has switched it off. `areGiven` settles when a new engine
 * has been told of the servers.
 */
export const projectServersPlugin = (
  { getCwd }: SessionFolders,
  openStore: () => Promise<Pick<DesktopMcpStore, 'getExcludedServerIdsForRepo' | 'getServer'>>,
  areGiven: () => Promise<void>,
): EnginePlugin => {
  const actionsOff = (sessionId: string) =>
    Effect.promise(async () => {
      const store = await openStore()
      const ids = [...store.getExcludedServerIdsForRepo(getCwd(sessionId))]
      return ids.flatMap((id) => store.getServer(id)?.name ?? []).map((name) => `mcp.${name}.`)
    })
  return define({
    id: 'vantrel.project-servers',
    effect: ({ permission, session, tool: tools }) =>
      Effect.sync(() => {
        permission.hook('evaluate', (event) => {
          if (!event.action.startsWith('mcp.')) return
          return Effect.map(actionsOff(event.sessionID), (off) => {
            if (!off.some((action) => event.action.startsWith(action))) return
            event.effect = 'deny'
            event.message = 'The user has switched this server off for this project.'
          })
        })
        // The last one before the tools are listed. Those of a restart's first request have to be the same as before.
        session.hook('experimental.model.resolve', () => Effect.promise(areGiven))
        session.hook(
          'context',
          Effect.fnUntraced(function* (event) {
            const off = yield* actionsOff(event.sessionID)
            if (off.length === 0) return
            for (const { id, options } of yield* tools.list()) {
              if (off.some((action) => options?.permission?.startsWith(action))) delete event.tools[id]
            }
          }),
        )
      }),
  })
}
