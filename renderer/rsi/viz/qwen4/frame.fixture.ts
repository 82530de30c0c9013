import {
  type InferenceCounters,
  normalizeInferenceTelemetry,
  type Qwen4TelemetryFrame,
  qwen4ModelCard,
} from '#shared/contracts/qwen4-telemetry.ts'

/** The model in the middle of an answer, with these counters in place of the usual ones. */
export const frameAt = (
  phase: Qwen4TelemetryFrame['phase'],
  counters: Partial<InferenceCounters> = {},
): Qwen4TelemetryFrame => ({
  schemaVersion: 1,
  seq: 1,
  timestampMs: 0,
  conversationId: '',
  turnId: '',
  modelId: qwen4ModelCard.modelId,
  phase,
  activeChannel: 'text',
  serverState: 'ready',
  hardware: {
    backend: 'cuda',
    deviceName: 'GPU',
    quantization: 'Q4_K_M',
    gpuResidentMb: 19_200,
    pleMmapMb: 13_722,
    pleGpuVramMb: 0,
    gdnStateMb: 60,
    contextMaxTokens: 262_144,
  },
  metrics: normalizeInferenceTelemetry({
    promptTokens: 3000,
    cachedTokens: 2000,
    completionTokens: 400,
    reasoningTokens: 100,
    ttftMs: 300,
    mtpEnabled: true,
    mtpActive: true,
    visionReady: true,
    decodeTokPerSec: 40,
    draftK: 2,
    avgAccept: 1.4,
    ...counters,
  }),
})
