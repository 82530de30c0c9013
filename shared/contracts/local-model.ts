import { numberOf, recordOf } from '../json/fields.ts'
import {
  flag,
  list,
  maybeFlag,
  maybeList,
  maybeNumber,
  maybeRecord,
  maybeText,
  number,
  numberOrNull,
  oneOf,
  percentage,
  type Reader,
  recordReader,
  text,
  textOrNull,
} from '../json/readers.ts'
import { type AdapterScorecardSummary, decodeAdapterScorecard } from './adapter-scorecard.ts'
import { decodeSwarmSeedingSnapshot, type SwarmSeedingStatus } from './swarm.ts'

/** Everything that pages know of the models on this machine. Sizes are bytes, percentages run from 0 to 100. */
export interface LocalModelSnapshot {
  hardware: LocalModelHardwareView
  /** The Zuzurav variant that the local server runs. */
  activeVariantId: string
  /** The variant that the person chose; empty when none. */
  selectedVariantId: string
  /** The chosen context size; 0 leaves it to the program. */
  contextTokens: number
  effectiveContextTokens: number
  reasoningEffort: 'low' | 'medium' | 'high'
  /** The server is started and warmed before the first prompt. */
  prewarm: boolean
  /** How people start the program from a command line. */
  startCommand: string
  variants: readonly LocalModelVariantView[]
  download: LocalModelDownloadView
  verifyPct: number
  duzeze: DuzezeView
  server: ZuzuravServerView
  /** Figures of the last local turn. */
  telemetry?: LocalModelTelemetry | null
  logPath: string
  modelsRootDir: string
  hfTokenConfigured: boolean
  bootstrap?: BootstrapUpgradeState
  rollbackNotice?: RollbackNotice | null
  qwen4?: Qwen4LocalView
  swarmSeeding?: SwarmSeedingStatus
}

export type LocalModelFamily = 'zuzurav-2-mini' | 'qwen4-35b-a3b'
export type LocalModelBackend = 'metal' | 'cuda' | 'none'
export type ModelInstallState = 'not_installed' | 'downloading' | 'paused' | 'verifying' | 'ready' | 'error'
export type ModelServerState = 'idle' | 'starting' | 'ready' | 'failed'

export interface LocalModelHardwareView {
  probed: boolean
  supported: boolean
  /** `LM_HW_OK` or why not. */
  verdict: string
  /** The verdict in words, for the person. */
  reason: string
  backend: LocalModelBackend
  deviceName: string
  /** The GPU uses the machine's own memory. */
  unifiedMemory: boolean
  systemRamGB: number
  gpuVramTotalGB: number
  appleFamily: number
  /** CUDA compute capability. */
  smMajor: number
  smMinor: number
  recommendedCtx: number
  recommendedVariantId: string
  freeDiskBytes: number
  /** The server program was found. */
  binaryAvailable: boolean
  probeError: string | null
  schemaVersion?: number
  driverVersion?: string | null
  cudaDriverFloorOk?: boolean
  /** Another program holds the GPU's memory for now. */
  temporarilyBlocked?: boolean
  usableDeviceBytes?: number
  /** GPU memory that is left to the screen. */
  displayMarginBytes?: number
  diagnosticCode?: string | null
  gpuVramFreeMB?: number
  devices?: readonly LocalGpuDevice[]
}

export interface LocalGpuDevice {
  index: number
  vendor: 'apple' | 'nvidia' | 'amd' | 'intel' | 'unknown'
  name: string
  pciDeviceId?: string
  memoryType: 'discrete' | 'unified' | 'none'
  vramTotalMB: number
  vramFreeMB: number
  vramUsedByOthersMB: number
  contentionWarning: boolean
  smMajor: number
  smMinor: number
  appleFamily: number
  integratedIgpu: boolean
  interconnectRank: number
  supportedByEngine: boolean
  diagnosticCode: string | null
}

/** One model file of the catalogue and how far it is on this machine. */
export interface LocalModelVariantView {
  id: string
  name: string
  shortLabel: string
  quantization: string
  fileName: string
  /** Its first file, once it's here. */
  filePath?: string
  /** The page that publishes the file. */
  sourceUrl?: string
  expectedBytes: number
  minRamGB: number
  minVramGB: number
  isCustom: boolean
  /** The variant that an overlay lies on. */
  baseVariantId: string | null
  requiresHFToken: boolean
  overlayKind: 'lora' | 'maple' | null
  modelFamily?: LocalModelFamily
  gpuResidentBytes?: number
  /** The table that stays on disk and is mapped into memory. */
  pleMmapBytes?: number
  shardCount?: number
  state: ModelInstallState
  installed: boolean
  supportedOnHardware: boolean
  hardwareReason: string
  downloadedBytes: number
  totalBytes: number
  verifyPct: number
  error: string | null
  estimatedDeviceGiB?: number
  estimatedHostGiB?: number
  /** The last four come from the variant's qualification on this machine. */
  measuredTokPerSec?: number
  verifiedTools?: boolean
  verifiedVision?: boolean
  qualificationPassed?: boolean
}

/** The running or paused transfer; `variantId` is null when there is none. */
export interface LocalModelDownloadView {
  active: boolean
  variantId: string | null
  phase: 'idle' | 'downloading' | 'verifying' | 'paused'
  downloadedBytes: number
  totalBytes: number
  pct: number
  bytesPerSec: number
  etaSeconds: number | null
  verifyPct: number
  source?: 'swarm' | 'swarm+hf' | 'huggingface' | 'lan'
  connectedPeers?: number
  lanPeers?: number
  seeders?: number
  swarmBytes?: number
  hfBytes?: number
}

/** Nothing is on its way. */
export const noDownload: LocalModelDownloadView = {
  active: false,
  variantId: null,
  phase: 'idle',
  downloadedBytes: 0,
  totalBytes: 0,
  pct: 0,
  bytesPerSec: 0,
  etaSeconds: null,
  verifyPct: 0,
}

/** The draft head that speeds up Zuzurav 2 Mini. */
export interface DuzezeView {
  enabled: boolean
  installed: boolean
  active: boolean
  state: ModelInstallState
  fileName: string
  expectedBytes: number
  downloadedBytes: number
  verifyPct: number
  sha256: string
  description: string
  error: string | null
}

export interface ZuzuravServerView {
  state: ModelServerState
  port: number | null
  baseUrl: string | null
  engine: string | null
  ctx: number | null
  modelId: string | null
  modelFile: string | null
  loraFile: string
  duzezeActive: boolean
  error: string | null
}

/** How one model request went. */
export interface LocalModelTelemetry {
  /** Tokens a second, with one decimal. */
  decodeTokPerSec: number
  promptTokens: number
  /** Prompt tokens that the server still had; never more than `promptTokens` when that is known. */
  cachedTokens: number
  /** 0 to 1, with four decimals. */
  cacheHitRate: number
  completionTokens: number
  reasoningTokens: number
  /** Time to the first token. */
  prefillMs: number
  /** From the first token to the last, at least 1. */
  decodeMs: number
  /** The whole request, at least 1. */
  elapsedMs: number
  /** Speculative decoding was at work. */
  duzezeActive: boolean
  costUsd: number
  /** When the record was made, in epoch milliseconds. */
  atMs: number
}

/** A small model serves first while the right one is on its way. */
export interface BootstrapUpgradeState {
  enabled: boolean
  phase:
    | 'idle'
    | 'downloading_starter'
    | 'serving_starter_downloading_target'
    | 'awaiting_turn_settle'
    | 'swapping_to_target'
    | 'ready'
    | 'failed'
  starterVariantId: string | null
  targetVariantId: string | null
  statusText: string | null
  error: string | null
}

/** A new variant didn't work, so the last good one is back. */
export interface RollbackNotice {
  failedVariantId: string
  restoredVariantId: string
  reason: string
  atMs: number
}

export interface Qwen4LocalView {
  supported: boolean
  binaryAvailable: boolean
  /** What people call the model that its server loads. */
  modelName: string
  activeVariantId: string
  selectedVariantId: string
  contextTokens: number
  recommendedCtx: number
  maxContextTokens: number
  effectiveContextTokens: number
  installed: boolean
  /** Drafts tokens ahead. */
  mtp: CompanionStatusView
  /** Lets the model see images. */
  mmproj: CompanionStatusView
  server: Qwen4ServerSnapshot
  /** Agent Tavik thinks on another computer. */
  isElsewhere: boolean
}

/**
 * Agent Tavik has a model to think with: one that can run here, a server of the person's own, or another of their
 * computers. None has to answer at this moment. Before the hardware is known nothing speaks against a model.
 */
export function hasAgentModel({ hardware, qwen4 }: Pick<LocalModelSnapshot, 'hardware' | 'qwen4'>): boolean {
  if (!qwen4) return false
  if (qwen4.isElsewhere || qwen4.server.baseUrl) return true
  return qwen4.installed && (qwen4.supported || hardware.temporarilyBlocked === true || !hardware.probed)
}

/** Why a server didn't start that lacks its packages. */
export const MODEL_SERVER_MISSING =
  'The model server is missing. Start the program again with a network: that installs it.'

/** How it begins why a server didn't start that needs another file, or a smaller model. */
export const modelFaults = {
  incomplete: 'The model file is incomplete',
  unknown: "The program can't run this kind of model",
  unreadable: 'Agent Tavik local weights could not be loaded',
  tooLarge: 'Too little memory for this model',
} as const

/** Begins why a turn failed that had no model on this machine to answer it. */
export const NO_LOCAL_MODEL = 'No local model'

export type Qwen4CompanionId = 'qwen4-mtp-q4km' | 'qwen4-mmproj-bf16'

/** A file that adds an ability to a model. */
export interface CompanionStatusView extends DuzezeView {
  id: Qwen4CompanionId
  name: string
}

export interface Qwen4ServerSnapshot {
  state: ModelServerState
  port: number | null
  /** Of one that doesn't run it tells where the person's own should answer. */
  baseUrl: string | null
  engine: string | null
  ctx: number | null
  modelFile: string | null
  mtpActive: boolean
  visionReady: boolean
  /** False when another model answers in its place. */
  isQwen4: boolean
  /** False for a model that can only talk. */
  takesTools: boolean
  chatTemplateFile?: string | null
  activeLoraPath?: string | null
  activeSurgicalScorecard?: AdapterScorecardSummary | null
  /** What the server does while it starts, in words. */
  startupPhase?: string | null
  startupDetail?: string | null
  error: string | null
}

/**
 * Reads the snapshot of the models on this machine, which the host pushes and puts into its answers, there under
 * `snapshot`. Null when the value holds none.
 */
export function decodeLocalModelSnapshot(value: unknown): LocalModelSnapshot | null {
  const answer = recordOf(value)
  const told = recordOf(answer?.snapshot) ?? answer
  if (!recordOf(told?.hardware) || !Array.isArray(told?.variants)) return null
  const snapshot = readSnapshot(told)
  const usual = snapshot.variants[0]?.id ?? 'zuzurav-2-mini'
  return {
    ...snapshot,
    activeVariantId: snapshot.activeVariantId || usual,
    hardware: {
      ...snapshot.hardware,
      recommendedVariantId: snapshot.hardware.recommendedVariantId || usual,
    },
    ...(recordOf(told.swarmSeeding) && {
      swarmSeeding: decodeSwarmSeedingSnapshot(told.swarmSeeding, snapshot.download, snapshot.variants),
    }),
  }
}

const installState = oneOf(['not_installed', 'downloading', 'paused', 'verifying', 'ready', 'error'], 'not_installed')
const serverState = oneOf(['idle', 'starting', 'ready', 'failed'], 'idle')

const positive: Reader<number | undefined> = (value) => {
  const told = numberOf(value)
  return told !== undefined && told > 0 ? told : undefined
}

const readDevice = recordReader<LocalGpuDevice>({
  index: number(),
  vendor: oneOf(['apple', 'nvidia', 'amd', 'intel', 'unknown'], 'unknown'),
  name: text(),
  pciDeviceId: maybeText,
  memoryType: oneOf(['discrete', 'unified', 'none'], 'none'),
  vramTotalMB: number(),
  vramFreeMB: number(),
  vramUsedByOthersMB: number(),
  contentionWarning: flag(),
  smMajor: number(),
  smMinor: number(),
  appleFamily: number(),
  integratedIgpu: flag(),
  interconnectRank: number(),
  supportedByEngine: flag(true),
  diagnosticCode: textOrNull,
})

const readHardware = recordReader<LocalModelHardwareView>({
  probed: flag(true),
  supported: flag(),
  verdict: text('LM_HW_NO_GPU'),
  reason: text(),
  backend: oneOf(['metal', 'cuda', 'none'], 'none'),
  deviceName: text(),
  unifiedMemory: flag(),
  systemRamGB: number(),
  gpuVramTotalGB: number(),
  appleFamily: number(),
  smMajor: number(),
  smMinor: number(),
  recommendedCtx: number(32_768),
  recommendedVariantId: text(),
  freeDiskBytes: number(),
  binaryAvailable: flag(true),
  probeError: textOrNull,
  schemaVersion: maybeNumber,
  driverVersion: textOrNull,
  cudaDriverFloorOk: maybeFlag,
  temporarilyBlocked: maybeFlag,
  usableDeviceBytes: maybeNumber,
  displayMarginBytes: maybeNumber,
  diagnosticCode: textOrNull,
  gpuVramFreeMB: maybeNumber,
  devices: maybeList(maybeRecord(readDevice)),
})

const readVariantFields = recordReader<LocalModelVariantView>({
  id: text(),
  name: text(),
  shortLabel: text(),
  quantization: text(),
  fileName: text(),
  filePath: maybeText,
  sourceUrl: maybeText,
  expectedBytes: number(),
  minRamGB: number(12),
  minVramGB: number(8),
  isCustom: flag(),
  baseVariantId: textOrNull,
  requiresHFToken: flag(),
  overlayKind: (value) => (value === 'lora' || value === 'maple' ? value : null),
  modelFamily: oneOf(['zuzurav-2-mini', 'qwen4-35b-a3b'], 'zuzurav-2-mini'),
  gpuResidentBytes: positive,
  pleMmapBytes: positive,
  shardCount: (value) => (Number(positive(value)) > 1 ? Math.trunc(Number(value)) : undefined),
  state: installState,
  installed: flag(),
  supportedOnHardware: flag(true),
  hardwareReason: text(),
  downloadedBytes: number(),
  totalBytes: number(),
  verifyPct: number(),
  error: textOrNull,
  estimatedDeviceGiB: maybeNumber,
  estimatedHostGiB: maybeNumber,
  measuredTokPerSec: positive,
  verifiedTools: maybeFlag,
  verifiedVision: maybeFlag,
  qualificationPassed: maybeFlag,
})

function readVariant(told: unknown): LocalModelVariantView | null {
  const variant = readVariantFields(told)
  if (!variant.id) return null
  return {
    ...variant,
    shortLabel: variant.shortLabel || variant.name,
    modelFamily: variant.id.startsWith('qwen4-') ? 'qwen4-35b-a3b' : variant.modelFamily,
  }
}

const readDownload = recordReader<LocalModelDownloadView>({
  active: flag(),
  variantId: textOrNull,
  phase: oneOf(['idle', 'downloading', 'verifying', 'paused'], 'idle'),
  downloadedBytes: number(),
  totalBytes: number(),
  pct: percentage,
  bytesPerSec: number(),
  etaSeconds: (value) => {
    const seconds = numberOf(value)
    return seconds === undefined ? null : Math.max(0, Math.round(seconds))
  },
  verifyPct: percentage,
  source: (value) => (['swarm', 'swarm+hf', 'huggingface', 'lan'] as const).find((known) => known === value),
  connectedPeers: maybeNumber,
  lanPeers: maybeNumber,
  seeders: maybeNumber,
  swarmBytes: maybeNumber,
  hfBytes: maybeNumber,
})

const readDuzeze = recordReader<DuzezeView>({
  enabled: flag(true),
  installed: flag(),
  active: flag(),
  state: installState,
  fileName: text('mtp.safetensors'),
  expectedBytes: number(635_801_416),
  downloadedBytes: number(),
  verifyPct: percentage,
  sha256: text(),
  description: text('Optional DUzeze MTP speculative draft head for Zuzurav 2 Mini'),
  error: textOrNull,
})

const readServer = recordReader<ZuzuravServerView>({
  state: serverState,
  port: numberOrNull,
  baseUrl: textOrNull,
  engine: textOrNull,
  ctx: numberOrNull,
  modelId: textOrNull,
  modelFile: textOrNull,
  loraFile: text(),
  duzezeActive: flag(),
  error: textOrNull,
})

const readTelemetry = recordReader<LocalModelTelemetry>({
  decodeTokPerSec: number(),
  promptTokens: number(),
  cachedTokens: number(),
  cacheHitRate: (value) => percentage(Number(numberOf(value) ?? 0) * 100) / 100,
  completionTokens: number(),
  reasoningTokens: number(),
  prefillMs: number(),
  decodeMs: number(),
  elapsedMs: number(),
  duzezeActive: flag(),
  costUsd: () => 0,
  atMs: number(),
})

const readBootstrap = recordReader<BootstrapUpgradeState>({
  enabled: flag(true),
  phase: oneOf(
    [
      'idle',
      'downloading_starter',
      'serving_starter_downloading_target',
      'awaiting_turn_settle',
      'swapping_to_target',
      'ready',
      'failed',
    ],
    'idle',
  ),
  starterVariantId: textOrNull,
  targetVariantId: textOrNull,
  statusText: textOrNull,
  error: textOrNull,
})

const readRollback = recordReader<RollbackNotice>({
  failedVariantId: text(),
  restoredVariantId: text(),
  reason: text(),
  atMs: number(),
})

const readQwen4Server = recordReader<Qwen4ServerSnapshot>({
  state: serverState,
  port: numberOrNull,
  baseUrl: textOrNull,
  engine: textOrNull,
  ctx: numberOrNull,
  modelFile: textOrNull,
  mtpActive: flag(),
  visionReady: flag(),
  isQwen4: flag(true),
  takesTools: flag(true),
  chatTemplateFile: textOrNull,
  activeLoraPath: textOrNull,
  activeSurgicalScorecard: (value) => decodeAdapterScorecard(value) ?? null,
  startupPhase: textOrNull,
  startupDetail: textOrNull,
  error: textOrNull,
})

const companionReader = (id: Qwen4CompanionId) =>
  recordReader<CompanionStatusView>({
    id: () => id,
    name: text(),
    enabled: flag(true),
    installed: flag(),
    active: flag(),
    state: installState,
    fileName: text(),
    expectedBytes: number(),
    downloadedBytes: number(),
    verifyPct: percentage,
    sha256: text(),
    description: text(),
    error: textOrNull,
  })

const readQwen4 = recordReader<Qwen4LocalView>({
  supported: flag(),
  binaryAvailable: flag(true),
  modelName: text('Qwen4 35B-A3B'),
  activeVariantId: text('qwen4-35b-a3b-q4km'),
  selectedVariantId: text(),
  contextTokens: number(),
  recommendedCtx: number(32_768),
  maxContextTokens: number(65_536),
  effectiveContextTokens: number(32_768),
  installed: flag(),
  mtp: companionReader('qwen4-mtp-q4km'),
  mmproj: companionReader('qwen4-mmproj-bf16'),
  server: readQwen4Server,
  isElsewhere: flag(),
})

const readSnapshot = recordReader<LocalModelSnapshot>({
  hardware: readHardware,
  activeVariantId: text(),
  selectedVariantId: text(),
  contextTokens: number(),
  effectiveContextTokens: number(32_768),
  reasoningEffort: oneOf(['low', 'medium', 'high'], 'medium'),
  prewarm: flag(true),
  startCommand: text('npm start'),
  variants: list(readVariant),
  download: readDownload,
  verifyPct: percentage,
  duzeze: readDuzeze,
  server: readServer,
  telemetry: (value) => maybeRecord(readTelemetry)(value) ?? null,
  logPath: text(),
  modelsRootDir: text(),
  hfTokenConfigured: flag(),
  bootstrap: maybeRecord(readBootstrap),
  rollbackNotice: (value) => maybeRecord(readRollback)(value) ?? null,
  qwen4: maybeRecord(readQwen4),
  swarmSeeding: () => undefined,
})
