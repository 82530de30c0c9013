import type { GpuVendor } from './gpu-vendor.ts'
import { type GpuMemoryType, hasApuMetrics, knownApuIds, largeGttMB, type RawGpuDevice } from './raw-gpu-device.ts'

/** What the memory of a GPU is, by its maker's rules. Sizes are MB. */
export interface GpuMemory {
  readonly type: GpuMemoryType
  /** On the card. */
  readonly dedicated: number
  /** What the GPU may use, also of the computer's memory. */
  readonly total: number
  readonly free: number
  readonly usedByOthers: number
  /** Part of a processor, or a small helper beside it. */
  readonly isHelper?: boolean
}

export interface GpuSurroundings {
  readonly arch: string
  /** 0 when it isn't known. */
  readonly systemRamMB: number
  /** Everything that was found. */
  readonly devices: readonly NamedGpu[]
}

export interface NamedGpu extends RawGpuDevice {
  readonly name: string
  readonly vendor: GpuVendor
}

/** How much of the computer's memory a GPU gets, or of its own that a card leaves to programs, when nobody says it. */
const sharedPart = 0.75
const cardPart = 0.92
const apuPart = 0.85

const leastArcMB = 2048
const leastCardMB = 4096

export function gpuMemory(gpu: NamedGpu, surroundings: GpuSurroundings): GpuMemory {
  switch (gpu.vendor) {
    case 'apple':
      return shared(gpu, mb(gpu.vramTotalMB) || surroundings.systemRamMB)
    case 'nvidia':
      return isUnifiedNvidia(gpu, surroundings) ? shared(gpu, surroundings.systemRamMB) : asTold(gpu)
    case 'intel':
      return intelMemory(gpu)
    case 'amd':
      return isApu(gpu) ? apuMemory(gpu, surroundings.systemRamMB) : card(gpu, mb(gpu.vramTotalMB))
    default:
      return asTold(gpu)
  }
}

function shared(gpu: RawGpuDevice, total: number): GpuMemory {
  const free = mb(gpu.vramFreeMB) || Math.round(total * sharedPart)
  return { type: 'unified', dedicated: 0, total, free, usedByOthers: mb(gpu.vramUsedByOthersMB) }
}

function card(gpu: RawGpuDevice, total: number): GpuMemory {
  const free = mb(gpu.vramFreeMB) || Math.round(total * cardPart)
  const usedByOthers = mb(gpu.vramUsedByOthersMB ?? total - free)
  return { type: total > 0 ? 'discrete' : 'none', dedicated: total, total, free, usedByOthers }
}

function asTold(gpu: RawGpuDevice): GpuMemory {
  const total = mb(gpu.vramTotalMB)
  const free = mb(gpu.vramFreeMB)
  const usedByOthers = mb(gpu.vramUsedByOthersMB ?? total - free)
  return { type: memoryType(gpu) ?? (total > 0 ? 'discrete' : 'none'), dedicated: total, total, free, usedByOthers }
}

const unifiedNvidiaNames = /\b(gb10|gb200|gh200|grace|tegra|orin|thor|jetson)\b/i

/** Computers with one NVIDIA chip for everything. Most of these chips say nothing of their memory. */
function isUnifiedNvidia(gpu: NamedGpu, { arch, systemRamMB, devices }: GpuSurroundings): boolean {
  if (arch !== 'arm64' || systemRamMB === 0) return false
  if (memoryType(gpu) === 'unified') return true
  const isOnlyOne = devices.filter(({ vendor }) => vendor === 'nvidia').length === 1
  if (mb(gpu.vramTotalMB) > 0 || !isOnlyOne) return false
  return unifiedNvidiaNames.test(gpu.name) || !devices.some(hasOwnMemory)
}

const hasOwnMemory = ({ vramTotalMB, lmemTotalMB, gttTotalMB }: RawGpuDevice) =>
  mb(vramTotalMB) > 0 || mb(lmemTotalMB) > 0 || mb(gttTotalMB) >= largeGttMB

function intelMemory(gpu: NamedGpu): GpuMemory {
  const localMemory = mb(gpu.lmemTotalMB)
  const total = localMemory || mb(gpu.vramTotalMB)
  const isArc =
    memoryType(gpu) === 'discrete' || localMemory >= leastArcMB || (/\barc\b/i.test(gpu.name) && total >= leastArcMB)
  if (isArc) return { ...card(gpu, total), type: 'discrete' }
  const type = memoryType(gpu) ?? 'unified'
  return { type, dedicated: 0, total, free: mb(gpu.vramFreeMB), usedByOthers: 0, isHelper: true }
}

const apuNames = /strix ?halo|radeon ?80[56]0s|ryzen ?ai ?max|radeon ?graphics|raphael|granite ?ridge/i

const fewComputeUnits = 16

function isApu(gpu: NamedGpu): boolean {
  if (memoryType(gpu) === 'unified' || knownApuIds.includes(gpu.pciDeviceId) || hasApuMetrics(gpu)) return true
  const looksSmall =
    mb(gpu.gttTotalMB) > 0 || apuNames.test(gpu.name) || (gpu.computeUnits ?? Infinity) <= fewComputeUnits
  return mb(gpu.vramTotalMB) < leastCardMB && looksSmall
}

function apuMemory(gpu: RawGpuDevice, systemRamMB: number): GpuMemory {
  const vram = mb(gpu.vramTotalMB)
  const gtt = mb(gpu.gttTotalMB)
  const total =
    gtt > 0 ? Math.min(Math.max(gtt, vram), systemRamMB || gtt + vram) : vram || Math.round(systemRamMB * sharedPart)
  const free = mb(gpu.gttFreeMB) || mb(gpu.vramFreeMB) || Math.round(total * apuPart)
  return { type: 'unified', dedicated: vram, total, free, usedByOthers: mb(gpu.vramUsedByOthersMB), isHelper: true }
}

/** What a source says of it, when it's one of the known words. */
function memoryType({ memoryType }: RawGpuDevice): GpuMemoryType | undefined {
  const told = memoryType?.trim().toLowerCase()
  return told === 'discrete' || told === 'unified' || told === 'none' ? told : undefined
}

/** A size as a source tells it. */
export const mb = (size = 0): number => Math.max(0, Math.round(size))
