/*
 * Turns the JSON that the engine prints about the hardware into a typed record with defaults.
 * Names are brought to one spelling first, for the record and again for each device, and all
 * fields are then read by that spelling. Only output that isn't a record gives null; a field that
 * is missing or unusable falls back on its own. Figures of a device, unlike those of the record,
 * stay undefined when they are absent.
 */
import type { LocalModelBackend } from '#shared/contracts/local-model.ts'
import {
  booleanOf,
  type JsonRecord,
  listOf,
  numberOf,
  parseRecord,
  recordOf,
  textOf,
  trimmedTextOf,
} from '#shared/json/fields.ts'
import type { RawGpuDevice } from './raw-gpu-device.ts'

/** What the engine's program says of the hardware when it's run with `--probe-hw`. Numbers that it leaves out are 0. */
export interface EngineProbeOutput {
  readonly ok: boolean
  readonly backend: LocalModelBackend
  readonly deviceName: string
  readonly unifiedMemory: boolean
  readonly systemRamMB: number
  /** How much of the computer's memory the GPU may use, when it has none of its own. */
  readonly workingSetMB: number
  readonly appleFamily: number
  /**
   * Read from `gpuVramTotalMB`, so the name differs from the engine's.
   */
  readonly vramTotalMB: number
  readonly vramFreeMB: number
  readonly smMajor: number
  readonly smMinor: number
  readonly recommendedCtx: number
  readonly hasNvrtc: boolean
  readonly hasPtx: boolean
  readonly driverVersion: string | null
  /**
   * True when the engine doesn't say, so that silence isn't taken for a driver that is too old.
   */
  readonly cudaDriverFloorOk: boolean
  readonly devices: readonly RawGpuDevice[]
  readonly error: string | null
}

/** Null when it isn't one JSON record. */
export function readEngineProbe(output: string): EngineProbeOutput | null {
  const record = parseRecord(output)
  if (!record) return null
  // `_mb` is replaced before the other underscores, or `vram_total_mb` would end as `vramTotalMb`
  // and not be found. Names without underscores stay as they are. If a record has both spellings,
  // the later entry wins.
  const told = camelNamed(record)
  const number = (name: string) => numberOf(told[name]) ?? 0
  return {
    ok: Boolean(told.ok),
    backend: backendOf(told.backend),
    deviceName: textOf(told.deviceName) ?? '',
    unifiedMemory: Boolean(told.unifiedMemory),
    systemRamMB: number('systemRamMB'),
    workingSetMB: number('workingSetMB'),
    appleFamily: number('appleFamily'),
    vramTotalMB: number('gpuVramTotalMB'),
    vramFreeMB: number('gpuVramFreeMB'),
    smMajor: number('smMajor'),
    smMinor: number('smMinor'),
    recommendedCtx: number('recommendedCtx'),
    hasNvrtc: Boolean(told.hasNvrtc),
    hasPtx: Boolean(told.hasPtx),
    driverVersion: trimmedTextOf(told.driverVersion) ?? null,
    cudaDriverFloorOk: booleanOf(told.cudaDriverFloorOk) ?? true,
    devices: listOf(told.devices, recordOf).map((device, index) => readDevice(camelNamed(device), index)),
    error: trimmedTextOf(told.error) ?? null,
  }
}

/** Some versions of the engine write `vram_total_mb`, others `vramTotalMB`. */
const camelNamed = (record: JsonRecord): JsonRecord =>
  Object.fromEntries(
    Object.entries(record).map(([name, value]) => [
      name.replace(/_mb$/, 'MB').replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase()),
      value,
    ]),
  )

function backendOf(told: unknown): LocalModelBackend {
  const name = trimmedTextOf(told)?.toLowerCase().replace('quorlix-', '')
  // Case and surrounding spaces don't matter, so ` CUDA ` is `cuda`. A backend other than these
  // two counts as `none`.
  return name === 'metal' || name === 'cuda' ? name : 'none'
}

function readDevice(device: JsonRecord, position: number): RawGpuDevice {
  // Tells two cases apart: a figure that the engine left out stays undefined, and one that is
  // there without a usable number becomes 0.
  const number = (name: string) => (device[name] === undefined ? undefined : (numberOf(device[name]) ?? 0))
  // A device without an index takes its position in the list. `driverVersion` has three states:
  // undefined when the engine left it out, null when it's there without usable text, and otherwise
  // the text.
  return {
    index: numberOf(device.index) ?? position,
    vendor: textOf(device.vendor),
    name: trimmedTextOf(device.name) ?? trimmedTextOf(device.deviceName) ?? 'GPU',
    pciDeviceId: trimmedTextOf(device.pciDeviceId),
    memoryType: textOf(device.memoryType),
    vramTotalMB: number('vramTotalMB'),
    vramFreeMB: number('vramFreeMB'),
    vramUsedByOthersMB: number('vramUsedByOthersMB'),
    gttTotalMB: number('gttTotalMB'),
    lmemTotalMB: number('lmemTotalMB'),
    gpuMetricsFormatRev: number('gpuMetricsFormatRev'),
    computeUnits: number('computeUnits'),
    smMajor: number('smMajor'),
    smMinor: number('smMinor'),
    appleFamily: number('appleFamily'),
    integratedIgpu: booleanOf(device.integratedIgpu),
    interconnectRank: numberOf(device.interconnectRank),
    driverVersion: device.driverVersion === undefined ? undefined : (trimmedTextOf(device.driverVersion) ?? null),
  }
}
