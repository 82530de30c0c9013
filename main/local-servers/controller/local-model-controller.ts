/*
 * Puts the model desk behind one object that the rest of the program can call, and decides when
 * pages get a new snapshot. Requests go through the merged invoke families, and each answer
 * carries a snapshot built after the work. Events from servers, transfers and the swarm lead to a
 * push, at once for a change of state and throttled for progress. Setting changes from elsewhere
 * are compared with the old values and restart or warm servers in the background, while changes
 * made by the models themselves are skipped. After close() no further pushes are meant to go out.
 */
import type { EnginePlugin } from '#platform/engine/index.ts'
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { readLogTail } from '../../base/processes/log-lines.ts'
import type { Feature } from '../../host/feature.ts'
import type { EngineHostEvent } from '../../host/ipc/host-event.ts'
import type { Invokes } from '../../host/ipc/invoke-family.ts'
import type { InferenceTelemetry } from '../../host/ipc/telemetry.ts'
import { modelCatalog } from '../../models/catalogue/catalogue.ts'
import type { SwarmAgentToolsOptions } from '../../models/swarm/swarm-agent-tools.ts'
import { choiceInvokes } from './invokes/choice-invokes.ts'
import { companionInvokes } from './invokes/companion-invokes.ts'
import { driftmarkInvokes } from './invokes/driftmark-invokes.ts'
import { fileInvokes } from './invokes/file-invokes.ts'
import { serverInvokes } from './invokes/server-invokes.ts'
import { surgicalLoraInvokes } from './invokes/surgical-lora-invokes.ts'
import { swarmInvokes } from './invokes/swarm-invokes.ts'
import { createModelDesk, type LocalModelOptions, type ModelDesk } from './model-desk.ts'

/**
 * Merged in this order into one object, so if two families had a method of the same name, the
 * later one would win.
 */
const families = [
  ...[serverInvokes, choiceInvokes, fileInvokes, companionInvokes],
  ...[surgicalLoraInvokes, driftmarkInvokes, swarmInvokes],
]

/** They change nothing that other pages would have to hear of. */
const questions = [
  'localModelGetState',
  'localModelPreflightHf',
  'localModelGetSurgicalLora',
  'localModelRevealDir',
  'localModelOpenLog',
  'localModelSwarmSearch',
  'localModelSwarmRepoInfo',
  'localModelSwarmPickTorrent',
  'localModelSwarmPickPublishFiles',
  'localModelSwarmDriftmarkPyramid',
]

/** A change of them shows in the snapshot. */
const shownSettings = [
  'selectedModel',
  'agentTavikInferenceTarget',
  'localModelVariantId',
  'localModelContextTokens',
  'localModelReasoningEffort',
  'localModelPrewarm',
  'localModelDuzezeEnabled',
  'localModelQwen4VariantId',
  'localModelQwen4ContextTokens',
  'localModelQwen4MtpEnabled',
  'localModelQwen4VisionEnabled',
] as const

/**
 * These go to the swarm and cause no push here. Pages hear of them when the swarm reports a
 * change.
 */
const swarmSettings = [
  'localModelSeedSwarm',
  'localModelMaxUploadMbps',
  'localModelMaxDownloadMbps',
  'localModelHfFirst',
] as const

export interface LocalQuorlixEndpoint {
  readonly baseUrl: string
  readonly modelLabel: string
  readonly gpuLabel: string
  readonly quorlixLocalModels: true
  readonly desktopHostId: string
}

/** The models on this computer, for pages, agents and the rest of the program. */
export class LocalModelController implements Feature<Pick<SwarmAgentToolsOptions, 'getCwd'>> {
  readonly #desk: ModelDesk
  readonly invokes: Invokes
  /** What follows from a change of their own the models do themselves. */
  #isSaving = false
  readonly #pushListeners: ((snapshot: LocalModelSnapshot) => void)[] = []

  constructor(options: LocalModelOptions) {
    // The flag is up only while options.savePrefs runs, which covers an onPrefsChange called from
    // inside it. The finally matters: if saving threw and left the flag up, later changes by
    // people would be ignored.
    const savePrefs: LocalModelOptions['savePrefs'] = (patch) => {
      this.#isSaving = true
      try {
        return options.savePrefs(patch)
      } finally {
        this.#isSaving = false
      }
    }
    const pushSnapshot: LocalModelOptions['pushSnapshot'] = (snapshot) => {
      options.pushSnapshot(snapshot)
      for (const listener of this.#pushListeners) listener(snapshot)
    }
    // The wrappers come after the spread so that they replace the originals for everything on the
    // desk. The desk must exist before #answers() runs, which reads from it straight away.
    this.#desk = createModelDesk({ ...options, savePrefs, pushSnapshot })
    this.invokes = this.#answers()
    const { pages, qwen4, store, swarm, zuzurav } = this.#desk
    // While there is a startup status the model is loading and reports often, so pushes are
    // throttled. Once it is gone the outcome is shown at once. The listeners below divide progress
    // and state changes in the same way.
    qwen4.onStartupStatusChange(() => (qwen4.getStartupStatus() ? pages.soon() : pages.now()))
    zuzurav.manager.supervisor.on('state', () => pages.now())
    store.transfers.on('progress', () => pages.soon())
    store.transfers.on('status-change', () => pages.now())
    store.transfers.on('companion-change', () => pages.now())
    swarm.on('change', () => pages.soon())
  }

  async plugins(host: Pick<SwarmAgentToolsOptions, 'getCwd'>): Promise<readonly EnginePlugin[]> {
    const { callHostTool } = this.#desk
    // Without the tool caller agents get no swarm tools, and their module isn't even loaded.
    if (!callHostTool) return []
    const { swarmAgentToolsPlugin } = await import('../../models/swarm/swarm-agent-tools.ts')
    return [swarmAgentToolsPlugin({ callHostTool, getCwd: host.getCwd })]
  }

  /** Called whenever pages hear of a change. */
  onPush(listener: (snapshot: LocalModelSnapshot) => void): void {
    this.#pushListeners.push(listener)
  }

  /** Nobody waits for what others get from here. */
  start(): void {
    this.#desk.swarm.start()
  }

  /** Every answer shows how things stand after it. */
  #answers(): Invokes {
    const { buildSnapshot, pages } = this.#desk
    const invokes = Object.assign({}, ...families.map((family) => family(() => this.#desk))) as Invokes
    return Object.fromEntries(
      Object.entries(invokes).map(([method, handle]) => [
        method,
        async (said) => {
          // A failure becomes an ordinary answer with ok false and the message, so pages need not
          // handle rejections.
          const answer = await handle(said).catch((error) => ({ ok: false, error: messageOf(error) }))
          if (!questions.includes(method)) pages.now()
          // Built after the handler is done and put last, so it replaces a snapshot that the
          // handler may have returned.
          return { ...answer, snapshot: buildSnapshot() }
        },
      ]),
    )
  }

  buildSnapshot(): LocalModelSnapshot {
    return this.#desk.buildSnapshot()
  }

  async getSnapshotAsync(): Promise<LocalModelSnapshot> {
    await this.ensureProbed()
    return this.buildSnapshot()
  }

  ensureProbed(): Promise<void> {
    return this.#desk.ensureProbed()
  }

  onFocus(): void {
    this.lookAgain().catch(reportLook)
  }

  /** The server may have gone. */
  onEngineEvent(event: EngineHostEvent): void {
    // Only a turn that ended in an error gives a reason to suspect the server.
    if (event.kind === 'ended' && event.ending === 'error') this.lookAgain().catch(reportLook)
  }

  /** People put model files there, and start and end servers themselves. After the first look it's worth a second one. */
  async lookAgain(): Promise<void> {
    const { hardware, lookForServer, pages } = this.#desk
    // Before the first look ensureProbed() is in charge and pushes by itself. Later, the server is
    // left alone during a turn, but pages are still told, so new files show up.
    if (!hardware.report) return
    await lookForServer()
    pages.now()
  }

  async probeAndPrewarmIfConfigured(): Promise<void> {
    await this.ensureProbed()
    await this.#desk.servers.prewarm()
  }

  onPrefsChange(after: Readonly<DesktopPrefs>, before: Readonly<DesktopPrefs>): void {
    if (this.#isSaving) return
    const { inBackground, pages, servers, swarm } = this.#desk
    // Compares with ===, which suits plain values. An object setting that was replaced by an equal
    // copy would count as changed.
    const differ = (...names: readonly (keyof DesktopPrefs)[]) => names.some((name) => before[name] !== after[name])
    if (differ(...shownSettings)) pages.now()
    if (differ(...swarmSettings)) swarm.refresh()

    const reason = 'local model setting change'
    if (differ('localModelContextTokens', 'localModelDuzezeEnabled')) {
      inBackground(servers.restartIfRunning('zuzurav', reason))
    }
    // The context is compared as the server would use it. If Qwen4's own value goes from 0 to 8192
    // while the common one is 8192, nothing restarts. If its own value is 0, a change of the
    // common one restarts it.
    if (
      differ('localModelQwen4VariantId', 'localModelQwen4MtpEnabled', 'localModelQwen4VisionEnabled') ||
      chosenQwen4Context(before) !== chosenQwen4Context(after)
    ) {
      inBackground(servers.restartIfRunning('qwen4', reason))
    }
    // Only switching prewarm on counts. Switching it off stops no server.
    const isWarmer = after.localModelPrewarm && !before.localModelPrewarm
    if (differ('selectedModel') || isWarmer) inBackground(servers.prewarm())
  }

  /** Keeps the figures of the last answer. */
  onTelemetry(request: InferenceTelemetry): void {
    const { decodeTokPerSec, promptTokens, cachedTokens, cacheHitRate, completionTokens, reasoningTokens } = request
    const { prefillMs, decodeMs, elapsedMs, duzezeActive, atMs } = request
    // Replaces the previous figures as a whole, field by field from the request, so nothing else
    // in it reaches the snapshot. An answer computed here costs nothing, hence costUsd 0.
    this.#desk.last.telemetry = {
      decodeTokPerSec,
      promptTokens,
      cachedTokens,
      cacheHitRate,
      completionTokens,
      reasoningTokens,
      prefillMs,
      decodeMs,
      elapsedMs,
      duzezeActive,
      atMs,
      costUsd: 0,
    }
    this.#desk.pages.soon()
  }

  hasAnyInstalledVariant(): boolean {
    const { qwen4, store } = this.#desk
    // The catalogue alone would miss a person's own file in the Qwen4 folder, so the supervisor's
    // paths are asked as well.
    return qwen4.resolvePaths().installed || modelCatalog.some(({ id }) => store.isInstalled(id))
  }

  /** Whether there is a model, an opening page hears before the hardware is known. */
  async state() {
    const { ensureProbed, hardware, pages } = this.#desk
    // Waits only for the look for a server. getSnapshotAsync() below then joins the same first
    // look for the hardware and doesn't start a second one.
    await ensureProbed('server')
    if (!hardware.report) pages.now()
    return { localModel: await this.getSnapshotAsync() }
  }

  async diagnostics() {
    const snapshot = await this.getSnapshotAsync()
    const { logPath } = snapshot
    const { telemetry } = this.#desk.last
    const localQuorlixEndpoint = this.getLocalQuorlixEndpoint()
    return { quorlix: { snapshot, telemetry, localQuorlixEndpoint, logPath, logTail: await readLogTail(logPath, 40) } }
  }

  /** Where Zuzurav answers; null unless it does. */
  getLocalQuorlixEndpoint(): LocalQuorlixEndpoint | null {
    const { hardware, zuzurav } = this.#desk
    const { baseUrl, engine, state } = zuzurav.getServerSnapshot()
    if (state !== 'ready' || !baseUrl) return null
    // The device name is used if the report has one that isn't empty. Otherwise the engine
    // decides: quorlix-cuda gives the CUDA label, anything else the Metal one.
    return {
      baseUrl,
      modelLabel: zuzurav.modelName,
      gpuLabel: hardware.report?.deviceName || (engine === 'quorlix-cuda' ? 'Quorlix CUDA' : 'Quorlix Metal'),
      quorlixLocalModels: true,
      desktopHostId: 'local-desktop',
    }
  }

  /** What has come of a transfer stays for the next start. */
  async close(): Promise<void> {
    const { bootstrap, pages, store, swarm } = this.#desk
    // Pages and the upgrade end first, so that events raised while transfers and the swarm are
    // closing no longer lead to a push or a change of model.
    pages.dispose()
    bootstrap.dispose()
    await Promise.all([store.transfers.close(), swarm.close()])
  }
}

/**
 * Both callers go on without waiting, so a failed look has to end here, or it would be an
 * unhandled rejection.
 */
const reportLook = (error: unknown) => logNonFatalError('desktop/local-model', error, 'look again')

/** As its server reads the settings. */
const chosenQwen4Context = (prefs: Readonly<DesktopPrefs>) =>
  prefs.localModelQwen4ContextTokens || prefs.localModelContextTokens
