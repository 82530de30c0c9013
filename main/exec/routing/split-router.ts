import { setTimeout as wait } from 'node:timers/promises'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import { personal } from '../../base/person.ts'
import type { RouteTelemetry } from '../../host/ipc/telemetry.ts'
import type { ConnectTunnel } from '../tunnel/transport.ts'
import {
  type ConnectionEvents,
  claimDirectHttpsEndpoint,
  claimTunnelInvite,
  type PinnedEndpoint,
} from './cloud-claims.ts'
import { CloudConnections } from './cloud-connections.ts'
import { discoverTailnetInferHosts } from './discover-hosts.ts'
import { classifyInferenceEndpoint } from './endpoint-class.ts'
import { findHostByTarget } from './find-host.ts'
import type { FleetHost } from './fleet-hosts.ts'
import type { CloudGpuSummary, RemoteInferHost } from './hosts.ts'
import { OwnComputers } from './own-computers.ts'
import { probeInferHostInfo } from './probe-host.ts'
import { type RemoteClientOptions, RemoteQwen4Client, type RouteSession } from './remote-client.ts'
import { hostNotReachable, type InferenceRoute, locationOf } from './route.ts'

export interface SplitRouterDeps extends Omit<RemoteClientOptions, 'ownComputers'> {
  readonly getPrefs: () => Readonly<DesktopPrefs>
  /** Where the tools of a conversation run. */
  readonly getExecution: (conversationId: string) => Omit<RouteSession, 'sessionId'>
  /** Without it no invite can be taken. */
  readonly connectTunnel?: ConnectTunnel
  /** A rented GPU comes, finds a better way, or goes. */
  readonly onRouteTelemetry?: (route: RouteTelemetry) => void
  readonly getFleetHosts?: () => readonly FleetHost[]
  readonly runTailscaleStatusJson?: () => Promise<string | null>
}

const hostsFreshMs = 10_000
/** A host at work may take a while to answer. */
const patienceMs = 5000

/**
 * Decides which computer runs the model of a conversation: this one, another one of the person's own, or a rented GPU.
 * Conversations go by their id; "" stands for prompts without one, and for a connection that all may use.
 */
export class AgentTavikSplitRouter {
  readonly client: RemoteQwen4Client
  readonly ownComputers: OwnComputers
  readonly #options: SplitRouterDeps
  readonly #targets = personal(() => new Map<string, string>())
  readonly #clouds: CloudConnections
  #hosts: readonly RemoteInferHost[] = []
  #lookedAtMs = 0
  readonly #latestRoutes = new Map<string, InferenceRoute>()

  constructor(options: SplitRouterDeps) {
    this.#options = options
    this.ownComputers = new OwnComputers(options.runTailscaleStatusJson)
    this.client = new RemoteQwen4Client({ ...options, ownComputers: this.ownComputers })
    this.#clouds = new CloudConnections((route) => options.onRouteTelemetry?.(locationOf(route)))
  }

  /** Of the conversation's last turn. Undefined: this computer. */
  latestRoute(conversationId: string): InferenceRoute | undefined {
    return this.#latestRoutes.get(conversationId)
  }

  getCachedHosts(): readonly RemoteInferHost[] {
    return this.#hosts
  }

  /** `default` and "" bring the conversation back to what the settings say. */
  setSessionInferenceTarget(conversationId: string, target: string): void {
    const chosen = target.trim()
    if (chosen && chosen !== 'default') this.#targets().set(conversationId, chosen)
    else this.#targets().delete(conversationId)
  }

  getInferenceTarget(conversationId: string): string {
    const own = this.#targets().get(conversationId)
    if (own) return own
    const cloud = this.getActiveCloudSummary(conversationId)
    if (cloud) return `${cloud.kind}:${cloud.hostLabel}`
    return this.#options.getPrefs().agentTavikInferenceTarget.trim() || 'local'
  }

  isRemoteInferenceActive(conversationId: string): boolean {
    const target = this.getInferenceTarget(conversationId)
    if (target === 'local') return false
    return target !== 'auto' || findHostByTarget('auto', this.#hosts) !== null
  }

  /** Computers of the person's own that run models. What was seen a moment ago is good enough, unless `force` is set. */
  async refreshHosts({ force = false } = {}): Promise<readonly RemoteInferHost[]> {
    const isFresh = Date.now() - this.#lookedAtMs < hostsFreshMs
    if (!force && this.#hosts.length > 0 && isFresh) return this.#hosts
    const { fetchImpl, getFleetHosts, getPrefs } = this.#options
    const manualEndpoints = getPrefs().agentTavikManualInferenceUrls.map((url) => ({ label: url, baseUrl: url }))
    for (const { baseUrl } of manualEndpoints) this.ownComputers.noteTyped(baseUrl)
    this.#hosts = await discoverTailnetInferHosts({
      fetchImpl,
      runTailscaleStatusJson: () => this.ownComputers.look(),
      manualEndpoints,
      fleetHosts: getFleetHosts?.(),
    })
    this.#lookedAtMs = Date.now()
    return this.#hosts
  }

  /** Null: this computer. Fails when the person has chosen another one that isn't there. */
  async resolveInferenceRoute(conversationId: string): Promise<InferenceRoute | null> {
    const route = await this.#findRoute(conversationId)
    if (route) this.#latestRoutes.set(conversationId, route)
    else this.#latestRoutes.delete(conversationId)
    return route
  }

  async #findRoute(conversationId: string): Promise<InferenceRoute | null> {
    const target = this.getInferenceTarget(conversationId)
    if (target === 'local') return null
    const cloud = this.#clouds.routeOf(conversationId)
    if (cloud) return cloud

    if (isAddress(target)) {
      if (allowedPlace(target) === 'loopback') return null
      this.ownComputers.noteTyped(target)
      const host = findHostByTarget(target, this.#hosts)
      return this.#buildRoute(conversationId, target, host, new URL(target).hostname)
    }
    const host = await this.#findHost(target)
    return host && this.#buildRoute(conversationId, host.baseUrl, host, host.hostLabel)
  }

  /** Fails for a computer that isn't there, before anybody relies on it. */
  async checkInferenceTarget(target: string): Promise<void> {
    if (isAddress(target)) allowedPlace(target)
    else if (target !== 'local') await this.#findHost(target)
  }

  /** Null when any host would do and there is none. */
  async #findHost(target: string): Promise<RemoteInferHost | null> {
    const known = findHostByTarget(target, this.#hosts)
    // Others step in for a host that has gone, so it has to be noticed.
    const isThere = known && (target !== 'auto' || (await this.#answers(known)))
    const host = isThere ? known : findHostByTarget(target, await this.refreshHosts({ force: true }))
    if (host || target === 'auto') return host
    throw new Error(hostNotReachable(target))
  }

  async #answers(host: RemoteInferHost): Promise<boolean> {
    const { fetchImpl } = this.#options
    const ask = () =>
      probeInferHostInfo({ ...host, fallbackLabel: host.hostLabel }, { fetchImpl, timeoutMs: patienceMs })
    return (await this.ownComputers.admit(host.baseUrl).then(ask, () => null)) !== null
  }

  #buildRoute(conversationId: string, baseUrl: string, host: RemoteInferHost | null, label: string) {
    const { agentTavikFailoverPolicy, agentTavikSecretEgressPolicy } = this.#options.getPrefs()
    return this.client.buildAgentTavikRoute({
      ...this.#sessionOf(conversationId),
      baseUrl,
      hostLabel: host?.hostLabel ?? label,
      ...(host && {
        backend: host.backend === 'none' ? 'unknown' : host.backend,
        contextLimit: host.contextTokens,
        visionReady: host.visionReady,
        mtpActive: host.mtpReady,
        ...(host.gpuName && { gpuName: host.gpuName }),
        ...(host.rttMs !== undefined && { rttMs: host.rttMs }),
      }),
      secretEgressPolicy: agentTavikSecretEgressPolicy,
      failoverPolicy: agentTavikFailoverPolicy,
    })
  }

  #sessionOf(conversationId: string): RouteSession {
    return { sessionId: conversationId || 'default', ...this.#options.getExecution(conversationId) }
  }

  /**
   * Another computer for a conversation whose model can't run here. Its next requests go there. Null when there is none, or
   * when the person wants no replacement.
   */
  async resolveFallbackRemoteRoute(conversationId: string, timeoutMs = 2000): Promise<RemoteInferHost | null> {
    if (this.#options.getPrefs().agentTavikFailoverPolicy === 'fail_closed') return null
    const limitMs = Math.min(Math.max(timeoutMs, 300), 4000)
    const host = await Promise.race([this.#findHost('auto'), wait(limitMs, null, { ref: false })])
    if (host) this.setSessionInferenceTarget(conversationId, host.hostId)
    return host
  }

  // Rented GPUs

  /** Takes a single-use invite. */
  async connectCloudTunnelInvite(
    invite: string,
    conversationId: string,
    signal?: AbortSignal,
  ): Promise<CloudGpuSummary> {
    const { connectTunnel } = this.#options
    if (!connectTunnel) throw new Error("This version can't connect to cloud GPUs yet.")
    const claim = async (events: ConnectionEvents) => {
      const claimant = await this.#claimant(conversationId)
      signal?.throwIfAborted()
      return claimTunnelInvite(connectTunnel, invite, claimant, { ...events, signal })
    }
    const connected = await this.#clouds.connect(conversationId, claim, signal)
    this.#targets().delete(conversationId)
    return connected
  }

  async connectDirectHttpsEndpoint(endpoint: PinnedEndpoint, conversationId: string): Promise<CloudGpuSummary> {
    const claim = async () => claimDirectHttpsEndpoint(endpoint, await this.#claimant(conversationId))
    const connected = await this.#clouds.connect(conversationId, claim)
    this.#targets().delete(conversationId)
    return connected
  }

  async #claimant(conversationId: string) {
    return {
      device: await this.client.describeDevice(),
      session: this.#sessionOf(conversationId),
      failoverPolicy: this.#options.getPrefs().agentTavikFailoverPolicy,
    }
  }

  /** Also the one that all conversations use; without a conversation, every one. Tells whether there was one. */
  disconnectCloudGpu(conversationId: string): boolean {
    return this.#clouds.disconnect(conversationId)
  }

  getActiveCloudSummary(conversationId: string): CloudGpuSummary | null {
    return this.#clouds.describe(conversationId)
  }
}

const isAddress = (target: string) => /^https?:/i.test(target)

function allowedPlace(address: string) {
  const place = classifyInferenceEndpoint(address)
  if (place === 'deny') throw new Error(`Disallowed remote inference endpoint: ${address}`)
  return place
}
