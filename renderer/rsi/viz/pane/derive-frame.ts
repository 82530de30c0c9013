/*
 * Puts together one telemetry frame from the page's model, the host's last frame, a sequence
 * number and a clock value, without keeping state or reading the time itself. The last assistant
 * message is picked first and then drives both the phase and the metrics, while the hardware comes
 * from the local model's snapshot. Each value runs down a chain of sources until one has it. The
 * metrics pass through the shared normalizer at the end, so gaps may be left undefined for it.
 */
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import {
  normalizeInferenceTelemetry,
  type Qwen4TelemetryFrame,
  type Qwen4TelemetryHardware,
  type Qwen4TelemetryMetrics,
  qwen4ModelCard,
} from '#shared/contracts/qwen4-telemetry.ts'
import { isQwen4ModelId } from '#shared/models/model-ids.ts'
import type { AppModel } from '../../../app/model/app-model.ts'
import { activeQwen4Variant } from '../../../app/model/local-model.ts'
import type { AppMessage } from '../../../app/model/transcript.ts'

/**
 * What Qwen4 does at this moment. The page knows most of the turn that it shows; the host's last frame tells the rest, and
 * all of it in a window without a conversation.
 */
export function deriveQwen4TelemetryFrameFromAppModel(
  model: AppModel,
  native: Qwen4TelemetryFrame | null,
  seq: number,
  now: number,
): Qwen4TelemetryFrame {
  const { activeTurnId, conversationId, localModel, messages, selectedModel } = model
  // This may be a finished reply; its counted figures then stay in view until the next one begins.
  const reply = messages.findLast(({ role }) => role === 'assistant')
  // The selected model comes first, then the one that wrote the reply, which matters when the
  // person has since switched to a model of another family.
  const modelIds = [selectedModel, reply?.stats?.model]
  const serverState = localModel?.qwen4?.server.state ?? native?.serverState ?? 'ready'
  // The sequence number never falls behind the host's. A starting server overrules whatever the
  // conversation would say about the phase.
  return {
    schemaVersion: 1,
    seq: Math.max(seq, native?.seq ?? 0),
    timestampMs: now,
    conversationId,
    turnId: activeTurnId,
    serverState,
    modelId: modelIds.find(isQwen4ModelId) ?? qwen4ModelCard.modelId,
    ...(serverState === 'starting' ? phase('booting') : phaseOf(model, reply, native)),
    hardware: hardwareOf(localModel, native?.hardware),
    metrics: metricsOf(model, reply, native?.metrics, now),
  }
}

type Phase = Pick<Qwen4TelemetryFrame, 'phase' | 'activeChannel'>
const phase = (name: Phase['phase'], activeChannel: Phase['activeChannel'] = 'none'): Phase => ({
  phase: name,
  activeChannel,
})

function phaseOf(
  { streaming, submitting }: AppModel,
  reply: AppMessage | undefined,
  native: Qwen4TelemetryFrame | null,
): Phase {
  // The order of these checks decides the phase. An error counts only once streaming has ended.
  if (reply?.errorText.trim() && !streaming) return phase('error')
  // Until the new reply streams, the last one found may belong to an earlier turn, so its text
  // must not decide.
  if (submitting && !reply?.streaming) return phase('prefill')
  if (reply && (streaming || reply.streaming)) {
    if (runningTool(reply)) return phase('tool_call', 'tool_xml')
    if (reply.text) return phase('streaming', 'text')
    if (isThinking(reply)) return phase('reasoning', 'thinking')
    return reply.activity.length > 0 ? phase('streaming', 'text') : phase('prefill')
  }
  // With the reply at rest, the host may still be busy with something. An idle host frame loses
  // its channel.
  return native && native.phase !== 'idle' ? phase(native.phase, native.activeChannel) : phase('idle')
}

/**
 * These kinds count as tool calls both for the phase and for `toolCallCount`.
 */
const tools: readonly string[] = ['command', 'view', 'subagent']
const runningTool = ({ activity }: AppMessage) => activity.find(({ kind, running }) => running && tools.includes(kind))
const isThinking = ({ activity }: AppMessage) => activity.some(({ kind, running }) => running && kind === 'thought')

const MiB = 1024 ** 2

function hardwareOf(
  local: LocalModelSnapshot | null,
  native: Qwen4TelemetryHardware | undefined,
): Qwen4TelemetryHardware {
  const variant = local?.qwen4 && activeQwen4Variant(local)
  // Zero bytes count as unknown and give undefined, so that `??` moves on to the next source.
  // 20,132,659,200 bytes give 19,200.
  const inMiB = (bytes: number | undefined) => (bytes ? Math.round(bytes / MiB) : undefined)
  const backend = local?.hardware.backend
  // Names use `||` because a blank one is no answer; sizes use `??`, so a 0 from the host stands.
  // A local backend other than Metal or CUDA defers to the host's.
  return {
    backend: backend === 'metal' || backend === 'cuda' ? backend : (native?.backend ?? 'web'),
    deviceName: local?.hardware.deviceName.trim() || native?.deviceName || 'Qwen4 Local Engine',
    quantization: variant?.quantization.trim() || native?.quantization || 'Q4_K_M',
    gpuResidentMb: inMiB(variant?.gpuResidentBytes) ?? native?.gpuResidentMb ?? 19_200,
    pleMmapMb: inMiB(variant?.pleMmapBytes) ?? native?.pleMmapMb ?? Math.round(qwen4ModelCard.pleMmapGb * 1024),
    pleGpuVramMb: 0,
    gdnStateMb: qwen4ModelCard.gdnTotalStateMb,
    contextMaxTokens: local?.qwen4?.effectiveContextTokens ?? native?.contextMaxTokens ?? 262_144,
  }
}

/** How many characters a token has on average: fewer in prompts, which hold code and names. */
const perToken = { reply: 3.8, prompt: 3.6 }
/** What stands around a prompt. */
const FRAME_TOKENS = 64

/** Counted figures first, then the host's, then an estimate of what is being written. */
function metricsOf(
  { attachments, localModel, messages }: AppModel,
  reply: AppMessage | undefined,
  native: Qwen4TelemetryMetrics | undefined,
  now: number,
): Qwen4TelemetryMetrics {
  const stats = reply?.stats
  const last = localModel?.telemetry
  const prompt = messages.findLast(({ role }) => role === 'user')
  // Undefined without a reply, which lets the later sources speak. Otherwise it never drops below
  // the host's count: 100 characters make 27 tokens, so a host count of 12 gives 27 and one of 40
  // stays 40.
  const estimated = (characters: number, known: number | undefined) =>
    reply && Math.max(known ?? 0, Math.ceil(characters / perToken.reply))
  const thought =
    reply?.activity.reduce((sum, { kind, text }) => sum + (kind === 'thought' ? lengthOf(text) : 0), 0) ?? 0
  // Thoughts are part of the output, so their characters are added to those of the text.
  const completionTokens =
    stats?.outputTokens ??
    estimated(lengthOf(reply?.text) + thought, native?.completionTokens) ??
    native?.completionTokens ??
    last?.completionTokens ??
    0
  const { mtpEnabled, mtpActive, visionReady } = abilitiesOf(localModel, native)
  const tool = reply && runningTool(reply)
  const firstTokenMs = stats?.ttftMs ?? native?.ttftMs ?? last?.prefillMs ?? 0
  // For the decoding rate, 0 means not measured, hence `||`. A streaming reply is then timed from
  // its start: 200 tokens after 4 seconds give 50 per second, and the floor of 0.05 seconds keeps
  // the first moments from giving absurd rates. An uncounted prompt of 100 characters is taken as
  // 28 + 64 = 92 tokens. A host value of 0 for `draftK` or `visionTokens` is passed on as unknown.
  return normalizeInferenceTelemetry({
    mtpEnabled,
    mtpActive,
    visionReady,
    completionTokens,
    ttftMs: firstTokenMs,
    prefillMs: firstTokenMs,
    reasoningTokens:
      stats?.reasoningTokens ??
      estimated(thought, native?.reasoningTokens) ??
      native?.reasoningTokens ??
      last?.reasoningTokens ??
      0,
    promptTokens:
      stats?.promptTokens ??
      native?.promptTokens ??
      last?.promptTokens ??
      (prompt ? Math.max(32, Math.ceil(prompt.text.length / perToken.prompt) + FRAME_TOKENS) : 0),
    cachedTokens: stats?.cachedTokens ?? native?.cachedTokens ?? last?.cachedTokens ?? 0,
    decodeTokPerSec:
      stats?.tokPerSec ||
      native?.decodeTokPerSec ||
      (reply?.streaming && reply.startedAtMs > 0
        ? completionTokens / Math.max(0.05, (now - reply.startedAtMs) / 1000)
        : 0) ||
      last?.decodeTokPerSec,
    decodeMs: stats?.decodeMs ?? native?.decodeMs ?? last?.decodeMs,
    elapsedMs: reply?.durationMs ?? native?.elapsedMs ?? last?.elapsedMs,
    avgAccept: stats?.avgAccept ?? native?.avgAccept,
    draftK: stats?.draftK ?? (native?.draftK || undefined),
    imageCount: attachments.length || prompt?.attachments?.length || native?.imageCount,
    visionTokens: stats?.visionTokens ?? (native?.visionTokens || undefined),
    toolCallCount: reply?.activity.filter(({ kind }) => tools.includes(kind)).length ?? native?.toolCallCount,
    activeToolName: tool?.command || tool?.path || tool?.description || null,
    latestTokenPreview: previewOf(reply) || native?.latestTokenPreview,
  })
}

const lengthOf = (text = '') => text.length

function abilitiesOf(local: LocalModelSnapshot | null, native: Qwen4TelemetryMetrics | undefined) {
  // Without a local snapshot of Qwen4 the host's flags hold. The defaults fill in only for
  // undefined, and `mtpActive` follows `mtpEnabled` when it isn't given.
  if (!local?.qwen4) {
    const { mtpEnabled = true, mtpActive = mtpEnabled, visionReady = false } = native ?? {}
    return { mtpEnabled, mtpActive, visionReady }
  }
  const { mmproj, mtp, server } = local.qwen4
  const mtpEnabled = mtp.installed && mtp.enabled
  // An ability that is installed and switched on counts even if the server doesn't report it.
  return {
    mtpEnabled,
    mtpActive: server.mtpActive || mtpEnabled,
    visionReady: server.visionReady || (mmproj.installed && mmproj.enabled),
  }
}

function previewOf(reply: AppMessage | undefined): string {
  if (!reply) return ''
  if (!reply.text) return isThinking(reply) ? '<think>…' : ''
  // The cut comes before the white space is collapsed, so the preview has at most 18 characters
  // and often fewer. An empty one makes the caller use the host's.
  return reply.text.slice(-18).replace(/\s+/g, ' ').trim()
}
