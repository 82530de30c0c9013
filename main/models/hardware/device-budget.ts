import type { LocalGpuDevice } from '#shared/contracts/local-model.ts'
import type { HardwareReport } from './hardware-report.ts'

/** How much GPU memory there is for a model. */
export interface DeviceBudget {
  /** What the model may use now. */
  readonly usableDeviceBytes: number
  /** What is left to the screen. */
  readonly displayMarginBytes: number
  readonly vramTotalBytes: number
  readonly vramFreeBytes: number
  /** What the model could use if no other program used the GPU. */
  readonly uncontendedCapBytes: number
  /** An NVIDIA GPU that uses the memory of the computer. */
  readonly isUnifiedCuda: boolean
}

const MiB = 1024 ** 2
const leastMarginBytes = 256 * MiB
const marginPart = 0.03
/** Of the computer's memory, when a GPU shares it and nothing else is known. */
const sharedPart = 0.75

export function computeDeviceBudget(report: HardwareReport): DeviceBudget {
  const { platform, arch, backend } = report
  if (isUnifiedCudaMachine(report)) return { ...sharedBudget(report), isUnifiedCuda: true }
  if (platform === 'darwin' && arch === 'arm64') return sharedBudget(report)
  return platform !== 'darwin' && backend === 'cuda' ? cardBudget(report) : none
}

const none: DeviceBudget = {
  usableDeviceBytes: 0,
  displayMarginBytes: 0,
  vramTotalBytes: 0,
  vramFreeBytes: 0,
  uncontendedCapBytes: 0,
  isUnifiedCuda: false,
}

function sharedBudget(report: HardwareReport): DeviceBudget {
  const total = report.systemRamMB * MiB
  const usable = sharedWorkingSetMB(report) * MiB
  return {
    usableDeviceBytes: usable,
    displayMarginBytes: Math.max(0, total - usable),
    vramTotalBytes: total,
    vramFreeBytes: usable,
    uncontendedCapBytes: usable,
    isUnifiedCuda: false,
  }
}

/** How much of the computer's memory its GPU may use. */
export const sharedWorkingSetMB = ({ workingSetMB, systemRamMB }: HardwareReport): number =>
  workingSetMB || Math.round(systemRamMB * sharedPart)

function cardBudget(report: HardwareReport): DeviceBudget {
  const total = report.gpuVramTotalMB * MiB
  const margin = total > 0 ? Math.max(leastMarginBytes, Math.round(total * marginPart)) : 0
  const cap = Math.max(0, total - margin)
  const card = primaryNvidia(report)
  const freeMB = report.gpuVramFreeMB || (card?.vramTotalMB ? card.vramFreeMB : undefined)
  const free = freeMB === undefined ? cap : Math.min(freeMB * MiB, total)
  return {
    usableDeviceBytes: Math.min(free, cap),
    displayMarginBytes: margin,
    vramTotalBytes: total,
    vramFreeBytes: free,
    uncontendedCapBytes: cap,
    isUnifiedCuda: false,
  }
}

export function isUnifiedCudaMachine(report: HardwareReport): boolean {
  const { backend, arch, unifiedMemory, gpuVramTotalMB } = report
  if (backend !== 'cuda') return false
  return unifiedMemory || primaryNvidia(report)?.memoryType === 'unified' || (arch === 'arm64' && gpuVramTotalMB === 0)
}

/** The card that models run on. */
export const primaryNvidia = ({ devices }: HardwareReport): LocalGpuDevice | undefined =>
  devices.find(({ vendor, integratedIgpu }) => vendor === 'nvidia' && !integratedIgpu)
