import type { EnginePlugin } from '#platform/engine/index.ts'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { HostQualification, SplitRoutingState } from '#shared/ipc/calls/split-routing.ts'
import type { IdeEvent } from '#shared/ipc/events.ts'
import { numberOf } from '#shared/json/fields.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { personal, untilLeft } from '../../base/person.ts'
import type { Feature } from '../../host/feature.ts'
import type { ConversationHost, ConversationHosts } from '../../memory/host-stores.ts'
import { resolveSessionsRoot } from '../../memory/terminal-mirrors.ts'
import { createRemoteHostExecutionWorld, type RemoteExecutionBundle } from '../remote/execution-world.ts'
import type { RemotePlace } from '../remote/remote-tools.ts'
import { findHostByTarget, withoutScheme } from './find-host.ts'
import { type RemoteInferHost, summarizeHost } from './hosts.ts'
import { locationOf } from './route.ts'
import { routingCommands } from './routing-commands.ts'
import { routingInvokes } from './routing-invokes.ts'
import { AgentTavikSplitRouter, type SplitRouterDeps } from './split-router.ts'

interface Binding extends RemotePlace {
  readonly bundle: RemoteExecutionBundle
}

interface BindingOptions {
  readonly probeOnSwitch?: boolean
  readonly emitContextDelta?: boolean
}

/** What the routing needs of the program. */
export interface SplitRoutingHost {
  readonly prefs: Readonly<DesktopPrefs>
  applyPrefs(patch: Partial<DesktopPrefs>): Readonly<DesktopPrefs>
  readonly activeCwd: string
  /** Asks the person before it opens a folder that wasn't open before. */
  requestWorkingDirectory(folder: string, conversationId?: string): Promise<{ readonly ok: boolean }>
  readonly windowBus: { pushIdeEventToWeb(event: IdeEvent): void }
  readonly engine: {
    getActiveConversationId(): string
    getConversationRemoteExecution(conversationId?: string): RemotePlace | null
    bindConversationRemoteExecution(
      conversationId: string,
      binding: Binding | null,
      options?: BindingOptions,
    ): Promise<unknown>
  }
}

interface RoutingOptions extends Omit<SplitRouterDeps, 'getPrefs' | 'getExecution'> {
  /** Where conversations go on after a restart; without it, all go on here. */
  readonly kept?: ConversationHosts
}

/** Of the engine host. */
interface ToolHost {
  readonly paths: { readonly sessions?: string }
  readonly getSessionRemoteExecution: (sessionId: string) => RemotePlace | null
}

/** Lets a conversation's model run on one computer and its tools on another. */
export class SplitRouting implements Feature<ToolHost> {
  readonly router: AgentTavikSplitRouter
  readonly invokes = routingInvokes(() => this)
  readonly commands = routingCommands(this)
  readonly #options: RoutingOptions
  readonly #current: () => SplitRoutingHost
  /** By conversation. */
  readonly #bundles = personal(
    () => new Map<string, RemoteExecutionBundle>(),
    (bundles) => {
      for (const bundle of bundles.values()) bundle.close()
    },
  )

  constructor(options: RoutingOptions, current: () => SplitRoutingHost) {
    this.#options = options
    this.#current = current
    this.router = new AgentTavikSplitRouter({
      ...options,
      getPrefs: () => current().prefs,
      getExecution: (conversationId) => {
        const { executionCwd, executionTarget } = this.#execution(conversationId)
        return { executionHostId: executionTarget, executionCwd }
      },
    })
  }

  async plugins({ getSessionRemoteExecution, paths }: ToolHost): Promise<readonly EnginePlugin[]> {
    const { RemoteHostTools } = await import('../remote/remote-tools.ts')
    return [RemoteHostTools(getSessionRemoteExecution, resolveSessionsRoot(paths.sessions))]
  }

  /** Before a turn: the tools of a conversation run where they did before the program was closed. */
  async comeBack(conversationId: string): Promise<void> {
    const { kept } = this.#options
    if (!kept || !conversationId) return
    const place = kept.hostOf(conversationId)
    const findBinding = () => this.#current().engine.getConversationRemoteExecution(conversationId)
    const binding = findBinding()
    // It may be that of all conversations without one of their own.
    if (binding && !place) await kept.keepHost(conversationId, placeOf(binding))
    if (binding || !place) return
    try {
      const again = await this.#reach(place.host, place.folder, untilLeft())
      // Meanwhile its person may have chosen another place, or another prompt has come there.
      if (findBinding() || !kept.hostOf(conversationId)) return again.bundle.close()
      // The agent knows where it is, and what it finds there.
      await this.#bind(conversationId, again, { probeOnSwitch: false, emitContextDelta: false })
    } catch (error) {
      throw new Error(`${place.host} can't be reached. "/exec local" goes on here.`, { cause: error })
    }
  }

  close(): void {
    this.router.disconnectCloudGpu('')
    for (const bundle of this.#bundles().values()) bundle.close()
  }

  /** The one that is named, else the shown one. */
  conversationOf(id = ''): string {
    return id.trim() || this.#current().engine.getActiveConversationId()
  }

  describeSplitRoutingTargets(conversationId?: string): SplitRoutingState {
    const { prefs } = this.#current()
    const conversation = this.conversationOf(conversationId)
    return {
      inferenceTarget: this.router.getInferenceTarget(conversation),
      ...this.#execution(conversation),
      secretEgressPolicy: prefs.agentTavikSecretEgressPolicy,
      failoverPolicy: prefs.agentTavikFailoverPolicy,
      shareInferenceOverTailnet: prefs.tailnetInferenceShareEnabled,
      idleUnloadMin: prefs.tailnetInferenceIdleUnloadMin,
    }
  }

  /** Where tools really run. The saved target is only what was chosen last. */
  #execution(conversationId: string) {
    const { activeCwd, engine } = this.#current()
    const binding = engine.getConversationRemoteExecution(conversationId)
    return { executionTarget: binding?.hostLabel ?? 'local', executionCwd: binding?.cwd ?? activeCwd }
  }

  /**
   * Also for all conversations that have no target of their own. A rented GPU is given back. Fails when the host isn't there;
   * everything stays as it was then.
   */
  async applyInferenceTarget(
    target: string,
    conversationId?: string,
    signal?: AbortSignal,
  ): Promise<SplitRoutingState> {
    const stopped = orLeft(signal)
    const chosen = target.trim() || 'local'
    const conversation = this.conversationOf(conversationId)
    await this.router.checkInferenceTarget(chosen)
    stopped.throwIfAborted()
    this.router.disconnectCloudGpu(conversation)
    this.router.setSessionInferenceTarget(conversation, chosen)
    this.#current().applyPrefs({ agentTavikInferenceTarget: chosen })
    if (chosen !== 'local') this.chooseAgent()
    if (chosen === 'local') this.#options.onRouteTelemetry?.(locationOf(null))
    return this.tell(conversation)
  }

  /** The shown conversation's model is to run on another computer. */
  isModelElsewhere(): boolean {
    return this.router.isRemoteInferenceActive(this.conversationOf())
  }

  /** No other model works on another computer. The one that was left with the cloud doesn't come back, either. */
  chooseAgent(): void {
    this.#current().applyPrefs({ selectedModel: AGENT_TAVIK_MODEL_OPTION_ID, leftCloudModel: '' })
  }

  /** Fails when the host or the folder isn't there; everything stays as it was then. */
  async applyExecutionTarget(
    target: string,
    folder = '',
    conversationId?: string,
    signal?: AbortSignal,
  ): Promise<SplitRoutingState> {
    const stopped = orLeft(signal)
    const conversation = this.conversationOf(conversationId)
    const chosen = target.trim() || 'local'
    if (chosen === 'local') {
      const here = folder.trim()
      const { ok } = here ? await this.#current().requestWorkingDirectory(here, conversation) : { ok: true }
      if (!ok) throw new Error(`The folder ${here} wasn't opened.`)
      stopped.throwIfAborted()
      await this.#unbind(conversation)
      this.#current().applyPrefs({ agentTavikExecutionTarget: 'local' })
      return this.tell(conversation)
    }
    const binding = await this.#reach(chosen, folder.trim(), stopped)
    await this.#bind(conversation, binding)
    if (conversation) await this.#options.kept?.keepHost(conversation, placeOf(binding))
    this.#current().applyPrefs({ agentTavikExecutionTarget: binding.hostLabel })
    return this.tell(conversation)
  }

  async #bind(conversationId: string, binding: Binding, options?: BindingOptions): Promise<void> {
    const before = this.#bundles().get(conversationId)
    this.#bundles().set(conversationId, binding.bundle)
    await this.#current().engine.bindConversationRemoteExecution(conversationId, binding, options)
    before?.close()
  }

  /** Computers that serve only their folders aren't listed, and go by their address. */
  async #reach(target: string, folder: string, signal: AbortSignal): Promise<Binding> {
    const name = withoutScheme(target.replace(/^remote:/i, ''))
    const hosts = await this.router.refreshHosts()
    const host = hosts.find((each) => [each.hostname, ...namesOf(each)].some((known) => known.toLowerCase() === name))
    const hostIp = host?.tailnetIpv4 ?? (name.startsWith('100.') ? name : undefined)
    if (!hostIp) throw new Error(`Connected execution host "${target}" is not reachable on Tailscale.`)
    signal.throwIfAborted()
    const { ownComputers } = this.router
    if (!host) ownComputers.noteTyped(`http://${hostIp}`)
    const rootCwd = folder || host?.workspaceRoots?.[0] || '/home'
    const hostLabel = host?.hostLabel ?? target
    const bundle = createRemoteHostExecutionWorld({ hostIp, hostLabel, rootCwd, ownComputers })
    const close = () => bundle.close()
    signal.addEventListener('abort', close, { once: true })
    try {
      // The host knows where a folder lies that was named without its place.
      const { cwd } = await bundle.client.stepZeroProbe(rootCwd)
      signal.throwIfAborted()
      return { hostId: host?.hostId ?? hostIp, hostLabel, cwd, bundle }
    } catch (error) {
      close()
      throw error
    } finally {
      signal.removeEventListener('abort', close)
    }
  }

  async #unbind(conversationId: string): Promise<void> {
    const bundle = this.#bundles().get(conversationId)
    this.#bundles().delete(conversationId)
    await this.#options.kept?.keepHost(conversationId, null)
    await this.#current().engine.bindConversationRemoteExecution(conversationId, null)
    bundle?.close()
  }

  /** Finds out how well a host answers, by default the chosen one. */
  async qualifyInferenceHost(target = ''): Promise<HostQualification | { readonly ok: false; readonly error: string }> {
    const { router } = this
    const hosts = await router.refreshHosts({ force: true })
    const chosen = target.trim() || this.#current().prefs.agentTavikInferenceTarget
    if (chosen === 'local') {
      const note = 'Local inference active ($0.00). Specify a Tailscale host to qualify remotely.'
      return { location: 'local', hostLabel: 'This Computer', note }
    }
    const host = findHostByTarget(chosen, hosts)
    const baseUrl = host?.baseUrl ?? (/^https?:/i.test(chosen) ? chosen : undefined)
    if (!baseUrl) return { ok: false, error: `Connected inference host "${chosen}" not found on Tailscale.` }
    if (!host) router.ownComputers.noteTyped(baseUrl)
    const qualify = await router.client.qualifyRemoteHost(baseUrl)
    const [rttMs, tokPerSec] = [numberOf(qualify.rttMs) ?? host?.rttMs, numberOf(qualify.tokPerSec)]
    const answer = {
      hostLabel: host?.hostLabel ?? baseUrl,
      baseUrl,
      qualify,
      ...(rttMs !== undefined && { rttMs }),
      ...(tokPerSec !== undefined && { tokPerSec }),
      hosts: (await router.refreshHosts({ force: true })).map(summarizeHost),
    }
    return qualify.ok === false ? { ...answer, ok: false, error: `${answer.hostLabel} did not qualify.` } : answer
  }

  /** Forgets a host, by its id, label or address. Whoever works there comes back. */
  async revoke(key: string, conversationId?: string): Promise<{ revoked: string; routing: SplitRoutingState }> {
    const { engine, prefs } = this.#current()
    const host = this.router.getCachedHosts().find((each) => namesOf(each).includes(key))
    const baseUrl = host?.baseUrl ?? (/^https?:\/\//i.test(key) ? key : undefined)
    if (baseUrl) await this.router.client.invalidateGrant(baseUrl)
    const label = host?.hostLabel ?? key
    for (const conversation of [...this.#bundles().keys()]) {
      const binding = engine.getConversationRemoteExecution(conversation)
      const isThere = binding && (binding.hostId === host?.hostId || binding.hostLabel === label)
      if (isThere) await this.#unbind(conversation)
    }
    await this.#options.kept?.forgetHost(label)
    const names = host ? [key, ...namesOf(host)] : [key]
    if (names.includes(prefs.agentTavikInferenceTarget)) await this.applyInferenceTarget('local', conversationId)
    return { revoked: label, routing: this.tell(conversationId) }
  }

  updateSettings(patch: Partial<DesktopPrefs>, conversationId?: string) {
    return { prefs: this.#current().applyPrefs(patch), routing: this.tell(conversationId) }
  }

  /** Tells the pages how things stand. */
  tell(conversationId?: string): SplitRoutingState {
    const routing = this.describeSplitRoutingTargets(conversationId)
    this.#current().windowBus.pushIdeEventToWeb({ kind: 'split_routing', routing })
    return routing
  }
}

const placeOf = ({ cwd, hostLabel }: RemotePlace): ConversationHost => ({ host: hostLabel, folder: cwd })

const orLeft = (signal?: AbortSignal) => (signal ? AbortSignal.any([signal, untilLeft()]) : untilLeft())

const namesOf = ({ baseUrl, hostId, hostLabel, tailnetIpv4 }: RemoteInferHost) =>
  [hostId, hostLabel, baseUrl, tailnetIpv4].filter((name) => name !== undefined)
