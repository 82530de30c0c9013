import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import type { Qwen4ServerSnapshot } from '#shared/contracts/local-model.ts'
import { parseRecord } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { readQwen4EnvConfig } from '../../base/env/env.ts'
import { askedOnce } from '../../base/files/one-look.ts'
import type { DesktopLogger } from '../../base/logger.ts'
import { personal } from '../../base/person.ts'
import { HttpSidecarSupervisor, localRoot, serverRoot } from '../../base/processes/sidecar.ts'
import type { LocalModelPrefs } from '../../base/settings/local-model-prefs.ts'
import { inspectGgufFile } from '../../models/gguf/inspect-file.ts'
import type { SearchPlaces } from '../../models/search-places.ts'
import type { SurgicalLoraSpec } from '../../models/surgery/surgical-adapters.ts'
import { ChatTemplateOverrideIndex } from '../../models/templates/chat-template-overrides.ts'
import type { ServerOnDemand } from '../exclusivity.ts'
import { type ActiveServer, findServerAt } from './active-server.ts'
import { AdapterChoice, type ChosenAdapter } from './adapter-choice.ts'
import {
  type LoraOptions,
  type LoraSelection,
  type LoraUpdateResult,
  parseLoraAdapterList,
  postAdapters,
  type WantedAdapters,
} from './adapters.ts'
import { refuseUnknownModel } from './check-model.ts'
import { type HardwareVerdict, qwen4ContextTokens } from './context.ts'
import { parseQwen4Health, type Qwen4Health } from './health.ts'
import { forgetConversations } from './launch.ts'
import { missingParts } from './missing-parts.ts'
import { modelToCome } from './model-to-come.ts'
import { type ModelFiles, type Qwen4LocalPaths, resolveQwen4LocalPaths } from './paths.ts'
import { type PromptPrefix, prewarmPrefix, readingLimitMs } from './prefix-prewarm.ts'
import { failedQualification, type Qwen4QualifyOptions, runQwen4QualifyProbe } from './qualify-probe.ts'
import { expectedModel, hostOf, type ServedModel } from './served-model.ts'
import { fetchQwen4ServerProps, type KnownOfServer, readServerProps } from './server-props.ts'
import type { Qwen4Choices } from './serving.ts'
import { type StartOptions, startServer, startWithoutBadAdapter } from './start-server.ts'
import type { Qwen4StartupStatus } from './startup-status.ts'

export interface Qwen4SupervisorOptions {
  readonly places: SearchPlaces
  readonly getPrefs: () => LocalModelPrefs
  /** The models of the catalogue. */
  readonly variants: readonly ModelFiles[]
  /** Null until the hardware was looked at. */
  readonly getHardwareVerdict: () => HardwareVerdict | null
  /** Looks at the hardware if nobody has. How long conversations can be is settled when the server starts. */
  readonly ensureHardwareProbed?: () => Promise<unknown>
  readonly logger: Pick<DesktopLogger, 'info' | 'warn'>
  /** By which a model comes that a person imports. */
  readonly transfers?: Parameters<typeof modelToCome>[0]
  /** What people call the file here. */
  readonly getModelName?: () => string
  readonly isTurnActive?: () => boolean
  /** How the next turn will begin. Without it no server reads ahead. */
  readonly getPromptPrefix?: (contextTokens: number) => PromptPrefix
  /** Where a server of the person's own is found, and where ours listens if it can. */
  readonly defaultPort?: number
  /** Of this program. A server that another version has left is replaced. */
  readonly version?: string
}

interface State {
  readonly server: ActiveServer | null
  /** Of the server, or of the one that has just gone. */
  readonly model: ServedModel
  /** Present while a server is being started. */
  readonly startup: Qwen4StartupStatus | null
  /** Why the last start has failed. */
  readonly error: string | null
}

interface OwnServer {
  readonly root: string
  /** Of its model. */
  readonly name: string
}

const idle: State = { server: null, model: expectedModel, startup: null, error: null }
const program = 'quorlix-qwen4-serve'
const modelId = 'qwen4-35b-a3b'
const loadingPollMs = 300

/**
 * The server of Qwen4 35B-A3B on this computer, or of whatever model lies in its place. It's started when somebody asks
 * for its address, unless one answers already: a server of the person's own, or one that an earlier run has left.
 */
export class Qwen4LocalSupervisor implements ServerOnDemand {
  readonly #options: Qwen4SupervisorOptions
  readonly #defaultPort: number
  readonly #sidecar: HttpSidecarSupervisor<Qwen4Health, string>
  readonly #listeners = new Set<() => void>()
  #state = idle
  readonly #adapters: AdapterChoice
  readonly #templates: ChatTemplateOverrideIndex
  #prewarm: AbortController | null = null
  readonly #findParts: (preferredVariantId: string) => Qwen4LocalPaths
  readonly #partsOf = forEachServer(() => this.resolvePaths())
  readonly #verdictOf = forEachServer(() => this.#options.getHardwareVerdict())
  readonly #nameOf = forEachServer(() => this.#options.getModelName?.() ?? 'Qwen4 35B-A3B')
  #hasReadChat = false
  /** The person's own that answered last, unless ours has since. */
  #ownServer: OwnServer | undefined
  /** What such a server has answered with. It stays known while the server is away. */
  #lastModel: string | undefined
  /** What the server has read of a person's chats lies on the disk, also from an earlier run. */
  readonly #readChats = personal(
    () => ({}),
    () => void this.forgetConversations(),
  )

  constructor(options: Qwen4SupervisorOptions) {
    this.#options = options
    this.#readChats()
    this.#defaultPort = options.defaultPort ?? 8093
    this.#findParts = askedOnce((id) => resolveQwen4LocalPaths(options.places, options.variants, id))
    this.#adapters = new AdapterChoice(options)
    this.#templates = new ChatTemplateOverrideIndex(options.places.homeDir)
    this.#sidecar = new HttpSidecarSupervisor({
      name: program,
      parseHealth: parseQwen4Health,
      dataFolder: path.join(options.places.homeDir, '.vantrel'),
      runName: 'qwen4-serve',
      version: options.version,
      defaultPort: this.#defaultPort,
      healthPollMs: 250,
      bootTimeoutMs: 120_000,
      stopTimeoutMs: 3500,
    })
  }

  /** Fails with a message for people. A prewarm that still runs gives way, unless the caller is one. */
  ensureServerBaseUrl({ isForTurn = false, preservePrewarm = false } = {}): Promise<string> {
    this.#readChats()
    if (isForTurn) this.#hasReadChat = true
    if (!preservePrewarm) this.abortActivePrewarm()
    const { server } = this.#state
    if (server && this.#sidecar.isRunning) return Promise.resolve(`${server.root}/v1`)
    return this.#sidecar.runSingleFlight(modelId, async (signal) => `${await this.#connect(signal)}/v1`)
  }

  /** Sees a server that runs without having been asked for: the person's own, or one that an earlier run has left. */
  async lookForServer(): Promise<void> {
    const isOurs = () => this.#state.startup !== null || this.#sidecar.isRunning
    // One that reads ahead may be too busy to say that it's there.
    if (isOurs() || this.#prewarm) return
    const { url } = this.#env
    const server = await (url ? this.#lookAt(serverRoot(url)) : this.#findServer())
    if (!isOurs()) this.#update({ server })
  }

  /** With the adapter that was chosen meanwhile. */
  restartServerBaseUrl(): Promise<string> {
    void this.#stop()
    return this.ensureServerBaseUrl()
  }

  async stop(): Promise<void> {
    this.#adapters.leaveToSettings()
    await this.#stop()
  }

  async #stop(): Promise<void> {
    this.abortActivePrewarm()
    this.#update(idle)
    await this.#sidecar.stop()
  }

  /** What the server has read of chats. It may take gigabytes, and is of use to its model alone. */
  forgetConversations(): Promise<void> {
    return forgetConversations(this.#options.places)
  }

  /** For good: nobody who still works starts it again. */
  async close(): Promise<void> {
    await Promise.all([this.#sidecar.close(), this.stop()])
  }

  // What others see of it

  get logFile(): string {
    return this.#sidecar.logFile
  }

  getServerSnapshot(): Qwen4ServerSnapshot {
    const { server, model, startup, error } = this.#state
    const { health, serving } = server ?? {}
    const adapter = server ? server.adapter : this.#adapters.chosen?.adapter
    return {
      state: startup ? 'starting' : server ? 'ready' : error ? 'failed' : 'idle',
      port: server ? Number(new URL(server.root).port) || null : null,
      baseUrl: (server ?? this.#expectedServer)?.root ?? null,
      engine: health?.engine ?? null,
      ctx: server?.contextTokens ?? null,
      modelFile: serving ? path.basename(serving.modelPath) : (health?.model ?? null),
      mtpActive: this.isMtpActive(),
      visionReady: this.isVisionReady(),
      isQwen4: model.isQwen4,
      takesTools: model.takesTools,
      chatTemplateFile: serving?.chatTemplateFile ?? null,
      activeLoraPath: adapter?.path ?? null,
      activeSurgicalScorecard: adapter?.scorecard ?? null,
      startupPhase: startup?.phase ?? null,
      startupDetail: startup?.detail ?? null,
      // A server that runs may do so without the adapter of the settings.
      error: error ?? (server?.serving && !adapter ? this.#adapters.notice : null),
    }
  }

  /** Hears of every change of the snapshot. Gives the way to stop listening. */
  onStartupStatusChange(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /** Of what answers, or would: the model of the person's own server, also while that is away, else the file here. */
  get modelName(): string {
    const { server } = this.#state
    return (server ? server.model.name : this.#expectedServer?.name) ?? this.#nameOf(server)
  }

  getStartupStatus(): Qwen4StartupStatus | null {
    return this.#state.startup
  }

  /** How long a conversation may be. */
  getEffectiveContextTokens(): number {
    return this.#contextTokens(this.#state.server)
  }

  isMtpActive(): boolean {
    if (!this.#options.getPrefs().localModelQwen4MtpEnabled) return false
    const { health, serving } = this.#state.server ?? {}
    return health?.mtpReady ?? serving?.drafts ?? this.#partsOf(this.#state.server).mtpPath !== null
  }

  /** What answers on this computer. */
  get model(): ServedModel {
    return this.#state.model
  }

  /** Many servers of other makes keep only what they have read last: a chat would go for a beginning that they know. */
  get mayReadAhead(): boolean {
    return !this.model.foreign || !this.#hasReadChat
  }

  isVisionReady(): boolean {
    if (!this.#options.getPrefs().localModelQwen4VisionEnabled) return false
    const { health, serving } = this.#state.server ?? {}
    return health?.visionReady ?? (serving ?? this.#partsOf(this.#state.server)).mmprojPath !== null
  }

  resolvePaths(): Qwen4LocalPaths {
    const { localModelQwen4VariantId, localModelVariantId } = this.#options.getPrefs()
    return this.#findParts(localModelQwen4VariantId || localModelVariantId)
  }

  /** Fails for a model file that the server's program can't run, with a message for people. */
  refuseUnknownModel(file: string): Promise<void> {
    return refuseUnknownModel(file, this.resolvePaths().binaryPath, this.#options.places.env)
  }

  /** What the running server says of itself. Null when there is none. */
  async fetchProps({ ensureRunning = true, timeoutMs = 5000 } = {}) {
    const root = await this.#rootOf(ensureRunning)
    return root ? readServerProps(await fetchQwen4ServerProps(root, timeoutMs), this.#known) : null
  }

  /** Lets the server test itself. */
  async runQualify({
    ensureRunning = true,
    ...options
  }: Qwen4QualifyOptions & { readonly ensureRunning?: boolean } = {}) {
    const root = await this.#rootOf(ensureRunning)
    if (root) return runQwen4QualifyProbe(root, this.#known, options)
    return failedQualification(`${program} is not running.`, { ...this.#known, ctx: null })
  }

  // Reading ahead

  /** Starts the server and lets it read how the next turn will begin. Null when it can't be started. */
  async prewarm(): Promise<string | null> {
    if (!this.resolvePaths().installed) return null
    try {
      const baseUrl = await this.ensureServerBaseUrl({ preservePrewarm: true })
      this.prewarmPrefixSnapshot().catch((error) => logNonFatalError('qwen4-local', error, 'prewarm'))
      return baseUrl
    } catch (error) {
      this.#options.logger.warn('quorlix', `Qwen4 local prewarm failed: ${messageOf(error)}`)
      return null
    }
  }

  /** True when the server has read it. A newer one takes the place of one that still runs. */
  async prewarmPrefixSnapshot(timeoutMs = readingLimitMs): Promise<boolean> {
    const { getPromptPrefix, isTurnActive } = this.#options
    const { server } = this.#state
    if (!server || !getPromptPrefix || isTurnActive?.()) return false
    this.abortActivePrewarm()
    const prewarm = new AbortController()
    this.#prewarm = prewarm
    const signal = AbortSignal.any([prewarm.signal, AbortSignal.timeout(timeoutMs)])
    const isRead = await prewarmPrefix(server.root, getPromptPrefix(this.getEffectiveContextTokens()), signal).then(
      ({ ok }) => ok,
      () => false,
    )
    if (this.#prewarm === prewarm) this.#prewarm = null
    return isRead
  }

  abortActivePrewarm(): void {
    this.#prewarm?.abort('qwen4_prewarm_aborted')
    this.#prewarm = null
  }

  // Adapters

  /** Fails when the server can't be reached or started. The adapter is then the one from before. */
  async setLora(selection: LoraSelection, options: LoraOptions = {}): Promise<LoraUpdateResult> {
    const wanted = parseLoraAdapterList(selection)
    const adapter = wanted.loraPath ? { path: wanted.loraPath, scorecard: null } : null
    return this.#changeAdapter(wanted, { adapter, spec: null }, options)
  }

  /** The same for an adapter that has to be admitted first. */
  async setVerifiedSurgicalLora(spec: SurgicalLoraSpec | null, options: LoraOptions = {}): Promise<LoraUpdateResult> {
    if (!spec) return this.setLora(null, options)
    const admission = await this.#adapters.admit(spec, this.resolvePaths().modelPath)
    if (admission.ok) {
      const { loraPath: path, scorecardSummary: scorecard } = admission
      return this.#changeAdapter(parseLoraAdapterList(path), { adapter: { path, scorecard }, spec }, options)
    }
    this.#options.logger.warn('quorlix', admission.error)
    return this.#refusedAdapter(admission.error, 0)
  }

  async #changeAdapter(wanted: WantedAdapters, chosen: ChosenAdapter, options: LoraOptions): Promise<LoraUpdateResult> {
    const { loraPath: activeLoraPath, scale } = wanted
    const { error, ...loaded } = await this.#adapters.change(chosen, () => this.#load(wanted, chosen, options))
    if (error !== null) return this.#refusedAdapter(error, scale)
    return { ok: true, activeLoraPath, scale, scorecard: chosen.adapter?.scorecard ?? null, error, ...loaded }
  }

  /** Without a server there is nothing to do: the next one starts with the adapter. */
  async #load(
    wanted: WantedAdapters,
    { adapter }: ChosenAdapter,
    { ensureRunning = false, fallbackRestart = false, timeoutMs = 15_000 }: LoraOptions,
  ): Promise<Pick<LoraUpdateResult, 'restarted' | 'error' | 'raw'>> {
    const isLoaded = () => {
      const { server } = this.#state
      return Boolean(server?.serving) && server?.adapter?.path === adapter?.path
    }
    const wasThere = this.#isThere
    const root = await this.#rootOf(ensureRunning)
    if (!root) return { restarted: false, error: null }
    if (!wasThere && isLoaded() && (!adapter || wanted.scale === 1)) return { restarted: true, error: null }
    const response = await this.#postWhenIdle(root, wanted, timeoutMs)
    if ([404, 405, 501].includes(response.status) && fallbackRestart) {
      await this.restartServerBaseUrl()
      // A server of the person's own goes on as it was.
      if (isLoaded()) return { restarted: true, error: null }
    }
    if (!response.ok) {
      const reason = (await response.text()).slice(0, 200)
      const error = `LoRA update failed with HTTP ${response.status}${reason && `: ${reason}`}`
      return { restarted: false, error }
    }
    const { server } = this.#state
    if (server) this.#update({ server: { ...server, adapter } })
    return { restarted: false, error: null, raw: parseRecord(await response.text().catch(() => '')) ?? {} }
  }

  /** What the server reads ahead was just called off. It notices in a moment, and until then it takes no adapter. */
  async #postWhenIdle(root: string, wanted: WantedAdapters, timeoutMs: number): Promise<Response> {
    for (const end = Date.now() + timeoutMs; ; await wait(100)) {
      const response = await postAdapters(root, wanted, timeoutMs)
      const isReadingAhead = response.status === 409 && !this.#options.isTurnActive?.()
      if (!isReadingAhead || Date.now() >= end) return response
    }
  }

  #refusedAdapter(error: string, scale: number): LoraUpdateResult {
    const { activeLoraPath = null, activeSurgicalScorecard: scorecard = null } = this.getServerSnapshot()
    return { ok: false, activeLoraPath, scale, scorecard, restarted: false, error }
  }

  // Finding and starting a server

  async #connect(signal: AbortSignal): Promise<string> {
    const { url } = this.#env
    if (url) {
      // Requests go there in any case; what the server tells of itself only helps.
      const root = serverRoot(url)
      const known = this.#state.server?.root === root ? this.#state.server : null
      // People load another model while a chat goes on, and some servers know how much one holds only once it's loaded.
      if (!known || known.model.foreign) {
        const server = (await this.#lookAt(root, signal)) ?? known
        this.#update({ server, startup: null, error: null })
      }
      return root
    }
    const found = await this.#findServer(signal)
    if (!found) this.#update({ server: null, startup: null })
    const server = found ?? (await this.#start(signal))
    signal.throwIfAborted()
    this.#update({ server, startup: null, error: null })
    return server.root
  }

  async #findServer(signal?: AbortSignal): Promise<ActiveServer | null> {
    const known = this.#state.server && (await this.#lookAt(this.#state.server.root, signal))
    if (known) return known
    const saved = await this.#sidecar.findSavedPort()
    if (saved && this.#sidecar.isOutdated) return null
    const left = saved && (await this.#lookAt(localRoot(saved), signal))
    if (left) return this.#hasModel(left) ? left : null
    return this.#lookAt(localRoot(this.#defaultPort), signal)
  }

  /** One that an earlier run has left may have a model that the person has replaced since. */
  #hasModel({ health: { model } }: ActiveServer): boolean {
    const { modelPath } = this.resolvePaths()
    return !modelPath || !model?.endsWith('.gguf') || model === path.basename(modelPath)
  }

  /** With a signal it waits for a server that still loads its model. */
  async #lookAt(root: string, signal?: AbortSignal): Promise<ActiveServer | null> {
    const { url } = this.#env
    const known = this.#state.server?.root === root ? this.#state.server : undefined
    for (;;) {
      const isNamed = url !== undefined && serverRoot(url) === root
      const found = await findServerAt({ root, isNamed, known, lastModel: this.#lastModel })
      // A server that is still the same still has its adapter.
      if (found !== 'loading') return found && { ...found, adapter: known?.adapter ?? null }
      if (!signal) return null
      signal.throwIfAborted()
      this.#update({ server: null, startup: { phase: 'Loading the model…' }, error: null })
      await wait(loadingPollMs, undefined, { signal })
    }
  }

  async #start(signal: AbortSignal): Promise<ActiveServer> {
    const { ensureHardwareProbed, getHardwareVerdict, logger, places } = this.#options
    const paths = await this.#pathsOfModel(signal)
    if (!paths.installed) {
      this.#update({ startup: null })
      const { modelPath: namedFile } = this.#env
      throw await missingParts(paths, { namedFile, goneServer: this.#ownServer?.root, port: this.#defaultPort })
    }
    const onStatus = (startup: Qwen4StartupStatus) => this.#update({ server: null, startup, error: null })
    const phase = `Starting ${this.modelName}…`
    try {
      onStatus({ phase })
      await ensureHardwareProbed?.()
      signal.throwIfAborted()
      const choices = await this.#choices(paths.modelPath)
      const options: StartOptions = {
        sidecar: this.#sidecar,
        places,
        logger,
        phase,
        usesGpu: getHardwareVerdict()?.supported ?? false,
        onStatus,
        onExit: () => this.#update({ server: null }),
        signal,
      }
      // An adapter that was only just chosen is refused instead.
      const server =
        this.#adapters.chosen === null
          ? await startWithoutBadAdapter(paths, choices, options, (...left) => this.#adapters.leaveOut(...left))
          : await startServer(paths, choices, options)
      signal.throwIfAborted()
      return server
    } catch (error) {
      this.#update({ startup: null, error: signal.aborted ? null : messageOf(error) })
      throw error
    }
  }

  /** Without a model, the one that a person is just importing is waited for. */
  async #pathsOfModel(signal: AbortSignal): Promise<Qwen4LocalPaths> {
    const paths = this.resolvePaths()
    const { transfers } = this.#options
    const coming = paths.installed || !transfers ? null : modelToCome(transfers, signal)
    if (!coming) return paths
    this.#update({ startup: { phase: 'Importing the model…' }, error: null })
    await coming
    return this.resolvePaths()
  }

  async #choices(modelPath: string): Promise<Qwen4Choices> {
    const { localModelQwen4MtpEnabled, localModelQwen4VisionEnabled } = this.#options.getPrefs()
    const inspected = await inspectGgufFile(modelPath)
    const model = inspected.ok ? inspected.inspection : null
    const template = await this.#templates.findFor(model?.templateSignals.sha256 ?? null)
    return {
      contextTokens: this.#contextTokens(null),
      mtpEnabled: localModelQwen4MtpEnabled,
      visionEnabled: localModelQwen4VisionEnabled,
      chatTemplateFile: template ?? this.#env.chatTemplateFile,
      adapter: await this.#adapters.forStart(modelPath),
      model,
    }
  }

  #contextTokens(server: ActiveServer | null): number {
    const told = server?.contextTokens ?? null
    // Who runs a server of their own has settled how much it holds.
    const isSettled = server?.model.foreign !== undefined && told !== null
    const verdict = isSettled ? { supported: true, recommendedCtx: told } : this.#verdictOf(this.#state.server)
    return qwen4ContextTokens(this.#options.getPrefs(), verdict, told)
  }

  get #env() {
    return readQwen4EnvConfig(this.#options.places.env)
  }

  /** The server of the person's own that should answer. Where none is named, a file here takes its place. */
  get #expectedServer(): OwnServer | undefined {
    const { url } = this.#env
    const known = this.#ownServer
    if (!url) return known && this.resolvePaths().installed ? undefined : known
    const root = serverRoot(url)
    return known?.root === root ? known : { root, name: hostOf(root) }
  }

  /** There is a server to ask, or will be in a moment. */
  get #isThere(): boolean {
    return Boolean(this.#state.server || this.#state.startup || this.#env.url)
  }

  async #rootOf(mayStart: boolean): Promise<string | null> {
    return this.#isThere || mayStart ? serverRoot(await this.ensureServerBaseUrl()) : null
  }

  get #known(): KnownOfServer {
    const { ctx, engine, visionReady, mtpActive, activeLoraPath = null } = this.getServerSnapshot()
    return {
      ctx,
      engine,
      visionReady,
      mtpActive,
      loraPath: activeLoraPath,
      modelName: this.model.foreign?.name,
      contextTokens: this.getEffectiveContextTokens(),
    }
  }

  #update(change: Partial<State>) {
    const next = { ...this.#state, ...change, ...(change.server && { model: change.server.model }) }
    if (isDeepStrictEqual(next, this.#state)) return
    if (next.server) {
      const { root, model } = next.server
      this.#ownServer = model.name === undefined ? undefined : { root, name: model.name }
    }
    this.#lastModel = next.model.foreign?.name ?? this.#lastModel
    this.#state = next
    for (const listener of this.#listeners) {
      try {
        listener()
      } catch (error) {
        logNonFatalError('qwen4-local', error, 'status listener')
      }
    }
  }
}

/**
 * A question to the disk that is put once for each server that runs: what changes there meanwhile counts for the next one.
 * Without a server, and as long as there is no answer, it's put each time.
 */
function forEachServer<Answer>(ask: () => Answer): (server: ActiveServer | null) => Answer {
  const known = new WeakMap<ActiveServer, Answer>()
  return (server) => {
    if (!server) return ask()
    const answer = known.get(server) ?? ask()
    if (answer !== null) known.set(server, answer)
    return answer
  }
}
