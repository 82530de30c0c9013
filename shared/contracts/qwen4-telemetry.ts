import { numberOf } from '../json/fields.ts'
import { oneOf, recordReader } from '../json/readers.ts'
import { QWEN4_LOCAL_MODEL_OPTION_ID } from '../models/model-ids.ts'

/** How the local Qwen4 model is built, and the frames in which its viewer sees it at work. */

/** Units stand in the names: B are thousand million parameters, Gb gigabytes, Mb megabytes, Kb kilobytes. */
export const qwen4ModelCard = {
  modelId: QWEN4_LOCAL_MODEL_OPTION_ID,
  displayName: 'Qwen4-35B-A3B',
  totalParamsB: 35,
  activeParamsB: 3,
  activeWeightsGbPerToken: 1.85,
  vocabSize: 248_320,

  // Hyper-connection trunk
  hcStreams: 4,
  streamDim: 2048,
  trunkDim: 8192,
  hcLowRank: 256,

  // Lexical memory: a table on disk that one layer looks words up in
  pleLayerIndex: 1,
  pleRows: 10_000_000,
  pleHeads: 16,
  pleHeadDim: 128,
  pleRowDim: 2048,
  pleMmapGb: 13.4,
  pleGpuVramMb: 0,
  pleBytesPerTokenKb: 8,
  pleConvKernel: 4,
  pleConvDilation: 3,
  pleConvHistory: 9,

  // Layers: three gated DeltaNet layers, then one with sparse attention, ten times over
  trunkLayers: 40,
  hybridRepeats: 10,
  gdnPerRepeat: 3,
  qsaPerRepeat: 1,
  gdnLayerCount: 30,
  qsaLayerCount: 10,

  // Gated DeltaNet
  gdnQkHeads: 16,
  gdnVHeads: 32,
  gdnHeadDim: 128,
  gdnHeadTilingRule: 'hk = hv % 16',
  gdnConvKernel: 4,
  gdnTotalStateMb: 60,

  // Sparse attention
  qsaQHeads: 16,
  qsaKvHeads: 2,
  qsaHeadDim: 256,
  mropeRotaryDim: 64,
  mropeSections: [11, 11, 10],
  mropeTheta: 10_000_000,
  indexerQHeads: 4,
  indexerKvHeads: 1,
  indexerDim: 128,
  kPoolBlockTokens: 4,
  topKvBlocks: 512,
  tokenBudget: 2048,
  maxNativeContext: 1_048_576,

  // Experts
  routedExperts: 256,
  expertGridRows: 16,
  expertGridCols: 16,
  activeRoutedExperts: 8,
  sharedExperts: 1,
  moeFfnDim: 512,

  // Multi-token prediction
  mtpLayerName: 'blk.40.nextn',
  mtpInputDim: 8192,
  defaultDraftK: 2,
  maxDraftK: 4,
  rollbackSubsystemCount: 5,
  rollbackSubsystems: [
    'QSA KV Cache',
    'QSA k_pool Indexer',
    '30x GDN S_t State',
    'GDN/PLE Conv1d Hist',
    'PLE N-Gram Cursor',
  ],

  // Vision
  visionLayers: 27,
  visionPatchSize: 16,
  visionSpatialMerge: 2,
  visionEmbedDim: 1152,
  visionMergedDim: 2048,
  imagePadTokenId: 248_056,
} as const

/** Whether a layer has sparse attention: 3, 7, … 39. */
export function isQsaLayer(layer: number): boolean {
  return Number.isInteger(layer) && layer >= 0 && layer < qwen4ModelCard.trunkLayers && layer % 4 === 3
}

/** The views of the viewer, in their order. */
export const qwen4ViewerFocusIds = [
  'overview',
  'hc_streams',
  'ple_ngram',
  'hybrid_stack',
  'moe_256',
  'mtp_nextn',
  'vision_mmproj',
] as const
export type Qwen4VizFocus = (typeof qwen4ViewerFocusIds)[number]

export interface Qwen4ViewerSettings {
  accentMode: 'cyan' | 'monochrome'
  defaultFocus: Qwen4VizFocus
  /** 380 to 920 pixels. */
  widthPx: number
}

export const defaultQwen4ViewerSettings: Readonly<Qwen4ViewerSettings> = Object.freeze({
  accentMode: 'cyan',
  defaultFocus: 'overview',
  widthPx: 540,
})

/** A field that is missing or can't be has its default. */
export const decodeQwen4VizPrefs = recordReader<Qwen4ViewerSettings>({
  accentMode: oneOf(['cyan', 'monochrome'], defaultQwen4ViewerSettings.accentMode),
  defaultFocus: oneOf(qwen4ViewerFocusIds, defaultQwen4ViewerSettings.defaultFocus),
  widthPx: (value) => clamp(Math.round(numberOf(value) ?? defaultQwen4ViewerSettings.widthPx), 380, 920),
})

/** What the model does at one moment. `seq` rises with every frame. */
export interface Qwen4TelemetryFrame {
  schemaVersion: 1
  seq: number
  timestampMs: number
  /** Empty when there is none, as the turn. */
  conversationId: string
  turnId: string
  modelId: string
  phase: 'idle' | 'booting' | 'prefill' | 'reasoning' | 'tool_call' | 'streaming' | 'verifying' | 'error'
  /** Which kind of output is growing. */
  activeChannel: 'none' | 'thinking' | 'text' | 'tool_xml'
  serverState: 'idle' | 'starting' | 'ready' | 'failed'
  hardware: Qwen4TelemetryHardware
  metrics: Qwen4TelemetryMetrics
  /** The rest is there when another machine does the work. */
  inferenceLocation?: 'local' | 'remote_tailnet' | 'remote_relay' | 'cloud_e2ee_tunnel' | 'cloud_https_pinned'
  inferenceHostId?: string
  inferenceHostLabel?: string
  inferenceBackend?: 'metal' | 'cuda'
  inferenceGpuName?: string
  /** The host promises to keep nothing. */
  inferenceZdr?: boolean
  inferenceAttestationKind?: 'none' | 'tdx' | 'sev_snp' | 'nvidia_cc'
  networkRttMs?: number
  remoteQueuePosition?: number
  executionHostLabel?: string
}

export interface Qwen4TelemetryHardware {
  backend: 'metal' | 'cuda' | 'web' | 'none'
  deviceName: string
  quantization: string
  gpuResidentMb: number
  pleMmapMb: number
  pleGpuVramMb: 0
  gdnStateMb: number
  contextMaxTokens: number
}

export interface Qwen4TelemetryMetrics {
  decodeTokPerSec: number
  ttftMs: number
  prefillMs: number
  decodeMs: number
  elapsedMs: number
  promptTokens: number
  cachedTokens: number
  /** From 0 to 1. */
  cacheHitRate: number
  completionTokens: number
  reasoningTokens: number
  qsaActiveBlocks: number
  qsaBudgetTokens: number
  qsaSparsityPct: number
  pleLookups: number
  pleStreamedKb: number
  activeRoutedExperts: number
  sharedExperts: number
  activeWeightsGb: number
  mtpEnabled: boolean
  mtpActive: boolean
  draftK: number
  avgAccept: number
  speculativeSpeedup: number
  visionReady: boolean
  visionTokens: number
  imageCount: number
  toolCallCount: number
  activeToolName: string | null
  latestTokenPreview: string
  costUsd: 0
}

/** The counters of a turn as they come: fractions, gaps and negative values included. */
export interface InferenceCounters {
  promptTokens: number
  cachedTokens: number
  completionTokens: number
  reasoningTokens: number
  ttftMs: number
  mtpEnabled: boolean
  mtpActive: boolean
  visionReady: boolean
  decodeTokPerSec?: number
  prefillMs?: number
  decodeMs?: number
  elapsedMs?: number
  draftK?: number
  avgAccept?: number
  visionTokens?: number
  imageCount?: number
  toolCallCount?: number
  activeToolName?: string | null
  latestTokenPreview?: string
}

const TOKENS_PER_IMAGE = 256

/** The figures of a frame: counters made sound, and what the model's build makes of them. */
export function normalizeInferenceTelemetry(counters: InferenceCounters): Qwen4TelemetryMetrics {
  const card = qwen4ModelCard
  const promptTokens = count(counters.promptTokens)
  const cachedTokens = Math.min(promptTokens, count(counters.cachedTokens))
  const completionTokens = count(counters.completionTokens)
  const totalTokens = promptTokens + completionTokens
  const prefillMs = count(counters.prefillMs ?? counters.ttftMs)
  const decodeMs = count(counters.decodeMs)
  const imageCount = count(counters.imageCount)
  const draftK = counters.mtpActive ? clamp(Math.round(counters.draftK ?? card.defaultDraftK), 1, card.maxDraftK) : 0
  const avgAccept = counters.mtpActive ? clamp(rounded(finite(counters.avgAccept), 3), 0, draftK) : 0

  return {
    decodeTokPerSec: Math.max(0, rounded(finite(counters.decodeTokPerSec), 1)),
    ttftMs: count(counters.ttftMs),
    prefillMs,
    decodeMs,
    elapsedMs: count(counters.elapsedMs ?? prefillMs + decodeMs),
    promptTokens,
    cachedTokens,
    cacheHitRate: promptTokens > 0 ? rounded(cachedTokens / promptTokens, 4) : 0,
    completionTokens,
    reasoningTokens: Math.min(completionTokens, count(counters.reasoningTokens)),
    qsaActiveBlocks: Math.min(card.topKvBlocks, Math.ceil(totalTokens / card.kPoolBlockTokens)),
    qsaBudgetTokens: Math.min(card.tokenBudget, totalTokens),
    qsaSparsityPct: totalTokens > card.tokenBudget ? rounded((1 - card.tokenBudget / totalTokens) * 100, 2) : 0,
    pleLookups: totalTokens,
    pleStreamedKb: totalTokens * card.pleBytesPerTokenKb,
    activeRoutedExperts: card.activeRoutedExperts,
    sharedExperts: card.sharedExperts,
    activeWeightsGb: card.activeWeightsGbPerToken,
    mtpEnabled: counters.mtpEnabled,
    mtpActive: counters.mtpActive,
    draftK,
    avgAccept,
    speculativeSpeedup: rounded(1 + avgAccept, 2),
    visionReady: counters.visionReady,
    visionTokens: count(counters.visionTokens ?? (counters.visionReady ? imageCount * TOKENS_PER_IMAGE : 0)),
    imageCount,
    toolCallCount: count(counters.toolCallCount),
    activeToolName: counters.activeToolName ?? null,
    latestTokenPreview: (counters.latestTokenPreview ?? '').slice(0, 24),
    costUsd: 0,
  }
}

const finite = (value: number | undefined) => (Number.isFinite(value) ? Number(value) : 0)
const count = (value: number | undefined) => Math.max(0, Math.round(finite(value)))
const clamp = (value: number, lowest: number, highest: number) => Math.min(highest, Math.max(lowest, value))

function rounded(value: number, decimals: number): number {
  const scale = 10 ** decimals
  return Math.round(value * scale) / scale
}
