/*
 * Keeps one record of the latest turn and turns it into numbered frames. Engine events, stream
 * progress and finished requests each change that record; the frame adds what the server, the
 * hardware and the route say at the moment it is built. Phase changes and tool calls are pushed at
 * once, text at intervals, and neither without a watcher. A turn that began with Qwen4 keeps the
 * hub active after another model is chosen; once it ends, the owner is told that there is nothing
 * more to see.
 */
import type {
  Qwen4TelemetryFrame,
  Qwen4TelemetryHardware,
  Qwen4TelemetryMetrics,
} from '#shared/contracts/qwen4-telemetry.ts'
import { type InferenceCounters, normalizeInferenceTelemetry } from '#shared/contracts/qwen4-telemetry.ts'
import { isQwen4ModelId, QWEN4_LOCAL_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { isAgentTavikModelSelection } from '#shared/models/model-selection.ts'
import { personal } from '../../base/person.ts'
import type { EngineHostEvent } from '../../host/ipc/host-event.ts'
import type { InferenceTelemetry, RouteTelemetry, StreamProgress } from '../../host/ipc/telemetry.ts'
import { findModelVariant } from '../../models/catalogue/catalogue.ts'
import { qwen4Variants } from '../../models/catalogue/qwen4-variants.ts'
import type { HardwareReport } from '../../models/hardware/hardware-report.ts'
import type { Qwen4LocalSupervisor } from '../qwen4/supervisor.ts'

export interface TelemetryHubOptions {
  readonly getSelectedModel: () => string
  readonly qwen4: Pick<
    Qwen4LocalSupervisor,
    'getServerSnapshot' | 'resolvePaths' | 'isMtpActive' | 'isVisionReady' | 'getEffectiveContextTokens'
  >
  /** Null until somebody has looked. */
  readonly getHardwareReport: () => Pick<HardwareReport, 'backend' | 'deviceName'> | null
  readonly pushFrame: (frame: Qwen4TelemetryFrame) => void
  /** A window of its own shows the frames, whatever the pages want. */
  readonly isPoppedOut?: () => boolean
  /** There is nothing to see any more. */
  readonly onNonQwen4ModelSelected: () => void
}

/** Between two frames that only bring a little more text. */
const frameIntervalMs = 65
/**
 * Characters, taken from the end of a reply or thought, where the newest text is.
 */
const previewLength = 20
const toolNameLength = 36
const MiB = 1024 ** 2

/** What the turn does, and its figures so far. */
interface Activity extends Partial<InferenceCounters> {
  /**
   * Booting isn't stored: it is worked out for each frame from an idle turn and a starting server.
   */
  readonly phase: Exclude<Qwen4TelemetryFrame['phase'], 'booting' | 'verifying'>
  readonly activeChannel: Qwen4TelemetryFrame['activeChannel']
}

/** The turn that runs, or the last one. */
interface LastTurn {
  turn: { readonly conversationId: string; readonly turnId: string; readonly modelId: string }
  activity: Activity
}

/**
 * A function, so that each use gets objects of its own; the members of the record are replaced as
 * a turn goes on.
 */
const atRest = (): LastTurn => ({
  turn: { conversationId: '', turnId: '', modelId: '' },
  activity: { phase: 'idle', activeChannel: 'none' },
})

/**
 * Shows the Qwen4 model of this computer at work: gathers what engine, providers and server tell, and makes frames of it
 * while a page watches.
 */
export class Qwen4TelemetryHub {
  readonly #options: TelemetryHubOptions
  #subscribed = false
  #seq = 0
  /**
   * Lets the first text through, whatever the clock says.
   */
  #pushedAt = Number.NEGATIVE_INFINITY
  /**
   * The activity is replaced whole, so preview and counters go with it. This has to come before
   * the push, or the text of the person who leaves would be sent again.
   */
  readonly #last = personal(atRest, (left) => {
    Object.assign(left, atRest())
    this.#push()
  })
  #route: RouteTelemetry | null = null
  #executionHostLabel: string | undefined

  constructor(options: TelemetryHubOptions) {
    this.#options = options
  }

  /** Qwen4 is chosen, or answers just now. */
  isQwen4Active(): boolean {
    // The second half uses the model that the turn began with. It keeps events and frames flowing
    // when the person chooses another model halfway through an answer.
    return (
      runsOnQwen4(this.#options.getSelectedModel()) || (this.#isTurnRunning && runsOnQwen4(this.#last().turn.modelId))
    )
  }

  get #isTurnRunning(): boolean {
    // A failed turn is over as well, so it neither keeps the hub active nor takes in the next
    // turn's events.
    return this.#last().activity.phase !== 'idle' && this.#last().activity.phase !== 'error'
  }

  /** For all pages together. Gives the first frame when there is something to see. */
  setSubscribed(subscribed: boolean): Qwen4TelemetryFrame | null {
    // The frame is returned to the caller and not pushed, so it doesn't delay the next text.
    this.#subscribed = subscribed
    return subscribed ? this.getLatestFrame() : null
  }

  getLatestFrame(): Qwen4TelemetryFrame | null {
    return this.isQwen4Active() ? this.buildFrame() : null
  }

  // What happens

  notifySelectedModelChanged(modelId: string): void {
    // While a Qwen4 turn still runs under another choice, neither branch acts; the end of that
    // turn then does the leaving.
    if (runsOnQwen4(modelId)) this.#push()
    else if (!this.isQwen4Active()) this.#leave()
  }

  /** Where requests are answered from now on; null is this computer. */
  setRemoteInferenceRoute(route: RouteTelemetry | null, executionHostLabel = this.#executionHostLabel): void {
    // A local route is stored as null, so the frame falls back to this computer's own backend and
    // device. Leaving out the label keeps the earlier one.
    this.#route = route?.location === 'local' ? null : route
    this.#executionHostLabel = executionHostLabel
    this.#push()
  }

  recordEngineEvent(event: EngineHostEvent): void {
    // Events are told apart by the hub's state alone, so whatever arrives while it is inactive is
    // dropped.
    if (!this.isQwen4Active()) return
    switch (event.kind) {
      case 'turn_started':
      case 'turn_status':
        this.#enterTurn(event)
        break
      case 'thought':
      case 'reply':
        this.#enterTurn(event)
        this.#show({
          ...(event.kind === 'thought' ? reasoning : streaming),
          latestTokenPreview: plain(event.text.slice(-previewLength)),
        })
        break
      case 'command':
      case 'view':
        this.#enterTurn(event)
        // A command is known by its beginning, a path by its end, where the file name is.
        this.#useTool(
          event.kind === 'command' ? event.command.slice(0, toolNameLength) : event.path.slice(-toolNameLength),
        )
        break
      case 'ended':
        this.#end(event)
    }
  }

  recordStreamProgress(progress: StreamProgress): void {
    const { modelId, sessionId, isToolCall, isReasoning, ttftMs, instantTokPerSec } = progress
    // Progress that names no model counts as the active one's; progress of another model is
    // dropped.
    if ((modelId && !runsOnQwen4(modelId)) || !this.isQwen4Active()) return
    const latestTokenPreview = plain(progress.latestPiece)
    this.#enterTurn({ sessionId })
    // Zero times and speeds and an empty piece are left out, so they don't wipe out figures that
    // came before. The time to the first token serves as the prefill time too.
    this.#show({
      ...(isToolCall ? callingTool : isReasoning ? reasoning : streaming),
      completionTokens: progress.completionTokens,
      reasoningTokens: progress.reasoningTokens,
      ...(ttftMs > 0 && { ttftMs, prefillMs: ttftMs }),
      ...(instantTokPerSec > 0 && { decodeTokPerSec: instantTokPerSec }),
      ...(latestTokenPreview && { latestTokenPreview }),
    })
  }

  recordTurnTelemetry(request: InferenceTelemetry): void {
    // No turn is opened here: the figures go to the latest one, even if it has already ended.
    if (!runsOnQwen4(request.modelId || this.#options.getSelectedModel())) return
    const { promptTokens, cachedTokens, completionTokens, reasoningTokens, decodeTokPerSec, prefillMs } = request
    const { decodeMs, elapsedMs, avgAccept, draftK, visionTokens } = request
    // Tokens of images mean at least one image, and a larger count stays. When visionTokens is
    // undefined both members are left as they were; when it is 0 both become 0.
    const imageCount = visionTokens ? Math.max(1, this.#last().activity.imageCount ?? 0) : 0
    // No event tells of the end of what is asked beside all conversations.
    const isAside = this.#last().turn.conversationId === ''
    this.#change({
      ...(isAside && { phase: 'idle', activeChannel: 'none' }),
      promptTokens,
      cachedTokens,
      completionTokens,
      reasoningTokens,
      decodeTokPerSec,
      ttftMs: prefillMs,
      prefillMs,
      decodeMs,
      elapsedMs,
      ...known({ avgAccept, draftK }),
      ...(visionTokens !== undefined && { visionTokens, imageCount }),
    })
    this.#push()
  }

  // Frames

  buildFrame(): Qwen4TelemetryFrame {
    const { phase, activeChannel } = this.#last().activity
    const { conversationId, turnId, modelId } = this.#last().turn
    const selected = this.#options.getSelectedModel()
    const serverState = this.#options.qwen4.getServerSnapshot().state
    // Frames that are returned count as well as those pushed, so a watcher can see numbers skipped
    // but not repeated or falling.
    this.#seq += 1
    // A chosen Qwen4 model names the frame; otherwise the model that the turn began with does, and
    // failing that the local default.
    return {
      schemaVersion: 1,
      seq: this.#seq,
      timestampMs: Date.now(),
      conversationId,
      turnId,
      modelId: isQwen4ModelId(selected) ? selected : modelId || QWEN4_LOCAL_MODEL_OPTION_ID,
      phase: phase === 'idle' && serverState === 'starting' ? 'booting' : phase,
      activeChannel,
      serverState,
      hardware: this.#hardware(),
      ...this.#place(),
      metrics: this.#metrics(),
    }
  }

  #hardware(): Qwen4TelemetryHardware {
    const { qwen4, getHardwareReport } = this.#options
    const report = getHardwareReport()
    const paths = qwen4.resolvePaths()
    // An unknown or missing variant falls back to the first of the catalogue.
    const { quantization, gpuResidentBytes, pleMmapBytes } =
      findModelVariant(paths.variantId ?? '', qwen4Variants) ?? qwen4Variants[0]!
    // In order of precedence: the route, the paths of the local server, the hardware report. The
    // first that says metal or cuda wins, and other answers are passed over.
    const backends = [this.#route?.backend, paths.backend, report?.backend]
    return {
      backend: backends.find((backend) => backend === 'metal' || backend === 'cuda') ?? 'none',
      deviceName: this.#route?.gpuName || report?.deviceName || 'Local GPU',
      quantization: quantization || 'Q4_K_M',
      gpuResidentMb: gpuResidentBytes ? Math.round(gpuResidentBytes / MiB) : 19_200,
      pleMmapMb: pleMmapBytes ? Math.round(pleMmapBytes / MiB) : 13_722,
      pleGpuVramMb: 0,
      gdnStateMb: 60,
      contextMaxTokens: qwen4.getServerSnapshot().ctx ?? qwen4.getEffectiveContextTokens(),
    }
  }

  #place(): Partial<Qwen4TelemetryFrame> {
    const route = this.#route
    // Empty texts become undefined and are dropped, so a local frame lacks these members
    // altogether. A queue position or round trip of 0 stays.
    return {
      inferenceLocation: route?.location ?? 'local',
      ...known({
        inferenceHostId: route?.hostId || undefined,
        inferenceHostLabel: route?.hostLabel || undefined,
        inferenceGpuName: route?.gpuName || undefined,
        inferenceBackend: route?.backend === 'unknown' ? undefined : route?.backend,
        inferenceZdr: route?.zdr,
        inferenceAttestationKind: route?.attestationKind,
        networkRttMs: route?.rttMs,
        remoteQueuePosition: route?.queuePosition,
        executionHostLabel: this.#executionHostLabel,
      }),
    }
  }

  #metrics(): Qwen4TelemetryMetrics {
    const { qwen4 } = this.#options
    // Phase and channel are taken out because the frame carries them beside the metrics. The two
    // drafting figures are set apart so that 0 can be told as undefined.
    const { phase, activeChannel, draftK, avgAccept, ...counters } = this.#last().activity
    const isDrafting = qwen4.isMtpActive()
    return normalizeInferenceTelemetry({
      promptTokens: 0,
      cachedTokens: 0,
      completionTokens: 0,
      reasoningTokens: 0,
      ttftMs: 0,
      ...counters,
      mtpEnabled: isDrafting,
      mtpActive: isDrafting,
      visionReady: qwen4.isVisionReady(),
      draftK: draftK || undefined,
      avgAccept: avgAccept || undefined,
    })
  }

  // Changes

  /** Most turns begin without a word: then the first thing that happens in one tells of it. */
  #enterTurn({ conversationId, sessionId }: { readonly conversationId?: string; readonly sessionId?: string }) {
    // Engine events and stream progress may each know only one of the ids. Dropping the empty ones
    // keeps the id that the other has told: a session from progress and then a conversation from a
    // reply end up in one turn.
    const ids = known({ conversationId: conversationId || undefined, turnId: sessionId || undefined })
    if (this.#isTurnRunning) {
      this.#last().turn = { ...this.#last().turn, ...ids }
      return
    }
    // The model is fixed here, for the selection may change before the turn ends. It must be set
    // before the push, which asks whether the hub is active.
    this.#last().turn = { conversationId: '', turnId: '', ...ids, modelId: this.#options.getSelectedModel() }
    this.#change({
      phase: 'prefill',
      activeChannel: 'none',
      completionTokens: 0,
      reasoningTokens: 0,
      toolCallCount: 0,
      activeToolName: null,
      latestTokenPreview: '',
    })
    // Sent regardless of the interval, so text that opens a turn usually waits for the frame after
    // this one.
    this.#push()
  }

  #useTool(activeToolName: string) {
    this.#change({ ...callingTool, activeToolName, toolCallCount: (this.#last().activity.toolCallCount ?? 0) + 1 })
    this.#push()
  }

  #end({ ending, stats }: Extract<EngineHostEvent, { kind: 'ended' }>) {
    // Either phase ends the turn, so from here on the hub is active only if Qwen4 is still chosen.
    this.#change({ phase: ending === 'error' ? 'error' : 'idle', activeChannel: 'none', activeToolName: null })
    if (stats && runsOnQwen4(stats.model)) {
      const { ttftMs, decodeMs, outputTokens: completionTokens, tokPerSec: decodeTokPerSec } = stats
      const { promptTokens, cachedTokens, reasoningTokens, avgAccept, draftK, visionTokens } = stats
      // Counts that the stats lack keep the values gathered during the turn.
      this.#change({
        ttftMs,
        decodeMs,
        completionTokens,
        decodeTokPerSec,
        ...known({ promptTokens, cachedTokens, reasoningTokens, avgAccept, draftK, visionTokens }),
      })
    }
    this.#push()
    // Another model was chosen while the turn ran. The push above sent nothing in that case, as
    // the hub was no longer active.
    if (!runsOnQwen4(this.#options.getSelectedModel())) this.#leave()
  }

  #leave() {
    // The turn keeps its ids, but a later frame no longer names its model.
    this.#last().turn = { ...this.#last().turn, modelId: '' }
    this.#options.onNonQwen4ModelSelected()
  }

  /** A little more text can wait for the next frame. */
  #show(change: Partial<Activity>) {
    this.#change(change)
    // The change is stored either way. After a push at 0 ms, text at 30 ms waits and text at 70 ms
    // is sent; no timer runs, so what was held back goes out with the next push.
    if (performance.now() - this.#pushedAt >= frameIntervalMs) this.#push()
  }

  #change(change: Partial<Activity>) {
    // Merges into a new object: members that aren't named keep their values, and one given as
    // undefined overwrites.
    this.#last().activity = { ...this.#last().activity, ...change }
  }

  #push() {
    const isWatched = this.#subscribed || this.#options.isPoppedOut?.()
    // Checked before the frame is built, so unwatched changes use up no numbers.
    if (!isWatched || !this.isQwen4Active()) return
    this.#pushedAt = performance.now()
    this.#options.pushFrame(this.buildFrame())
  }
}

const reasoning = { phase: 'reasoning', activeChannel: 'thinking' } as const
const streaming = { phase: 'streaming', activeChannel: 'text' } as const
const callingTool = { phase: 'tool_call', activeChannel: 'tool_xml' } as const

/** The agent thinks with Qwen4. */
const runsOnQwen4 = (modelId: string) => isQwen4ModelId(modelId) || isAgentTavikModelSelection(modelId)
/**
 * A line break followed by spaces becomes one space, and a piece of nothing but white space
 * becomes empty.
 */
const plain = (text: string) => text.replace(/\s+/g, ' ').trim()

/** Without the members that aren't known. */
function known<Values extends object>(values: Values): Partial<Values> {
  // Only undefined is dropped; 0, false, null and empty text stay. With the key gone, spreading
  // the result can't overwrite an earlier value.
  return Object.fromEntries(Object.entries(values).filter(([, value]) => value !== undefined)) as Partial<Values>
}
