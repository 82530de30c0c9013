/*
 * Decides whether a computer can run a model, and words the answer for the person. The report is
 * first turned into a memory budget and the variant into its needs; both travel together as one
 * case through the branch for the platform and GPU. A branch that refuses returns little more than
 * a code and a reason, and cautious defaults fill in the rest. A branch that accepts first has the
 * context length and, for Qwen4, the memory estimate worked out. Order matters: lasting obstacles
 * are ruled out before memory that other programs hold is blamed.
 */
import type { LocalGpuDevice } from '#shared/contracts/local-model.ts'
import { modelFamilyOf } from '../catalogue/catalogue.ts'
import type { ModelVariant } from '../catalogue/model-variant.ts'
import {
  type MachineMemory,
  recommendQwen4ContextTokens,
  recommendZuzuravContextTokens,
} from '../catalogue/recommend.ts'
import { computeDeviceBudget, type DeviceBudget, primaryNvidia, sharedWorkingSetMB } from './device-budget.ts'
import type { HardwareReport } from './hardware-report.ts'
import { checkNvidiaDriverFloor, outdatedDriver } from './nvidia-driver.ts'
import { estimateQwen4GpuMemory, type KvCacheMode, leftOnDiskBytes, type Qwen4GpuEstimate } from './qwen4-memory.ts'

/** Whether this computer can run a model, and how. */
export interface HardwareSupportVerdict {
  readonly verdict: HardwareVerdictCode
  /**
   * Stays true when other programs hold the memory, so look at `temporarilyBlocked` too before
   * starting a model.
   */
  readonly supported: boolean
  /** It could, but other programs use the memory that it needs. */
  readonly temporarilyBlocked: boolean
  /** How long conversations should be, in tokens. */
  readonly recommendedCtx: number
  /** For the person. */
  readonly reason: string
  readonly usableDeviceBytes: number
  readonly displayMarginBytes: number
  /** What is wrong with the GPU or its driver. */
  readonly diagnosticCode: string | null
  /**
   * The variant's own size, without the part of Qwen4 that can stay on disk being taken off. Left
   * out when no size is known.
   */
  readonly gpuWorkingSetBytes?: number
  readonly pleMmapBytes?: number
  /** For Qwen4, how the GPU's memory will be used. */
  readonly kvCacheMode?: KvCacheMode
  /**
   * Depends on `recommendedCtx`, as the estimate is made for that length.
   */
  readonly estimatedTotalGpuBytes?: number
}

/**
 * Two codes cover more than they say: LM_HW_LOW_RAM_MAC is also given when the Metal working set
 * is too small, and LM_HW_LOW_VRAM_CUDA when the host has too little memory for the PLE tables.
 */
export type HardwareVerdictCode =
  | 'LM_HW_OK'
  | 'LM_HW_INTEL_MAC'
  | 'LM_HW_LOW_RAM_MAC'
  | 'LM_HW_NO_GPU'
  | 'LM_HW_LOW_VRAM_CUDA'
  | 'LM_HW_VRAM_CONTENTION'
  | 'LM_HW_DRIVER_TOO_OLD'
  | 'LM_HW_UNSUPPORTED_GPU_VENDOR'

/** What counts of a variant. What is missing is as in the usual variant of its family. */
export type FittedVariant = Partial<
  Pick<
    ModelVariant,
    'id' | 'modelFamily' | 'name' | 'minRamGB' | 'minVramGB' | 'gpuResidentBytes' | 'expectedBytes' | 'pleMmapBytes'
  >
>

const GiB = 1024 ** 3
/**
 * Reported with a refusal, where no length is worked out.
 */
const unsupportedCtx = 8192

/** Without a variant it's about Zuzurav 2 Mini. */
export function checkModelHardwareSupport(report: HardwareReport, variant: FittedVariant = {}): HardwareSupportVerdict {
  const budget = computeDeviceBudget(report)
  // `||` rather than `??`, so that a resident size of 0 also falls back to the expected size.
  const gpuWorkingSetBytes = variant.gpuResidentBytes || variant.expectedBytes
  // The judgement has to be spread last: its fields replace the defaults, and a branch that says
  // nothing of `supported` leaves it false.
  return {
    supported: false,
    temporarilyBlocked: false,
    recommendedCtx: unsupportedCtx,
    diagnosticCode: null,
    usableDeviceBytes: budget.usableDeviceBytes,
    displayMarginBytes: budget.displayMarginBytes,
    ...(gpuWorkingSetBytes && { gpuWorkingSetBytes }),
    ...(variant.pleMmapBytes && { pleMmapBytes: variant.pleMmapBytes }),
    ...judge({ report, budget, ...needsOf(variant) }),
  }
}

interface Needs {
  readonly isQwen4: boolean
  readonly model: string
  readonly minRamGB: number
  readonly minVramGB: number
  /** 0 when it isn't known, as the next. */
  readonly residentBytes: number
  readonly pleBytes: number
  readonly variant: FittedVariant
}

/**
 * A missing size becomes 0, which passes the comparisons of bytes. Such a variant is then judged
 * by its minimum GB alone.
 */
function needsOf(variant: FittedVariant): Needs {
  const isQwen4 = modelFamilyOf(variant) === 'qwen4-35b-a3b'
  return {
    isQwen4,
    model: variant.name ?? (isQwen4 ? 'Qwen4 35B-A3B' : 'Zuzurav 2 Mini'),
    minRamGB: variant.minRamGB ?? (isQwen4 ? 24 : 12),
    minVramGB: variant.minVramGB ?? (isQwen4 ? 16 : 8),
    residentBytes: variant.gpuResidentBytes ?? 0,
    pleBytes: variant.pleMmapBytes ?? 0,
    variant,
  }
}

interface Case extends Needs {
  readonly report: HardwareReport
  readonly budget: DeviceBudget
}

/**
 * The verdict and reason are required; anything else given here overrides a default.
 */
type Judgement = Pick<HardwareSupportVerdict, 'verdict' | 'reason'> & Partial<HardwareSupportVerdict>

function judge(fit: Case): Judgement {
  const { platform, arch, backend } = fit.report
  if (platform === 'darwin') return arch === 'arm64' ? judgeMac(fit) : intelMac(fit)
  // Comes before the look at the backend, so that an NVIDIA card whose old driver keeps CUDA from
  // being found gets advice about the driver and not that there is no GPU.
  const outdated = judgeDriver(fit)
  if (outdated) return outdated
  if (backend !== 'cuda') return noUsableGpu(fit)
  return fit.budget.isUnifiedCuda ? judgeUnifiedCuda(fit) : judgeCard(fit)
}

const intelMac = ({ model }: Case): Judgement => ({
  verdict: 'LM_HW_INTEL_MAC',
  reason: `${model} requires Apple Silicon (M-series) with Metal; Intel Macs are not supported.`,
})

function judgeMac(fit: Case): Judgement {
  const { report, model, minRamGB, residentBytes, pleBytes } = fit
  const { systemRamGB, workingSetMB } = report
  const verdict = 'LM_HW_LOW_RAM_MAC'
  // Whole GB are compared: a variant that needs 36 is refused on a Mac with 32, before its size in
  // bytes is looked at.
  if (systemRamGB < minRamGB) {
    const reason = `${model} requires at least ${minRamGB} GB unified memory (detected ${systemRamGB} GB).`
    return { verdict, reason }
  }
  // A working set of 0 means that it isn't known and skips this check. The weights are rounded up
  // to whole MB, so a part of a MB too much is already refused. The PLE tables don't count here.
  if (workingSetMB > 0 && Math.ceil(residentBytes / 1024 ** 2) > workingSetMB) {
    const detected = `${(workingSetMB / 1024).toFixed(1)} GiB Metal working set on ${systemRamGB} GB Mac`
    const reason = `${model} requires ${gib(residentBytes)} GiB Metal GPU working set (detected ${detected}).`
    return { verdict, reason }
  }
  const memory = { unifiedMemory: true, workingSetMB: sharedWorkingSetMB(report) }
  const { estimate, serving } = serve(fit, { backend: 'metal', ramGB: systemRamGB, vramGB: 0, ...memory })
  const tables = `${gib(pleBytes)} GiB PLE mmap (0 MiB PLE VRAM)`
  // Just for Qwen4 with both sizes known; otherwise the sentence ends after the memory.
  const detail =
    estimate && hasParts(fit)
      ? `, ~${estimate.totalGpuGiB.toFixed(1)} GiB wired @ ${kilo(serving)} ${estimate.kvMode} + ${tables}`
      : ''
  return { ...serving, reason: `Apple Silicon Metal ready (${systemRamGB} GB unified memory${detail}).` }
}

function judgeDriver({ report, model }: Case): Judgement | null {
  const { platform, driverVersion, backend, cudaDriverFloorOk, deviceName } = report
  const card = primaryNvidia(report)
  // 0 stands for unknown, hence `||`: the card's own number is used when the report has none.
  const smMajor = report.smMajor || card?.smMajor || 0
  const floor = checkNvidiaDriverFloor({ driverVersion, smMajor, platform })
  // One of three signs is enough: the report's flag, the check made here, or a code that the card
  // already carries.
  const isOutdated = !cudaDriverFloorOk || !floor.ok || Boolean(card?.diagnosticCode)
  // Without any trace of NVIDIA a failed check means nothing, and the computer goes on to be
  // judged by its backend.
  if (!isOutdated || !(backend === 'cuda' || card || driverVersion)) return null
  const gpu = deviceName || card?.name || 'NVIDIA GPU'
  // With driver 560.94 and smMajor 12 the floor is 570, so the text reads "570+ for Blackwell (SM
  // 12.0+)". Other floors give the bare number.
  const wanted = `${floor.minDriverMajor}+${floor.minDriverMajor === 570 ? ' for Blackwell (SM 12.0+)' : ''}`
  return {
    verdict: 'LM_HW_DRIVER_TOO_OLD',
    diagnosticCode: card?.diagnosticCode ?? outdatedDriver(platform),
    reason:
      `${gpu} has NVIDIA driver ${driverVersion ?? 'unknown'}, but ${model} requires driver ${wanted}. ` +
      'Update your NVIDIA driver and re-probe hardware.',
  }
}

/** A computer with one NVIDIA chip for everything. */
function judgeUnifiedCuda(fit: Case): Judgement {
  const { report, budget, model, minVramGB, residentBytes, pleBytes } = fit
  const { systemRamGB } = report
  const workingSetMB = sharedWorkingSetMB(report)
  const vramGB = Math.round(workingSetMB / 1024)
  // Rounded GB are held against the variant's minimum, and exact bytes against the budget. Either
  // shortfall is a refusal; this branch has no verdict for memory that is taken for the moment.
  if (vramGB < minVramGB || residentNeed(fit) > budget.usableDeviceBytes) {
    const detected = `${vramGB} GB working set on ${systemRamGB} GB ${gpuName(report)}`
    return {
      verdict: 'LM_HW_LOW_VRAM_CUDA',
      reason: `${model} requires at least ${neededMemory(fit)} unified CUDA working set (detected ${detected}).`,
    }
  }
  const memory = { backend: 'cuda', ramGB: systemRamGB, vramGB, unifiedMemory: true, workingSetMB } as const
  const detail = hasParts(fit) ? `, ${gib(residentBytes)} GiB GPU + ${gib(pleBytes)} GiB PLE mmap` : ''
  const sizes = `${systemRamGB} GB unified memory, ${vramGB} GB working set${detail}`
  return { ...serve(fit, memory).serving, reason: `NVIDIA CUDA unified memory ready (${gpuName(report)}, ${sizes}).` }
}

function judgeCard(fit: Case): Judgement {
  const { report, budget, model, minVramGB, pleBytes } = fit
  const { systemRamGB, gpuVramTotalGB } = report
  const need = residentNeed(fit)
  // Compares with the cap that leaves contention aside, so a card that is too small is refused for
  // good. Were current use checked first, the person would be told to close programs in vain.
  if (gpuVramTotalGB < minVramGB || need > budget.uncontendedCapBytes) {
    const what = `${neededMemory(fit)} NVIDIA CUDA VRAM for GPU-resident weights`
    return {
      verdict: 'LM_HW_LOW_VRAM_CUDA',
      reason: `${model} requires at least ${what} (detected ${gpuVramTotalGB} GB).`,
    }
  }
  // The tables rounded up to whole GiB, and 4 more: 13.1 GiB give 14 + 4 = 18 GB. Without tables
  // there is no such demand, which is why `pleBytes` is tested too.
  const hostRamGB = Math.ceil(pleBytes / GiB) + 4
  if (pleBytes > 0 && systemRamGB < hostRamGB) {
    const what = `${hostRamGB} GB host RAM to mmap ${gib(pleBytes)} GiB PLE tables alongside CUDA`
    return {
      verdict: 'LM_HW_LOW_VRAM_CUDA',
      reason: `${model} requires at least ${what} (detected ${systemRamGB} GB).`,
    }
  }
  const { estimate, serving } = serve(fit, { backend: 'cuda', ramGB: systemRamGB, vramGB: gpuVramTotalGB })
  // When the size of the weights isn't known, one GiB less than the minimum is asked for, but at
  // least 1: a minimum of 8 GB asks for 7 GiB.
  const neededNow = need || Math.max(1, minVramGB - 1) * GiB
  if (budget.usableDeviceBytes < neededNow) {
    // The code has to come after the spread, which brings LM_HW_OK with it. The context length and
    // cache mode are kept, as they hold once memory is freed.
    return {
      ...serving,
      verdict: 'LM_HW_VRAM_CONTENTION',
      temporarilyBlocked: true,
      reason: contentionText(fit, neededNow),
    }
  }
  const cache = estimate?.kvMode === 'kv_q4' ? 'Hadamard q4_0 KV' : 'kv_q8'
  const detail =
    estimate && hasParts(fit)
      ? `, ~${estimate.totalGpuGiB.toFixed(1)} GiB VRAM @ ${kilo(serving)} ${cache} + ${gib(pleBytes)} GiB host PLE mmap`
      : ''
  return { ...serving, reason: `NVIDIA CUDA ready (${gpuName(report)}, ${gpuVramTotalGB} GB VRAM${detail}).` }
}

function contentionText({ report, budget, model }: Case, neededBytes: number): string {
  const { vramTotalBytes: total, vramFreeBytes: free } = budget
  // Rounded up to a tenth, so the text never asks for less than the gap between need and free
  // memory: 0.16 GiB becomes 0.2. The gap is at least one byte, which shows as 0.1 and never as 0.
  const missing = Math.ceil((Math.max(1, neededBytes - free) / GiB) * 10) / 10
  const used = `${gib(total - free)} GB of ${Math.max(1, Math.round(total / GiB))} GB VRAM in use by other apps`
  return (
    `${gpuName(report)} has ${used} (${gib(free)} GB free). ` +
    `Close other GPU apps to free at least ${missing.toFixed(1)} GB VRAM before starting ${model}.`
  )
}

/**
 * By diagnostic code. A code that isn't here is worded as a discrete AMD card, since Intel GPUs
 * that aren't integrated carry the Arc code.
 */
const unsupportedKinds: Readonly<Record<string, string>> = {
  amd_unified_apu_detected: 'AMD unified APU',
  intel_arc_detected: 'Intel Arc GPU',
}

function noUsableGpu({ report, model, minVramGB }: Case): Judgement {
  const cards = report.devices.filter(({ integratedIgpu }) => !integratedIgpu)
  const other = cards.find(({ vendor }) => vendor === 'amd' || vendor === 'intel')
  // AMD or Intel is blamed only when it stands alone. Beside an NVIDIA or Apple GPU, or when just
  // integrated ones were found, the general requirement is given.
  if (!other || cards.some(({ vendor }) => vendor === 'nvidia' || vendor === 'apple')) {
    const wanted = `an Apple Silicon Mac (Metal) or an NVIDIA CUDA GPU with at least ${minVramGB} GB VRAM`
    return { verdict: 'LM_HW_NO_GPU', reason: `${model} requires ${wanted}.` }
  }
  const { diagnosticCode } = other
  const kind = unsupportedKinds[diagnosticCode ?? ''] ?? 'Discrete AMD GPU'
  const problem = `${kind} inference is not yet supported by the local Quorlix engine`
  return {
    verdict: 'LM_HW_UNSUPPORTED_GPU_VENDOR',
    diagnosticCode,
    reason: `Detected ${other.name}${memoryText(other)}. ${problem}; ${model} requires Apple Silicon Metal or NVIDIA CUDA.`,
  }
}

function memoryText({ vramTotalMB, memoryType }: LocalGpuDevice): string {
  // An unknown size is left out instead of being shown as 0 GB. A known one shows as at least 1
  // GB, even 400 MB, which would round to 0.
  if (vramTotalMB === 0) return ''
  return ` (${Math.max(1, Math.round(vramTotalMB / 1024))} GB ${memoryType === 'unified' ? 'unified memory' : 'VRAM'})`
}

/** How a model that fits is served. */
function serve({ isQwen4, report, variant }: Case, memory: MachineMemory) {
  const recommend = isQwen4 ? recommendQwen4ContextTokens : recommendZuzuravContextTokens
  // The length comes first because the estimate takes it as input. Models other than Qwen4 get no
  // estimate, so the fields for cache mode and total are absent from their verdict.
  const contextTokens = recommend(memory, report.recommendedCtx)
  const estimate: Qwen4GpuEstimate | null = isQwen4
    ? estimateQwen4GpuMemory(variant, { ...memory, contextTokens })
    : null
  const serving = {
    verdict: 'LM_HW_OK',
    supported: true,
    recommendedCtx: contextTokens,
    ...(estimate && { kvCacheMode: estimate.kvMode, estimatedTotalGpuBytes: estimate.totalGpuBytes }),
  } as const
  return { estimate, serving }
}

/** What a card has to hold of the weights. */
const residentNeed = ({ isQwen4, residentBytes }: Needs) =>
  isQwen4 && residentBytes > 16 * GiB ? residentBytes - leftOnDiskBytes : residentBytes

/**
 * The larger of the two demands, so the number shown meets both: a minimum of 24 GB and a need of
 * 21.6 GiB give max(24, 22) = 24 GB.
 */
const neededMemory = (fit: Case) => `${Math.max(fit.minVramGB, Math.ceil(residentNeed(fit) / GiB))} GB`
const hasParts = ({ residentBytes, pleBytes }: Needs) => residentBytes > 0 && pleBytes > 0
/**
 * `||` also passes over an empty device name.
 */
const gpuName = (report: HardwareReport) => report.deviceName || primaryNvidia(report)?.name || 'GPU'
const gib = (bytes: number) => (bytes / GiB).toFixed(1)
/**
 * 262,144 tokens show as 256K.
 */
const kilo = ({ recommendedCtx }: { recommendedCtx: number }) => `${Math.round(recommendedCtx / 1024)}K`
