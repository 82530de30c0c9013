/*
 * Checks at run time that an unknown value has the shape of a telemetry frame. The schema is
 * compiled once, when the module loads, and the exported function runs it on each value. A
 * mismatch anywhere, however deep, gives undefined for the whole frame and doesn't throw, so a
 * caller never gets half a frame.
 */
import { Option, Schema } from 'effect'
import type { Qwen4TelemetryFrame } from '#shared/contracts/qwen4-telemetry.ts'
import { flag, number, text } from '#shared/json/schemas.ts'

/**
 * The key may be absent or undefined, but null is refused.
 */
const maybe = Schema.optional

/**
 * The literals are strict: another schema version, an unknown phase, or a cost other than 0
 * rejects the frame. A new phase or backend in the contract must therefore be added here as well,
 * or frames that carry it are dropped. `activeToolName` differs from the optional fields at the
 * end: its key must be there, with null when no tool runs.
 */
const frameIn = Schema.decodeUnknownOption(
  Schema.Struct({
    schemaVersion: Schema.Literal(1),
    seq: number,
    timestampMs: number,
    conversationId: text,
    turnId: text,
    modelId: text,
    phase: Schema.Literals([
      ...(['idle', 'booting', 'prefill', 'reasoning', 'tool_call', 'streaming', 'verifying', 'error'] as const),
    ]),
    activeChannel: Schema.Literals(['none', 'thinking', 'text', 'tool_xml']),
    serverState: Schema.Literals(['idle', 'starting', 'ready', 'failed']),
    hardware: Schema.Struct({
      backend: Schema.Literals(['metal', 'cuda', 'web', 'none']),
      deviceName: text,
      quantization: text,
      gpuResidentMb: number,
      pleMmapMb: number,
      pleGpuVramMb: Schema.Literal(0),
      gdnStateMb: number,
      contextMaxTokens: number,
    }),
    metrics: Schema.Struct({
      decodeTokPerSec: number,
      ttftMs: number,
      prefillMs: number,
      decodeMs: number,
      elapsedMs: number,
      promptTokens: number,
      cachedTokens: number,
      cacheHitRate: number,
      completionTokens: number,
      reasoningTokens: number,
      qsaActiveBlocks: number,
      qsaBudgetTokens: number,
      qsaSparsityPct: number,
      pleLookups: number,
      pleStreamedKb: number,
      activeRoutedExperts: number,
      sharedExperts: number,
      activeWeightsGb: number,
      mtpEnabled: flag,
      mtpActive: flag,
      draftK: number,
      avgAccept: number,
      speculativeSpeedup: number,
      visionReady: flag,
      visionTokens: number,
      imageCount: number,
      toolCallCount: number,
      activeToolName: Schema.NullOr(text),
      latestTokenPreview: text,
      costUsd: Schema.Literal(0),
    }),
    inferenceLocation: maybe(
      Schema.Literals(['local', 'remote_tailnet', 'remote_relay', 'cloud_e2ee_tunnel', 'cloud_https_pinned']),
    ),
    inferenceHostId: maybe(text),
    inferenceHostLabel: maybe(text),
    inferenceGpuName: maybe(text),
    inferenceBackend: maybe(Schema.Literals(['metal', 'cuda'])),
    inferenceZdr: maybe(flag),
    inferenceAttestationKind: maybe(Schema.Literals(['none', 'tdx', 'sev_snp', 'nvidia_cc'])),
    networkRttMs: maybe(number),
    remoteQueuePosition: maybe(number),
    executionHostLabel: maybe(text),
  }),
)

/** The frame, when a value is one. */
export const decodeQwen4TelemetryFrame = (value: unknown): Qwen4TelemetryFrame | undefined =>
  Option.getOrUndefined(frameIn(value))
