/*
 * Turns whatever the host sent about local models into a typed snapshot. Each part has a table
 * with one reader for each field, and a reader puts a fallback in place of a value that it can't
 * use, so one bad field doesn't cost the rest. `decodeLocalModelSnapshot` finds the record, lets
 * `readSnapshot` run the nested tables, and then fills in what depends on several parts at once.
 * The tables are constants that are built when the module loads, so a table must stand below those
 * that it uses.
 */
import type {
  BootstrapUpgradeState,
  CompanionStatusView,
  DuzezeView,
  LocalGpuDevice,
  LocalModelDownloadView,
  LocalModelHardwareView,
  LocalModelSnapshot,
  LocalModelTelemetry,
  LocalModelVariantView,
  Qwen4CompanionId,
  Qwen4LocalView,
  Qwen4ServerView,
  RollbackNotice,
  ZuzuravServerView,
} from '#shared/contracts/local-model.ts'
import { numberOf, recordOf } from '#shared/json/fields.ts'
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
} from '../../base/readers.ts'
import { decodeSwarmSeeding } from './decode-swarm.ts'

/**
 * Reads the snapshot of the models on this machine, which the host pushes and puts into its answers, there under
 * `snapshot`. Null when the value holds none.
 */
export function decodeLocalModelSnapshot(value: unknown): LocalModelSnapshot | null {
  const answer = recordOf(value)
  // An answer holds the snapshot under `snapshot`, a push is the snapshot itself.
  const told = recordOf(answer?.snapshot) ?? answer
  // These two tell a snapshot from any other record. An empty `hardware` record is enough, but `{
  // hardware: {} }` without a list of variants gives null.
  if (!recordOf(told?.hardware) || !Array.isArray(told?.variants)) return null
  const snapshot = readSnapshot(told)
  // The first variant that `readVariant` kept, so entries without an id don't count. It only fills
  // an empty id: one that is told but matches no listed variant stays as it is.
  const usual = snapshot.variants[0]?.id ?? 'zuzurav-2-mini'
  return {
    ...snapshot,
    activeVariantId: snapshot.activeVariantId || usual,
    hardware: {
      ...snapshot.hardware,
      recommendedVariantId: snapshot.hardware.recommendedVariantId || usual,
    },
    ...(recordOf(told.swarmSeeding) && {
      swarmSeeding: decodeSwarmSeeding(told.swarmSeeding, snapshot.download, snapshot.variants),
    }),
  }
}

/**
 * Shared by variants, the draft head and the companions. A word that isn't listed, such as `lost`,
 * counts as not installed.
 */
const installState = oneOf(['not_installed', 'downloading', 'paused', 'verifying', 'ready', 'error'], 'not_installed')
/**
 * Shared by both servers; an unknown state is read as idle.
 */
const serverState = oneOf(['idle', 'starting', 'ready', 'failed'], 'idle')

/**
 * Zero, negative and missing numbers all become undefined, so that an unknown size or speed isn't
 * shown as a measured 0.
 */
const positive: Reader<number | undefined> = (value) => {
  const told = numberOf(value)
  return told !== undefined && told > 0 ? told : undefined
}

/**
 * A device counts as supported by the engine unless the host says otherwise, whereas the warnings
 * and `integratedIgpu` must be told to be true.
 */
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

/**
 * An empty record reads as unsupported hardware with the verdict `LM_HW_NO_GPU`, but as probed and
 * with the binary in place. The fields with a `maybe` reader stay undefined when they aren't told,
 * which keeps unknown apart from false or 0.
 */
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

/**
 * A fallback for a number also replaces a told 0: `minRamGB: 0` is read as 12. The id has no
 * usable fallback, and `readVariant` relies on it being empty when it is missing.
 */
const readVariantFields = recordReader<LocalModelVariantView>({
  id: text(),
  name: text(),
  shortLabel: text(),
  quantization: text(),
  fileName: text(),
  expectedBytes: number(),
  minRamGB: number(12),
  minVramGB: number(8),
  isCustom: flag(),
  baseVariantId: textOrNull,
  requiresHFToken: flag(),
  // Null stands for no overlay as well as for a kind that isn't known here.
  overlayKind: (value) => (value === 'lora' || value === 'maple' ? value : null),
  modelFamily: oneOf(['zuzurav-2-mini', 'qwen4-35b-a3b'], 'zuzurav-2-mini'),
  gpuResidentBytes: positive,
  pleMmapBytes: positive,
  // Only a model in several files has a count. `Number(undefined)` is NaN, which isn't greater
  // than 1, so missing, 0 and 1 all give undefined, while 2.9 is cut to 2.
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

/**
 * Null makes the list drop the entry, since nothing could refer to a variant without an id. The id
 * also outranks the told family: `qwen4-x` belongs to `qwen4-35b-a3b` even when the host names
 * another family or none.
 */
function readVariant(told: unknown): LocalModelVariantView | null {
  const variant = readVariantFields(told)
  if (!variant.id) return null
  return {
    ...variant,
    shortLabel: variant.shortLabel || variant.name,
    modelFamily: variant.id.startsWith('qwen4-') ? 'qwen4-35b-a3b' : variant.modelFamily,
  }
}

/**
 * A missing download is still read as a record, with the phase `idle`. Percentages are held to 100
 * at most, so 120 becomes 100.
 */
const readDownload = recordReader<LocalModelDownloadView>({
  active: flag(),
  variantId: textOrNull,
  phase: oneOf(['idle', 'downloading', 'verifying', 'paused'], 'idle'),
  downloadedBytes: number(),
  totalBytes: number(),
  pct: percentage,
  bytesPerSec: number(),
  // Whole seconds and never below zero: 12.6 gives 13 and -3 gives 0. Null means that no estimate
  // was told, which differs from 0.
  etaSeconds: (value) => {
    const seconds = numberOf(value)
    return seconds === undefined ? null : Math.max(0, Math.round(seconds))
  },
  verifyPct: percentage,
  // There is no fallback as with `oneOf`: an unknown source stays undefined instead of being taken
  // for one of the four.
  source: (value) => (['swarm', 'swarm+hf', 'huggingface', 'lan'] as const).find((known) => known === value),
  connectedPeers: maybeNumber,
  lanPeers: maybeNumber,
  seeders: maybeNumber,
  swarmBytes: maybeNumber,
  hfBytes: maybeNumber,
})

/**
 * The file name, size and description have fallbacks, so the draft head can be described and
 * offered before the host has told of it.
 */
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
  // The rate is a share from 0 to 1, and `percentage` works on a scale to 100. So 1.2 goes in as
  // 120, comes out as 100 and ends as 1; a missing rate ends as 0.
  cacheHitRate: (value) => percentage(Number(numberOf(value) ?? 0) * 100) / 100,
  completionTokens: number(),
  reasoningTokens: number(),
  prefillMs: number(),
  decodeMs: number(),
  elapsedMs: number(),
  duzezeActive: flag(),
  // Whatever the host tells, a run on this machine is counted as free.
  costUsd: () => 0,
  atMs: number(),
})

/**
 * A phase that isn't listed falls back to `idle`, so a new phase of the host must be added here
 * before it can be shown.
 */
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

/**
 * `activeSurgicalScorecard` is taken out of the type because this table has no reader for it.
 */
const readQwen4Server = recordReader<Omit<Qwen4ServerView, 'activeSurgicalScorecard'>>({
  state: serverState,
  port: numberOrNull,
  baseUrl: textOrNull,
  engine: textOrNull,
  ctx: numberOrNull,
  modelFile: textOrNull,
  mtpActive: flag(),
  visionReady: flag(),
  chatTemplateFile: textOrNull,
  activeLoraPath: textOrNull,
  startupPhase: textOrNull,
  startupDetail: textOrNull,
  error: textOrNull,
})

const companionReader = (id: Qwen4CompanionId) =>
  recordReader<CompanionStatusView>({
    // The id comes from the caller and not from the host, so the record under `mtp` can't pass for
    // the other companion.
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

/**
 * The server and both companions are read without `maybeRecord`: when they are missing, their
 * readers still give records made of fallbacks, and whoever uses them needs no check.
 */
const readQwen4 = recordReader<Qwen4LocalView>({
  supported: flag(),
  binaryAvailable: flag(true),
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
})

/**
 * Stands last because it uses the tables above while the module loads. `bootstrap` and `qwen4` may
 * be undefined; the other nested records are there in every snapshot.
 */
const readSnapshot = recordReader<LocalModelSnapshot>({
  hardware: readHardware,
  activeVariantId: text(),
  selectedVariantId: text(),
  contextTokens: number(),
  effectiveContextTokens: number(32_768),
  reasoningEffort: oneOf(['low', 'medium', 'high'], 'medium'),
  prewarm: flag(true),
  variants: list(readVariant),
  download: readDownload,
  verifyPct: percentage,
  duzeze: readDuzeze,
  server: readServer,
  // Null, not undefined, when no telemetry was told.
  telemetry: (value) => maybeRecord(readTelemetry)(value) ?? null,
  logPath: text(),
  modelsRootDir: text(),
  hfTokenConfigured: flag(),
  bootstrap: maybeRecord(readBootstrap),
  rollbackNotice: (value) => maybeRecord(readRollback)(value) ?? null,
  qwen4: maybeRecord(readQwen4),
  // Left empty on purpose: `decodeLocalModelSnapshot` fills it afterwards, as decoding it needs
  // the finished download and variants.
  swarmSeeding: () => undefined,
})
