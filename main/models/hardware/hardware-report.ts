import type { LocalGpuDevice, LocalModelBackend } from '#shared/contracts/local-model.ts'
import { recommendZuzuravContextTokens } from '../catalogue/recommend.ts'
import type { SearchPlaces } from '../search-places.ts'

/** What this computer has for models. MB are 1024² bytes; GB are MB / 1024, rounded. */
export interface HardwareReport {
  readonly schemaVersion: 2
  /** The engine can use the GPU. */
  readonly ok: boolean
  readonly platform: string
  readonly arch: string
  /** The engine's program that was asked; null when there is none. */
  readonly binaryPath: string | null
  readonly backend: LocalModelBackend
  /** Of the GPU that models run on. */
  readonly deviceName: string
  /** The GPU uses the memory of the computer. */
  readonly unifiedMemory: boolean
  readonly systemRamMB: number
  readonly systemRamGB: number
  /** How much of it the GPU may use; 0 when it has its own. */
  readonly workingSetMB: number
  readonly appleFamily: number
  readonly gpuVramTotalMB: number
  readonly gpuVramTotalGB: number
  readonly gpuVramFreeMB: number
  /** CUDA compute capability. */
  readonly smMajor: number
  readonly smMinor: number
  readonly hasNvrtc: boolean
  readonly hasPtx: boolean
  /** For Zuzurav, in tokens. */
  readonly recommendedCtx: number
  /** Where models are kept; 0 when it isn't known. */
  readonly freeDiskBytes: number
  readonly driverVersion: string | null
  /** The engine can work with the NVIDIA driver, if there is one. */
  readonly cudaDriverFloorOk: boolean
  readonly devices: readonly LocalGpuDevice[]
  /** Why the engine could not tell. */
  readonly probeError: string | null
}

/** What is known of the computer before anybody is asked. */
export interface Machine extends Pick<HardwareReport, 'binaryPath' | 'systemRamMB' | 'freeDiskBytes'> {
  readonly places: SearchPlaces
}

interface Findings extends Partial<HardwareReport> {
  readonly probeError: string | null
  /** The context size that the engine itself recommends. */
  readonly reportedCtx?: number
}

const nothing = {
  ok: false,
  backend: 'none',
  deviceName: '',
  unifiedMemory: false,
  workingSetMB: 0,
  appleFamily: 0,
  gpuVramTotalMB: 0,
  gpuVramFreeMB: 0,
  smMajor: 0,
  smMinor: 0,
  hasNvrtc: false,
  hasPtx: false,
  driverVersion: null,
  cudaDriverFloorOk: true,
  devices: [],
} as const

export function hardwareReport({ places, ...machine }: Machine, findings: Findings): HardwareReport {
  const { reportedCtx, ...found } = { ...nothing, ...machine, ...findings }
  const { backend, unifiedMemory, workingSetMB } = found
  const systemRamGB = gigabytes(found.systemRamMB)
  const gpuVramTotalGB = gigabytes(found.gpuVramTotalMB)
  const vramGB = backend === 'cuda' && unifiedMemory ? gigabytes(workingSetMB) : gpuVramTotalGB
  return {
    ...found,
    schemaVersion: 2,
    platform: places.platform,
    arch: places.arch,
    systemRamGB,
    gpuVramTotalGB,
    recommendedCtx: recommendZuzuravContextTokens({ backend, ramGB: systemRamGB, vramGB }, reportedCtx),
  }
}

const gigabytes = (mb: number) => Math.round(mb / 1024)
