/*
 * Turns what `nvidia-smi` prints into a list of GPUs and one driver version. Each line is cut at
 * its commas and read by `readDevice`, whose empty list for a rejected line vanishes in `flatMap`.
 * Cells are taken by position from both ends, so the columns in `nvidiaSmiArgs` and their reading
 * must change together.
 */
import { detectGpuVendor } from './gpu-vendor.ts'
import type { RawGpuDevice } from './raw-gpu-device.ts'

/** How `parseNvidiaSmiCsv` wants `nvidia-smi` to be asked. */
export const nvidiaSmiArgs = [
  '--query-gpu=index,name,memory.total,memory.free,compute_cap,driver_version',
  '--format=csv,noheader,nounits',
]

export interface NvidiaGpus {
  readonly driverVersion: string | null
  readonly devices: readonly RawGpuDevice[]
}

/** Lines that are no device, such as warnings, are skipped. */
export function parseNvidiaSmiCsv(output: string): NvidiaGpus {
  const devices = output.split('\n').flatMap((line) => readDevice(line.split(',').map((cell) => cell.trim())))
  return { devices, driverVersion: devices.find(({ driverVersion }) => driverVersion)?.driverVersion ?? null }
}

function readDevice(cells: readonly string[]): RawGpuDevice[] {
  const [index = ''] = cells
  if (cells.length < 6 || !/^\d+$/.test(index)) return []
  const [total, free, capability = '', driver = ''] = cells.slice(-4)
  // `8.9` gives 8 and 9; a cell of any other form gives 0 and 0.
  const [, smMajor = 0, smMinor = 0] = (/^(\d+)\.(\d+)$/.exec(capability) ?? []).map(Number)
  const vramTotalMB = megabytes(total)
  // A name may hold commas.
  const named = known(cells.slice(1, -4).join(', '))
  const vendor = named ? detectGpuVendor('', named) : vramTotalMB > 0 || smMajor > 0 ? 'nvidia' : 'unknown'
  return [
    {
      index: Number(index),
      name: named ?? 'N/A',
      vendor: named && vendor === 'unknown' ? 'nvidia' : vendor,
      vramTotalMB,
      vramFreeMB: megabytes(free),
      smMajor,
      smMinor,
      interconnectRank: smMajor >= 12 ? 90 : smMajor >= 9 ? 85 : 80,
      driverVersion: known(driver) ?? null,
    },
  ]
}

const known = (cell: string) => (/^(\[?(n\/a|not supported|unknown)\]?)?$/i.test(cell) ? undefined : cell)

function megabytes(cell: string | undefined): number {
  // Text such as `[N/A]` becomes NaN, which is not above 0, so an unknown size ends as 0.
  const value = Math.round(Number(cell))
  return value > 0 && Number.isFinite(value) ? value : 0
}
