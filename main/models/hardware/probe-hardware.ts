/*
 * Builds one `HardwareReport`, from the engine's own probe where that helps and from the system
 * where it doesn't. `probeGpuHardware` first gathers what both ways need: the program's path, the
 * memory and the free disk space. `askEngine` then gives either an object with findings or a
 * string with the reason for failure, and that type decides which way is taken. `fromEngine` fills
 * gaps in the engine's figures from the device list, then leaves rounding and the context size to
 * `hardwareReport`.
 */
import { totalmem } from 'node:os'
import path from 'node:path'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { resolveQwen4ServeBinaryPath } from '../catalogue/server-programs.ts'
import type { SearchPlaces } from '../search-places.ts'
import { appleGpu, askSystem } from './ask-system.ts'
import { type EngineProbeOutput, readEngineProbe } from './engine-probe.ts'
import { freeDiskBytes } from './free-disk-bytes.ts'
import { normalizeGpuDevices, pickPrimaryGpu } from './gpu-devices.ts'
import { type HardwareReport, hardwareReport, type Machine } from './hardware-report.ts'
import { checkNvidiaDriverFloor } from './nvidia-driver.ts'
import type { RawGpuDevice } from './raw-gpu-device.ts'
import { runTool } from './run-tool.ts'

export interface HardwareProbeOptions {
  /** Where the engine's program may lie. */
  readonly places: SearchPlaces
  /** Where models are kept, on whatever disk that is. */
  readonly modelsFolder?: string
  readonly systemRamMB?: number
  /** Where Linux tells of its graphics cards. */
  readonly drmFolder?: string
}

const engineLimitMs = 5000

/** Looks at what this computer has for models: asks the engine, else the system. Never fails. */
export async function probeGpuHardware(options: HardwareProbeOptions): Promise<HardwareReport> {
  const { places, modelsFolder = path.join(places.homeDir, '.vantrel/models'), drmFolder } = options
  const binaryPath = resolveQwen4ServeBinaryPath(places)
  const machine = {
    places,
    binaryPath,
    systemRamMB: options.systemRamMB ?? Math.round(totalmem() / 1024 ** 2),
    freeDiskBytes: await freeDiskBytes(modelsFolder),
  }
  // Having no engine is not an error, so no reason is passed on.
  if (!binaryPath) return askSystem(machine, null, drmFolder)
  const engine = await askEngine(binaryPath, places.env)
  if (typeof engine === 'string') return askSystem(machine, engine, drmFolder)
  // The engine doesn't look for cards that it can't use.
  const hasSeenNothing = engine.backend === 'none' && engine.devices.length === 0 && places.platform !== 'darwin'
  // An engine that saw nothing may still have told an error, which goes along to the system's
  // report.
  return hasSeenNothing ? askSystem(machine, engine.error, drmFolder) : fromEngine(engine, machine)
}

/** Gives the reason when the engine can't tell. */
async function askEngine(binaryPath: string, env: NodeJS.ProcessEnv): Promise<EngineProbeOutput | string> {
  const call = `${path.basename(binaryPath)} --probe-hw`
  try {
    // A program that runs past the limit or exits with a code other than 0 makes this throw, so
    // both end in the `catch` as a reason.
    const output = await runTool(binaryPath, ['--probe-hw'], { timeout: engineLimitMs, env })
    return readEngineProbe(output) ?? `${call} returned invalid JSON`
  } catch (error) {
    logNonFatalError('desktop/hardware', error, call)
    return `${call} failed: ${messageOf(error)}`
  }
}

function fromEngine(engine: EngineProbeOutput, machine: Machine): HardwareReport {
  const { platform, arch } = machine.places
  const { backend, driverVersion } = engine
  // `||` and not `??`, here and below: a 0 from the engine counts as not told, so the next source
  // is used.
  const systemRamMB = engine.systemRamMB || machine.systemRamMB
  const devices = normalizeGpuDevices({
    devices: engine.devices.length > 0 ? engine.devices : deviceOf(engine, systemRamMB),
    platform,
    arch,
    systemRamMB,
    driverVersion,
  })
  const gpu = pickPrimaryGpu(devices)
  const isCuda = backend === 'cuda'
  const unifiedMemory =
    engine.unifiedMemory || (isCuda && gpu?.memoryType === 'unified') || (platform === 'darwin' && arch === 'arm64')
  // The list fills in for CUDA alone; with another backend a missing figure stays 0. When the
  // memory is unified and the engine gives no working set, this figure also serves as that.
  const gpuVramFreeMB = engine.vramFreeMB || (isCuda && gpu?.vramFreeMB) || 0
  const smMajor = engine.smMajor || gpu?.smMajor || 0
  // Both the engine's verdict and the check here must hold. With compute capability 12 and driver
  // 550 the floor is 570, so `ok` becomes false even if the engine said true.
  const cudaDriverFloorOk =
    engine.cudaDriverFloorOk && (!isCuda || checkNvidiaDriverFloor({ driverVersion, smMajor, platform }).ok)
  // These findings override the machine's values of the same name, so `systemRamMB` is the one
  // chosen above.
  return hardwareReport(machine, {
    ok: engine.ok && cudaDriverFloorOk,
    backend,
    deviceName: engine.deviceName || gpu?.name || '',
    unifiedMemory,
    systemRamMB,
    workingSetMB: engine.workingSetMB || (isCuda && unifiedMemory ? gpuVramFreeMB : 0),
    appleFamily: engine.appleFamily || gpu?.appleFamily || 0,
    gpuVramTotalMB: engine.vramTotalMB || (isCuda && gpu?.vramTotalMB) || 0,
    gpuVramFreeMB,
    smMajor,
    smMinor: engine.smMinor || gpu?.smMinor || 0,
    hasNvrtc: engine.hasNvrtc,
    hasPtx: engine.hasPtx,
    reportedCtx: engine.recommendedCtx,
    driverVersion,
    cudaDriverFloorOk,
    devices,
    probeError: engine.error,
  })
}

/** The GPU of an engine that lists none by itself. */
function deviceOf(engine: EngineProbeOutput, systemRamMB: number): RawGpuDevice[] {
  const { backend, deviceName, unifiedMemory, vramTotalMB, vramFreeMB, smMajor, smMinor, driverVersion } = engine
  // Metal comes first because its device is built from the computer's memory and the working set.
  // Whatever is neither Metal nor `none` is listed as an NVIDIA GPU.
  if (backend === 'metal') return [appleGpu(deviceName, systemRamMB, engine.workingSetMB, engine.appleFamily)]
  if (backend === 'none') return []
  const memoryType = unifiedMemory ? 'unified' : undefined
  const name = deviceName || 'NVIDIA GPU'
  return [{ vendor: 'nvidia', name, memoryType, vramTotalMB, vramFreeMB, smMajor, smMinor, driverVersion }]
}
