/*
 * Connects two external coding agents, Claude and Antigravity, with the rest of the program: it
 * builds a manager for each, makes both known to the engine, the dynamic tools, the harness and
 * the pages, and passes the results of finished runs to the model. The runtime is reached through
 * `current()` inside callbacks, so prefs, engine and folder are those of the moment of use.
 * `plugins` brings the engine host, from which sessions are resolved to conversations and folders.
 * When an agent is switched on or off, `onPrefsChange` offers the tools anew.
 */
import path from 'node:path'
import type { EnginePlugin } from '#platform/engine/index.ts'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { IdeEvent } from '#shared/ipc/events.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { getBuildInfo } from '../base/env/build-info.ts'
import { untilLeft } from '../base/person.ts'
import type { SecretSlot } from '../base/settings/secret-slot.ts'
import { desktopShell } from '../base/shell.ts'
import { AntigravityDelegateManager } from '../delegates/antigravity/antigravity-delegate.ts'
import { ANTIGRAVITY_API_KEY_SECRET_NAME, antigravitySettings } from '../delegates/antigravity/settings.ts'
import { ClaudeDelegateManager } from '../delegates/claude/claude-delegate.ts'
import { claudeSdkLoader } from '../delegates/claude/sdk-package.ts'
import { CLAUDE_API_KEY_SECRET_NAME, claudeSettings } from '../delegates/claude/settings.ts'
import {
  type AntigravitySettingsHost,
  antigravityDelegateInvokes,
  type ClaudeSettingsHost,
  claudeDelegateInvokes,
  refreshAntigravity,
  refreshClaude,
} from '../delegates/delegate-invokes.ts'
import { syncExternalDelegateTools } from '../delegates/external-agents.ts'
import type { DelegateHost } from '../delegates/host.ts'
import type { DelegateManager } from '../delegates/manager.ts'
import { formatDelegateResult } from '../delegates/result-note.ts'
import type { DelegateRun } from '../delegates/runs.ts'
import type { PluginHost } from '../engine/options.ts'
import type { FileOperationLockManager } from '../exec/workspace/file-locks.ts'
import type { HarnessNeighbours } from '../harness/neighbours.ts'
import type { Feature } from '../host/feature.ts'
import { openExternalUrl } from '../host/windows/open-external.ts'
import type { TavikSovereignDelegateOrchestrator } from '../tavik/control/delegation.ts'
import { delegationsFor, listEnabledDelegateTargets } from '../tavik/control/delegations.ts'
import type { Delegations } from '../tavik/control/operations.ts'
import type { AgentTavik } from '../tavik/core/agent-tavik.ts'
import type { DynamicToolRegistry } from '../tools/dynamic-tools.ts'
import type { DelegateName, DelegateRunner } from '../tools/host/session-runner.ts'
import type { ChildServers } from '../tools/mcp/host/child-servers.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'

export interface OutsideAgentsSources {
  readonly secret: (name: string) => SecretSlot
  /** Both are also the harness's. */
  readonly dynamicTools: DynamicToolRegistry
  readonly fileLocks: FileOperationLockManager
  readonly tavik: AgentTavik
  readonly homeDir: string
}

const oldAfterMs = 60_000

/** Other coding agents on this computer, to which ours can hand tasks. */
export class OutsideAgents implements Feature<PluginHost> {
  readonly #sources: OutsideAgentsSources
  readonly #current: () => DesktopRuntime
  readonly agents: { readonly claude: ClaudeDelegateManager; readonly antigravity: AntigravityDelegateManager }
  readonly delegations: Delegations
  /**
   * Has no declared type: TypeScript infers it from the assignment in the constructor, so an
   * invoke added to either group appears here by itself.
   */
  readonly invokes
  /** Known once the engine starts. */
  #engine: PluginHost | undefined
  /**
   * Undefined until `lendServers` is called, which may be after the managers were built.
   */
  #servers: ChildServers | undefined
  /**
   * Holds the promise and not the finished object, so that callers who come while the import is
   * still running share one orchestrator.
   */
  #orchestrator: Promise<TavikSovereignDelegateOrchestrator> | undefined

  constructor(sources: OutsideAgentsSources, current: () => DesktopRuntime) {
    this.#sources = sources
    this.#current = current
    // Must follow the two assignments above: `#host` copies `#current` into a local variable at
    // once and would otherwise keep `undefined`. Both managers share this one host.
    const host = this.#host()
    const claude = new ClaudeDelegateManager({
      host,
      // A function, so that the settings are derived from the prefs at the time of asking. A plain
      // value would stay as it was at construction.
      getSettings: () => claudeSettings(current().prefs),
      apiKey: sources.secret(CLAUDE_API_KEY_SECRET_NAME),
      appVersion: getBuildInfo().version,
      loadSdk: claudeSdkLoader(desktopShell.app),
    })
    const antigravity = new AntigravityDelegateManager({
      host,
      getSettings: () => antigravitySettings(current().prefs),
      apiKey: sources.secret(ANTIGRAVITY_API_KEY_SECRET_NAME),
      dataFolder: path.join(sources.homeDir, '.vantrel'),
      openUrl: openExternalUrl,
      // Status and prefs go out in one event, so a page needn't match a new status with prefs it
      // heard of at another time.
      onStatus: (antigravityDelegateStatus) => {
        const { prefs, windowBus } = current()
        windowBus.pushIdeEventToWeb({ kind: 'antigravity_delegate_status', antigravityDelegateStatus, prefs })
      },
    })
    this.agents = { claude, antigravity }
    this.invokes = {
      ...claudeDelegateInvokes(() => this.#claudeSettings()),
      ...antigravityDelegateInvokes(() => this.#antigravitySettings()),
    }
    this.delegations = delegationsFor(() => ({
      engine: current().engine,
      agents: this.agents,
      orchestrator: () => this.#openOrchestrator(),
      taintOf: (sessionId) => sources.tavik.taintOf(sessionId),
      // `getCwd` gets undefined in place of a null session. The active folder stands in while no
      // engine host is known, or when the host names no folder.
      folderOf: (sessionId) => this.#engine?.getCwd(sessionId ?? undefined) ?? current().activeCwd,
    }))
  }

  /** What the harness offers to models. */
  get neighbours(): Pick<HarnessNeighbours, 'delegates' | 'enabledDelegates'> {
    const enabled = () => listEnabledDelegateTargets(this.agents)
    const orchestrator = {
      // A thin wrapper, so that the harness can see that delegation is possible without loading
      // the orchestrator. The import waits for the first task that is handed over.
      delegate: async (request: Parameters<TavikSovereignDelegateOrchestrator['delegate']>[0]) =>
        (await this.#openOrchestrator()).delegate(request),
    }
    // With no enabled target the harness gets no orchestrator at all. Both functions look at the
    // agents again when called, so switching one on counts from the next call, even for a
    // `neighbours` object fetched earlier.
    return { delegates: () => (enabled().length > 0 ? orchestrator : undefined), enabledDelegates: enabled }
  }

  /** For sessions that agents from outside begin with another agent. */
  get runners(): Readonly<Partial<Record<DelegateName, DelegateRunner>>> {
    const { antigravity, claude } = this.agents
    // Reads the models from the last known status and doesn't ask the agent itself, so the list is
    // as old as that status.
    const listModels = () => antigravity.status.current.availableModels
    return { antigravity: { ...runnerOf(antigravity), listModels }, claude: runnerOf(claude) }
  }

  /** Tool servers that such agents may use. */
  lendServers(servers: ChildServers): void {
    this.#servers = servers
  }

  async plugins(host: PluginHost): Promise<readonly EnginePlugin[]> {
    // Stored before anything else here, since `conversationOf` and `folderOf` need the host to
    // resolve a session.
    this.#engine = host
    for (const { subagents } of Object.values(this.agents)) {
      // Comes before the tools are offered, so that the engine knows an agent's subagents by the
      // time this method lets a model call it.
      this.#current().engine.registerExternalSubagentAdapter(subagents)
    }
    await this.#offerTools()
    // No plugin is added: the hook serves to get hold of the host and to set up the tools at the
    // engine's start.
    return []
  }

  /** Looking takes a while, so pages hear of news later. */
  async state() {
    const { antigravity, claude } = this.agents
    // Taken before a refresh begins, so the answer holds what was known until now. The refreshes
    // aren't awaited, and their failures are logged without spoiling the answer.
    const [claudeDelegateStatus, antigravityDelegateStatus] = [claude.status.current, antigravity.status.current]
    if (isOld(claudeDelegateStatus)) refreshClaude(this.#claudeSettings()).catch(report('refresh-claude'))
    if (isOld(antigravityDelegateStatus)) {
      refreshAntigravity(this.#antigravitySettings()).catch(report('refresh-antigravity'))
    }
    return { claudeDelegateStatus, antigravityDelegateStatus }
  }

  onPrefsChange(after: Readonly<DesktopPrefs>, before: Readonly<DesktopPrefs>): void {
    const names = ['claudeDelegateEnabled', 'antigravityDelegateEnabled'] as const
    // Of all prefs, these two switches decide whether the tools are synchronised again; a new
    // colour theme, say, leaves them alone.
    if (names.some((name) => after[name] !== before[name])) this.#offerTools().catch(report('offer-tools'))
    // Looks at the state and not at the change: while either switch is off, any change of prefs
    // cancels again. `cancelResumes` therefore has to bear being called with nothing to cancel.
    if (!after.antigravityDelegateEnabled || !after.antigravityDelegateAutoResumeAfterUsageLimit) {
      this.agents.antigravity.cancelResumes()
    }
  }

  isBusy(): boolean {
    return Object.values(this.agents).some(({ activeRuns }) => activeRuns > 0)
  }

  async close(): Promise<void> {
    // Both agents are told to close at once and not in turn, so the wait is as long as the slower
    // one takes.
    await Promise.all(Object.values(this.agents).map((agent) => agent.close()))
  }

  #offerTools(): Promise<void> {
    return syncExternalDelegateTools(this.#sources.dynamicTools, this.agents)
  }

  #openOrchestrator(): Promise<TavikSovereignDelegateOrchestrator> {
    const { fileLocks } = this.#sources
    // At the top of the file only the type is imported; the class itself comes from this import,
    // which runs at the first call. Later calls get the same promise.
    this.#orchestrator ??= import('../tavik/control/delegation.ts').then(
      ({ TavikSovereignDelegateOrchestrator }) =>
        new TavikSovereignDelegateOrchestrator({ agents: this.agents, fileLocks }),
    )
    return this.#orchestrator
  }

  #host(): DelegateHost {
    const current = this.#current
    // Needed because `this` inside the getter below is the returned object and not
    // `OutsideAgents`. As the getter asks at each access, servers lent after construction are
    // found too.
    const servers = () => this.#servers
    return {
      emit: (event) => current().engine.emitEngineEvent(event),
      nextTicket: () => current().engine.nextExternalTicket(),
      conversationOf: (sessionId) => this.#engine?.resolveConversationId(sessionId) ?? '',
      isTurnActive: (conversationId) => current().engine.isTurnActive(conversationId),
      defaultFolder: () => current().activeCwd,
      onRunCompleted: (run, result) => {
        // Neither step is awaited, so a finished run is held up by neither, and a failure in one
        // is logged without stopping the other. Git is asked afresh because the run may have
        // changed files.
        this.#tellModel(run, formatDelegateResult(run, result)).catch(report('tell-model'))
        current().windowBus.refreshGitStatusAndPush({ fresh: true }).catch(report('delegate-git-refresh'))
      },
      warn: (agent, message) => current().logger.warn(agent, message),
      get mcpServers() {
        return servers()
      },
    }
  }

  /** The conversation's model reads it with the next prompt, as words from outside. */
  async #tellModel({ conversationId }: DelegateRun, note: string): Promise<void> {
    // Taken before the first await, so that it belongs to the person who is there now. If they
    // leave while the taint is being saved, the note is dropped and doesn't reach whoever comes
    // next.
    const left = untilLeft()
    const { engine } = this.#current()
    const sessionId = engine.resolveSessionIdForConversation(conversationId)
    // The taint comes before the note. In the other order a prompt could carry words from outside
    // while its session isn't marked yet.
    if (sessionId) await this.#sources.tavik.addTaint(sessionId, 'delegate')
    if (!left.aborted) engine.queueConversationContextNote(conversationId, note)
  }

  #claudeSettings(): ClaudeSettingsHost {
    return settingsHost(this.#current, CLAUDE_API_KEY_SECRET_NAME, { claude: this.agents.claude })
  }

  #antigravitySettings(): AntigravitySettingsHost {
    return settingsHost(this.#current, ANTIGRAVITY_API_KEY_SECRET_NAME, { antigravity: this.agents.antigravity })
  }
}

/**
 * What the settings invokes work with. `prefs` is a getter, so that code which applies a patch and
 * reads again sees the new values; spreading the returned object would freeze them. `apiKey` is
 * looked up when the host is made, which happens anew for each request. The agent comes under a
 * key of its own, `claude` or `antigravity`, as the two host types want it.
 */
const settingsHost = <Agent extends object>(current: () => DesktopRuntime, secretName: string, agent: Agent) => ({
  get prefs() {
    return current().prefs
  },
  applyPrefs: (patch: Partial<DesktopPrefs>) => current().applyPrefs(patch),
  apiKey: current().secret(secretName),
  push: (event: IdeEvent) => current().windowBus.pushIdeEventToWeb(event),
  ...agent,
})

/**
 * A status counts as old after more than one minute: checked at 1,000,000 ms, it is still good at
 * 1,060,000 and old at 1,060,001.
 */
const isOld = ({ checkedAtMs }: { readonly checkedAtMs: number }) => Date.now() - checkedAtMs > oldAfterMs

/**
 * Narrows a manager to what sessions need. The manager's `error` becomes `errorText`, and messages
 * and stops go to its subagents by id.
 */
const runnerOf = (agent: DelegateManager): DelegateRunner => ({
  async runTask(task) {
    const { error, reply, status } = await agent.runTask(task)
    return { status, reply, errorText: error }
  },
  sendMessage: (id, message) => agent.subagents.sendMessage(id, message),
  stop: (id) => agent.subagents.stop(id),
})

/**
 * Makes a handler for `catch`, labelled with the step that failed, so that work nobody awaits
 * doesn't end as an unhandled rejection.
 */
const report = (context: string) => (error: unknown) => logNonFatalError('desktop/delegates', error, context)
