import type { LocalGpuDevice } from '#shared/contracts/local-model.ts'
import { type GpuMemory, gpuMemory, mb, type NamedGpu } from './gpu-memory.ts'
import { detectGpuVendor } from './gpu-vendor.ts'
import { checkNvidiaDriverFloor } from './nvidia-driver.ts'
import { hasApuMetrics, largeGttMB, type RawGpuDevice } from './raw-gpu-device.ts'

export interface GpuSources {
  readonly devices: readonly RawGpuDevice[]
  readonly platform: string
  readonly arch: string
  readonly systemRamMB: number
  /** Of NVIDIA cards that don't tell their own. */
  readonly driverVersion: string | null
}

interface Gpu {
  readonly raw: NamedGpu
  readonly memory: GpuMemory
  /** Where it stood in the list. */
  readonly position: number
}

const smallCardMB = 4096

/** What the sources tell, as one kind of record: with the memory that a model can use, and whether the engine can. */
export function normalizeGpuDevices(sources: GpuSources): LocalGpuDevice[] {
  const devices = sources.devices.map((raw): NamedGpu => {
    const name = raw.name?.trim() || 'Unknown GPU'
    return { ...raw, name, vendor: detectGpuVendor(raw.vendor, name) }
  })
  const all = devices.map((raw, position): Gpu => ({ raw, position, memory: gpuMemory(raw, { ...sources, devices }) }))
  const withMemory = all.filter(({ memory }) => memory.total > 0)
  const kept = withMemory.length > 0 ? withMemory : all
  const hasCard = kept.some(
    ({ raw, memory }) => memory.type === 'discrete' && memory.dedicated >= smallCardMB && !raw.integratedIgpu,
  )
  return kept.map((gpu) => describe(gpu, isIntegrated(gpu, hasCard), sources))
}

/** Not worth using while there is something better. */
function isIntegrated({ raw, memory }: Gpu, hasCard: boolean): boolean {
  const { computeUnits = 0 } = raw
  return (
    raw.integratedIgpu === true ||
    (raw.vendor === 'intel' && memory.isHelper === true) ||
    (hasCard && (memory.isHelper === true || memory.dedicated < smallCardMB)) ||
    (raw.vendor === 'amd' && computeUnits >= 1 && computeUnits <= 4 && mb(raw.gttTotalMB) < largeGttMB)
  )
}

function describe({ raw, memory, position }: Gpu, integratedIgpu: boolean, sources: GpuSources): LocalGpuDevice {
  const { vendor, name, pciDeviceId, smMajor = 0, smMinor = 0, appleFamily = 0 } = raw
  return {
    index: Number.isInteger(raw.index) ? raw.index! : position,
    vendor,
    name,
    ...(pciDeviceId && { pciDeviceId }),
    memoryType: memory.type,
    vramTotalMB: memory.total,
    vramFreeMB: memory.free,
    vramUsedByOthersMB: memory.usedByOthers,
    contentionWarning: memory.type === 'discrete' && isVramContended(memory.total, memory.usedByOthers),
    smMajor,
    smMinor,
    appleFamily,
    integratedIgpu,
    interconnectRank: raw.interconnectRank ?? usualRank(raw, memory, integratedIgpu),
    ...engineSupport(raw, memory, integratedIgpu, sources),
  }
}

/** Whether the engine can run models on it, and if not, why. */
function engineSupport(raw: NamedGpu, memory: GpuMemory, isIntegrated: boolean, sources: GpuSources) {
  const { vendor, smMajor = 0, driverVersion = sources.driverVersion } = raw
  const { platform, arch } = sources
  if (vendor === 'apple') {
    return { supportedByEngine: platform === 'darwin' && arch === 'arm64', diagnosticCode: null }
  }
  if (vendor === 'nvidia') {
    const { ok, diagnosticCode } = checkNvidiaDriverFloor({ driverVersion, smMajor, platform })
    return { supportedByEngine: ok && !isIntegrated, diagnosticCode }
  }
  return { supportedByEngine: false, diagnosticCode: isIntegrated ? null : unsupportedCode(raw, memory) }
}

function unsupportedCode(raw: NamedGpu, memory: GpuMemory): string | null {
  if (raw.vendor === 'intel') return 'intel_arc_detected'
  if (raw.vendor !== 'amd') return null
  const isLarge = mb(raw.gttTotalMB) >= largeGttMB || hasApuMetrics(raw) || memory.total >= largeGttMB
  return memory.type === 'unified' && isLarge ? 'amd_unified_apu_detected' : 'amd_discrete_detected'
}

/** Which GPU is preferred when there are several; higher is better. */
function usualRank({ vendor, smMajor = 0 }: NamedGpu, memory: GpuMemory, isIntegrated: boolean): number {
  if (isIntegrated) return 0
  if (vendor === 'apple') return 100
  if (vendor !== 'nvidia') return 20
  return memory.type === 'unified' ? 95 : 80 + Math.min(smMajor, 15)
}

/** Whether other programs hold so much of a card's memory that a model may not fit. */
export function isVramContended(totalMB: number, usedByOthersMB: number): boolean {
  return totalMB > 0 && usedByOthersMB > Math.max(4096, Math.round(totalMB / 10))
}

/** The one that models should run on. */
export function pickPrimaryGpu(devices: readonly LocalGpuDevice[]): LocalGpuDevice | undefined {
  const real = devices.filter(({ integratedIgpu }) => !integratedIgpu)
  return (real.length > 0 ? real : devices).toSorted((a, b) => firstDifference(merits(b), merits(a)))[0]
}

/** The first in which two GPUs differ decides. */
const merits = (gpu: LocalGpuDevice): number[] => [
  gpu.vendor === 'apple' || gpu.vendor === 'nvidia' ? 1 : 0,
  gpu.supportedByEngine ? 1 : 0,
  gpu.vramTotalMB,
  gpu.vramFreeMB,
  gpu.interconnectRank,
  -gpu.index,
]

const firstDifference = (a: readonly number[], b: readonly number[]) =>
  a.map((value, index) => value - b[index]!).find((difference) => difference !== 0) ?? 0
