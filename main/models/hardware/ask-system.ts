/*
 * Puts together a hardware report from the tools and files of the operating system. `askSystem`
 * picks the way by platform: a Mac with an ARM processor is asked for its processor's name,
 * another Mac gets a bare report, and all other systems are searched for graphics cards. A tool
 * that fails gives an empty text, so the defaults further on fill the report. Devices found either
 * way pass through `normalizeGpuDevices` before they are reported.
 */
import { readDrmGpuDevices } from './drm-devices.ts'
import { normalizeGpuDevices, pickPrimaryGpu } from './gpu-devices.ts'
import { type HardwareReport, hardwareReport, type Machine } from './hardware-report.ts'
import { checkNvidiaDriverFloor } from './nvidia-driver.ts'
import { nvidiaSmiArgs, parseNvidiaSmiCsv } from './nvidia-smi.ts'
import type { RawGpuDevice } from './raw-gpu-device.ts'
import { runTool } from './run-tool.ts'

/**
 * In milliseconds, for each tool run.
 */
const toolLimitMs = 2500
/** Of the memory of a Mac, the GPU may have this part. */
const gpuShare = 0.75

/** What the system's own tools tell of the hardware. `probeError` says why the engine hasn't. */
export async function askSystem(
  machine: Machine,
  probeError: string | null,
  drmFolder?: string,
): Promise<HardwareReport> {
  const { platform, arch } = machine.places
  if (platform !== 'darwin') return askForCards(machine, probeError, drmFolder)
  return arch === 'arm64' ? askMac(machine, probeError) : hardwareReport(machine, { probeError, reportedCtx: 8192 })
}

/** A tool that isn't there or doesn't work has nothing to tell. */
const askTool = (machine: Machine, tool: string, args: readonly string[]) =>
  runTool(tool, args, { timeout: toolLimitMs, env: machine.places.env }).then(
    (output) => output.trim(),
    () => '',
  )

async function askMac(machine: Machine, probeError: string | null): Promise<HardwareReport> {
  const { systemRamMB } = machine
  const { platform, arch } = machine.places
  const brand = await askTool(machine, 'sysctl', ['-n', 'machdep.cpu.brand_string'])
  // An empty answer, or one that begins like JSON, isn't taken for a name.
  const deviceName = brand && !brand.startsWith('{') ? brand : 'Apple Silicon'
  // With 16384 MB of memory the GPU is given 12288.
  const workingSetMB = Math.round(systemRamMB * gpuShare)
  const appleFamily = appleGpuFamilyFromBrand(deviceName)
  const devices = [appleGpu(deviceName, systemRamMB, workingSetMB, appleFamily)]
  return hardwareReport(machine, {
    ok: true,
    backend: 'metal',
    deviceName,
    unifiedMemory: true,
    workingSetMB,
    appleFamily,
    devices: normalizeGpuDevices({ devices, platform, arch, systemRamMB, driverVersion: null }),
    probeError,
  })
}

/** The one GPU of a Mac. */
export const appleGpu = (name: string, vramTotalMB: number, vramFreeMB: number, appleFamily: number): RawGpuDevice => ({
  vendor: 'apple',
  name: name || 'Apple Silicon',
  memoryType: 'unified',
  vramTotalMB,
  vramFreeMB,
  appleFamily,
})

/** The generation of the GPU in a processor such as "Apple M4 Pro". */
export function appleGpuFamilyFromBrand(brand: string): number {
  // Only a single digit standing alone counts, so "M10" or a brand without a number gives 0.
  const generation = Number(/\bM([1-9])\b/i.exec(brand)?.[1] ?? 0)
  // M1 is family 7, M2 is 8 and M3 is 9; later ones stay at 9.
  return generation === 0 ? 0 : Math.min(generation + 6, 9)
}

async function askForCards(machine: Machine, probeError: string | null, drmFolder?: string): Promise<HardwareReport> {
  const { systemRamMB } = machine
  const { platform, arch } = machine.places
  // Elsewhere `nvidia-smi` isn't run, and its parser gets an empty text.
  const isKnown = platform === 'linux' || platform === 'win32'
  const nvidia = parseNvidiaSmiCsv(isKnown ? await askTool(machine, 'nvidia-smi', nvidiaSmiArgs) : '')
  const { driverVersion } = nvidia
  const cards = platform === 'linux' ? readDrmGpuDevices(drmFolder) : []
  // When `nvidia-smi` lists nothing, the cards that Linux knows stand alone, NVIDIA ones included.
  const devices = normalizeGpuDevices({
    devices: nvidia.devices.length > 0 ? joinCards(nvidia.devices, cards) : cards,
    platform,
    arch,
    systemRamMB,
    driverVersion,
  })
  const gpu = pickPrimaryGpu(devices)
  const isNvidia = gpu?.vendor === 'nvidia'
  const unifiedMemory = gpu?.memoryType === 'unified'
  // Without an NVIDIA card there is no driver that could be too old, so this is true.
  const cudaDriverFloorOk = !isNvidia || checkNvidiaDriverFloor({ driverVersion, smMajor: gpu.smMajor, platform }).ok
  // Only an NVIDIA card with a sufficient driver makes the report `ok`. Other cards are still
  // listed and named, but with the backend `none`. A working set is told only when the NVIDIA card
  // shares the computer's memory.
  return hardwareReport(machine, {
    ok: isNvidia && cudaDriverFloorOk,
    backend: isNvidia ? 'cuda' : 'none',
    deviceName: gpu?.name ?? '',
    unifiedMemory,
    workingSetMB: isNvidia && unifiedMemory ? gpu.vramFreeMB : 0,
    gpuVramTotalMB: gpu?.vramTotalMB ?? 0,
    gpuVramFreeMB: gpu?.vramFreeMB ?? 0,
    ...(isNvidia && { smMajor: gpu.smMajor, smMinor: gpu.smMinor }),
    hasPtx: isNvidia,
    driverVersion,
    cudaDriverFloorOk,
    devices,
    probeError,
  })
}

/** `nvidia-smi` knows more of its cards than the system, but not their PCI ids. Both list them in the same order. */
function joinCards(nvidia: readonly RawGpuDevice[], cards: readonly RawGpuDevice[]): RawGpuDevice[] {
  const ids = cards.flatMap(({ vendor, pciDeviceId }) => (vendor === 'nvidia' && pciDeviceId) || [])
  const others = cards.filter(({ vendor }) => vendor !== 'nvidia')
  // Matched by position: the first card of `nvidia-smi` gets the first NVIDIA id, the second the
  // next, and a card beyond the ids gets undefined. The system's own NVIDIA entries are left out,
  // or those cards would appear twice.
  return [...nvidia.map((card, index) => ({ ...card, pciDeviceId: ids[index] })), ...others]
}
