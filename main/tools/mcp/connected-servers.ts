import type { EnginePlugin } from '#platform/engine/index.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { resolveLoginShellEnv } from '../../base/processes/login-shell-env.ts'
import type { Feature } from '../../host/feature.ts'
import type { EngineHostEvent } from '../../host/ipc/host-event.ts'
import type { ServerEngine, SessionFolders } from './agent-servers.ts'
import { mcpInvokes } from './mcp-invokes.ts'
import type { McpServices, McpServicesOptions } from './mcp-services.ts'

/** How long servers are left alone that have failed. */
const restMs = 60_000

export interface ConnectedServersOptions {
  /** Asked when the servers are first needed. */
  readonly services: () => Omit<McpServicesOptions, 'onChange'>
  readonly activeFolder: () => string
  readonly email: () => string | null
  readonly engine: () => Promise<ServerEngine>
}

/**
 * The tool servers that the person connects: they manage them in the settings, and agents use them. Agents from outside
 * also reach the program itself.
 */
export class ConnectedServers implements Feature<SessionFolders> {
  readonly #options: ConnectedServersOptions
  readonly invokes
  #services: Promise<McpServices> | undefined
  /** The opened ones. */
  #current: McpServices | undefined
  #isEngineUp = false
  #equippedAt = 0
  /** Settles when the newest engine has been told of the servers. */
  #given: Promise<void> = Promise.resolve()

  constructor(options: ConnectedServersOptions) {
    const { activeFolder, email } = options
    this.#options = options
    this.invokes = mcpInvokes(() => ({ activeFolder, email, open: () => this.open() }))
  }

  /** The parts of it, for those who give the servers to other agents, or tell others where the program listens. */
  open(): Promise<McpServices> {
    this.#services ??= this.#open().catch((error) => {
      this.#services = undefined // the next one may have more luck
      throw error
    })
    return this.#services
  }

  /** Where agents and programs on this computer reach this one; 0 while they can't. */
  get port(): number {
    return this.#current?.host.port ?? 0
  }

  async plugins(host: SessionFolders): Promise<readonly EnginePlugin[]> {
    const { projectServersPlugin } = await import('./agent-servers.ts')
    return [
      projectServersPlugin(
        host,
        async () => (await this.open()).store,
        () => this.#given,
      ),
    ]
  }

  /** Pages that open before the servers have been read are told of them then. */
  async state() {
    const services = this.#current
    if (!services) return {}
    const diffComments = services.store.comments.listDiffComments({ repoRoot: this.#options.activeFolder() })
    return { mcpState: services.buildMcpState(), diffComments }
  }

  onEngineEvent({ kind }: EngineHostEvent): void {
    if (kind === 'ready') {
      this.#isEngineUp = true
      this.#given = this.#equipAgents()
    }
    // A server that has failed may start by now: the network is there, or what it needs.
    if (kind === 'ended' && performance.now() - this.#equippedAt >= restMs) void this.#equipAgents()
  }

  async start(): Promise<void> {
    const services = await this.open()
    await services.host.start()
    services.pushState()
  }

  async close(): Promise<void> {
    await (await this.#services)?.close()
  }

  async #open(): Promise<McpServices> {
    const { McpServices } = await import('./mcp-services.ts')
    this.#current = new McpServices({ ...this.#options.services(), onChange: () => this.#equipAgents() })
    return this.#current
  }

  /**
   * An engine that hasn't started yet gets them when it does. Programs of servers may lie where only the person's login
   * shell finds them.
   */
  async #equipAgents(): Promise<void> {
    if (!this.#isEngineUp) return
    this.#equippedAt = performance.now()
    await Promise.all([this.open(), this.#options.engine(), resolveLoginShellEnv()])
      .then(([{ agents }, engine]) => agents.apply(engine))
      .catch((error) => logNonFatalError('connectedServers', error, 'equip-agents'))
  }
}
