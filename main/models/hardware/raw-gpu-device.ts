import type { LocalGpuDevice } from '#shared/contracts/local-model.ts'

/** What a source tells of a GPU. Sources know different things, and some say nothing that can be relied on. */
export interface RawGpuDevice {
  readonly index?: number
  /** A name or a PCI id. */
  readonly vendor?: string
  readonly name?: string
  readonly pciDeviceId?: string
  readonly memoryType?: string
  readonly vramTotalMB?: number
  readonly vramFreeMB?: number
  readonly vramUsedByOthersMB?: number
  /** Memory of the computer that an AMD GPU may use. */
  readonly gttTotalMB?: number
  readonly gttFreeMB?: number
  /** Memory of an Intel card. */
  readonly lmemTotalMB?: number
  /** Tells an AMD GPU within a processor (2 and 3) from a card. */
  readonly gpuMetricsFormatRev?: number
  readonly computeUnits?: number
  readonly smMajor?: number
  readonly smMinor?: number
  readonly appleFamily?: number
  readonly integratedIgpu?: boolean
  readonly interconnectRank?: number
  /** Null when the source knows of drivers but not of this one. */
  readonly driverVersion?: string | null
}

export type GpuMemoryType = LocalGpuDevice['memoryType']

/** An AMD GPU that may use so much of the computer's memory can run large models. */
export const largeGttMB = 32_768

/** PCI ids of AMD processors whose GPU can run models. */
export const knownApuIds: readonly (string | undefined)[] = ['0x1586', '0x150e']

export const hasApuMetrics = ({ gpuMetricsFormatRev }: RawGpuDevice): boolean =>
  gpuMetricsFormatRev === 2 || gpuMetricsFormatRev === 3
