import path from 'node:path'
import type { LocalModelVariantView } from '#shared/contracts/local-model.ts'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import { findModelVariant, modelFamilyOf } from '../../../models/catalogue/catalogue.ts'
import type { ModelVariant } from '../../../models/catalogue/model-variant.ts'
import type { HardwareSupportVerdict } from '../../../models/hardware/hardware-fit.ts'
import type { QuorlixModelStore, StoredStatus } from '../../../models/store/model-store.ts'
import { estimateModelMemoryFootprint } from '../../fit/model-memory.ts'
import type { QualificationReceipt } from '../../qualification/receipt.ts'
import { shownName } from '../../qwen4/chat-model.ts'
import type { Qwen4LocalPaths } from '../../qwen4/paths.ts'
import { servedQwen4VariantId } from '../active-variants.ts'

export interface VariantFacts {
  readonly prefs: Readonly<DesktopPrefs>
  readonly status: StoredStatus
  /** What the server of Qwen4 has found of the variant, whoever has put it there. */
  readonly servedFile: string | null
  /** Where the store has it, or would have it. */
  readonly weightsPath: string
  /** There is a program that serves such models. */
  readonly hasServer: boolean
  /** Null until somebody has looked at the hardware. */
  readonly verdict: HardwareSupportVerdict | null
  /** What else will be loaded with a Qwen4. */
  readonly companions: { readonly mtpBytes: number; readonly mmprojBytes: number }
  readonly receipt: QualificationReceipt | null
}

/** What people see of a variant in the list of models. */
export function variantView(variant: ModelVariant, facts: VariantFacts): LocalModelVariantView {
  const { hasServer, receipt, servedFile, status, verdict, weightsPath } = facts
  const { id, shortLabel, quantization, fileName, expectedBytes, minRamGB, minVramGB } = variant
  const { isCustom, baseVariantId, requiresHFToken, overlayKind, gpuResidentBytes, pleMmapBytes, shards } = variant
  const { downloadedBytes, error } = status
  const isServed = servedFile !== null
  const isFoundThere = isServed && status.state === 'not_installed'
  // The catalogue doesn't know what a file of the person's own needs.
  const fit = takesAnyModel(variant)
    ? { supported: true, reason: '' }
    : hasServer
      ? (verdict ?? notLookedYet)
      : noServer
  return {
    id,
    name: nameOf(variant, facts),
    shortLabel,
    quantization,
    fileName,
    ...((isServed || status.installed) && { filePath: servedFile ?? weightsPath }),
    expectedBytes,
    minRamGB,
    minVramGB,
    isCustom,
    baseVariantId,
    requiresHFToken,
    overlayKind,
    modelFamily: modelFamilyOf(variant),
    ...(gpuResidentBytes && { gpuResidentBytes }),
    ...(pleMmapBytes && { pleMmapBytes }),
    ...(shards && { shardCount: shards.length }),
    state: status.state,
    installed: status.installed,
    verifyPct: status.verifyPct,
    ...(isFoundThere && { state: 'ready', installed: true, verifyPct: 100 }),
    downloadedBytes,
    totalBytes: expectedBytes,
    error,
    supportedOnHardware: fit.supported,
    hardwareReason: fit.reason,
    ...memoryOf(variant, facts),
    ...(receipt && {
      measuredTokPerSec: receipt.metrics.decodeTokPerSec,
      verifiedTools: receipt.capabilities.toolsVerified,
      verifiedVision: receipt.capabilities.visionVerified,
      qualificationPassed: receipt.mandatoryPassed,
    }),
  }
}

/** What people call the model that the server of Qwen4 loads. */
export function servedModelName(paths: Qwen4LocalPaths, store: QuorlixModelStore): string {
  const variant = findModelVariant(servedQwen4VariantId(paths) ?? '')
  if (!variant?.isCustom) return 'Qwen4 35B-A3B'
  return nameOf(variant, { servedFile: paths.modelPath, status: store.getStatus(variant.id) })
}

/** A file of the person's own is called what they call it. */
function nameOf(variant: ModelVariant, { servedFile, status }: Pick<VariantFacts, 'servedFile' | 'status'>): string {
  const { fileName, isCustom, name } = variant
  const served = servedFile && path.basename(servedFile)
  const own = status.sourceName ?? (served === fileName ? null : served)
  if (isCustom && own) return shownName(own)!
  return takesAnyModel(variant) ? 'Your own model file' : name
}

/** The server of Qwen4 runs every model that chats, and does without a GPU. */
const takesAnyModel = (variant: ModelVariant) => variant.isCustom && modelFamilyOf(variant) === 'qwen4-35b-a3b'

export const noServer = { supported: false, reason: 'quorlix-zuzurav-serve binary not found.' }
const notLookedYet = { supported: false, reason: 'Checking local GPU and memory capabilities…' }

/** With as long conversations as the person wants. */
function memoryOf(variant: ModelVariant, { prefs, verdict, companions }: VariantFacts) {
  const isQwen4 = modelFamilyOf(variant) === 'qwen4-35b-a3b'
  const chosen = isQwen4 ? prefs.localModelQwen4ContextTokens : prefs.localModelContextTokens
  const { totalDeviceGiB, totalHostGiB } = estimateModelMemoryFootprint(
    { ...variant, ...(isQwen4 && companions), architecture: isQwen4 ? 'qwen4exp' : 'zuzurav2_loop' },
    { ctxTokens: chosen || verdict?.recommendedCtx || 32_768 },
  )
  const rounded = (gib: number) => Math.round(gib * 100) / 100
  return { estimatedDeviceGiB: rounded(totalDeviceGiB), estimatedHostGiB: rounded(totalHostGiB) }
}
