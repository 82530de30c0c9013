/*
 * Reads the graphics cards of a Linux machine from the small files that the kernel keeps for each.
 * The card numbers come from the folder's entries, and each card is then gathered file by file.
 * Errors of the file system are caught where they arise and become missing values, zeros or an
 * empty list, since drivers differ in which files they offer.
 */
import { readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { detectGpuVendor, type GpuVendor } from './gpu-vendor.ts'
import { hasApuMetrics, knownApuIds, largeGttMB, type RawGpuDevice } from './raw-gpu-device.ts'

/** Where Linux tells of its graphics cards. */
export const drmFolder = '/sys/class/drm'

/** The graphics cards that Linux knows, without those of unknown makers. */
export function readDrmGpuDevices(root = drmFolder): RawGpuDevice[] {
  // `index` is the number in the folder's name, not a position: a lone `card1` has index 1.
  return cardNumbers(root).flatMap((index) => readCard(path.join(root, `card${index}`, 'device'), index) ?? [])
}

function cardNumbers(root: string): number[] {
  try {
    // The pattern has to match the whole name, which skips connectors such as `card0-DP-1`.
    // Sorting as numbers puts 2 before 10.
    return readdirSync(root)
      .flatMap((name) => /^card(\d+)$/.exec(name)?.[1] ?? [])
      .map(Number)
      .sort((a, b) => a - b)
  } catch {
    return []
  }
}

function readCard(folder: string, index: number): RawGpuDevice | null {
  const vendor = detectGpuVendor(readText(folder, 'vendor'))
  if (vendor === 'unknown') return null
  const vramTotalMB = readMegabytes(folder, 'mem_info_vram_total')
  const vramUsedMB = readMegabytes(folder, 'mem_info_vram_used')
  const gttTotalMB = readMegabytes(folder, 'mem_info_gtt_total')
  const pciDeviceId = readText(folder, 'device')?.toLowerCase()
  const units = readText(folder, 'compute_units') ?? ''
  // Zeros become undefined in the optional figures, so that "not told" doesn't look like a
  // measurement. `gpu_metrics` is binary, so its byte is taken from the buffer and not from text.
  const card: RawGpuDevice = {
    index,
    vendor,
    pciDeviceId,
    vramTotalMB,
    vramFreeMB: Math.max(0, vramTotalMB - vramUsedMB),
    vramUsedByOthersMB: vramUsedMB || undefined,
    gttTotalMB: gttTotalMB || undefined,
    gttFreeMB: Math.max(0, gttTotalMB - readMegabytes(folder, 'mem_info_gtt_used')) || undefined,
    lmemTotalMB: readLocalMemory(folder) || undefined,
    gpuMetricsFormatRev: read(folder, 'gpu_metrics')?.[2] || undefined,
    computeUnits: /^\d+$/.test(units) ? Number(units) : undefined,
  }
  // Comes after the card is built, because the usual name depends on its memory and id.
  const name = readText(folder, 'product_name') ?? readText(folder, 'label') ?? usualName(vendor, card)
  return { ...card, name }
}

/** The drivers of Intel cards disagree on the place. */
function readLocalMemory(folder: string): number {
  const places = ['.', 'tile0', 'gt', 'gt/gt0', 'gt0']
  // The first place with a figure above 0 wins.
  return places.map((place) => readMegabytes(folder, `${place}/lmem_total_bytes`)).find(Boolean) ?? 0
}

function usualName(vendor: GpuVendor, card: RawGpuDevice): string {
  const names: Partial<Record<GpuVendor, string>> = {
    amd: looksLikeApu(card) ? 'AMD Radeon Unified APU' : 'AMD Radeon GPU',
    intel: (card.lmemTotalMB ?? 0) >= 2048 ? 'Intel Arc GPU' : 'Intel Integrated Graphics',
    nvidia: 'NVIDIA GPU',
  }
  return (names[vendor] ?? 'GPU') + (card.pciDeviceId ? ` (${card.pciDeviceId})` : '')
}

/**
 * One of three signs is enough; the last is much shared memory beside less than 4 GiB of its own.
 */
const looksLikeApu = (card: RawGpuDevice) =>
  knownApuIds.includes(card.pciDeviceId) ||
  hasApuMetrics(card) ||
  ((card.gttTotalMB ?? 0) >= largeGttMB && (card.vramTotalMB ?? 0) < 4096)

function readMegabytes(folder: string, name: string): number {
  const bytes = Number(readText(folder, name))
  // 536870912 bytes give 512. A missing file gives NaN, which fails the comparison and ends as 0.
  return bytes > 0 && Number.isFinite(bytes) ? Math.round(bytes / 1024 ** 2) : 0
}

/**
 * An empty file counts as missing, so the `??` chains go on to their next choice.
 */
const readText = (folder: string, name: string) => read(folder, name)?.toString().trim() || undefined

function read(folder: string, name: string): Buffer | undefined {
  try {
    return readFileSync(path.join(folder, name))
  } catch {
    return undefined
  }
}
