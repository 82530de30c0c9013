/*
 * Decides from collected facts whether the local engine counts as working, looking at the disk
 * just to see whether bundled files are filled. Three questions are answered separately: are the
 * files there, did the hardware probe succeed, and does the page list the models. Listing counts
 * on every platform, while files and probe decide the verdict just where the engine is required.
 * The parts are returned beside `ok`, so a failure can be traced.
 */
import path from 'node:path'
import { isFilledFile } from '../../local-servers/filled-file.ts'
import { qwen4ServePlatformSpec } from '../../local-servers/qwen4/platform.ts'
import type { HardwareReport } from '../../models/hardware/hardware-report.ts'

/** What is known of the local engine: what came with the program, and what the page shows of it. */
export interface EngineFacts {
  readonly isPackaged: boolean
  readonly platform: NodeJS.Platform
  readonly arch: string
  readonly resourcesPath?: string
  /** This run does without the local engine. */
  readonly skipQuorlix: boolean
  readonly localModelPresent: boolean
  readonly localModelInModels: boolean
  readonly qwen4LocalInModels?: boolean
  readonly qwen4SnapshotPresent?: boolean
  readonly localModelHardware: ShownHardware | null
  readonly hardwareReport: Pick<HardwareReport, 'ok' | 'probeError' | 'binaryPath' | 'deviceName' | 'backend'> | null
  /** The server program that would run. */
  readonly resolvedBinaryPath: string | null
}

/**
 * The page's view of the hardware, compared below with the main process's own report.
 */
interface ShownHardware {
  readonly probed: boolean
  readonly binaryAvailable: boolean
  readonly probeError: string | null
  readonly backend: string
}

/** Whether an installed program has a local engine that works. Only the macOS one for Apple chips must bring it along. */
export function evaluatePackagedQuorlixSmoke(facts: EngineFacts) {
  const { arch, hardwareReport: report, localModelHardware: shown, platform, resolvedBinaryPath } = facts
  // Without a resources folder this is null, and so are the paths built from it; the files then
  // count as absent instead of causing an error.
  const folder = facts.resourcesPath ? path.join(facts.resourcesPath, 'quorlix') : null
  const inFolder = (name: string) => folder && path.join(folder, name)
  const filled = (file: string | null) => (file && isFilledFile(file) ? file : null)
  const suffix = platform === 'win32' ? '.exe' : ''
  const zuzurav = inFolder(`quorlix-zuzurav-serve${suffix}`)
  const qwen4 = inFolder(`quorlix-qwen4-serve${suffix}`)
  // One filled file is enough. Outside macOS the `.ptxb` file is preferred and the `.cu` file is
  // the fallback, by their order in the list.
  const kernels =
    platform === 'darwin' ? ['zuzurav-kernels.metal'] : ['zuzurav-kernels-cuda.ptxb', 'zuzurav-kernels-cuda.cu']

  const bundledBinaryPath = filled(zuzurav)
  const bundledKernelsPath = kernels.map((name) => filled(inFolder(name))).find((file) => file) ?? null
  const quorlixSidecarPresent = bundledBinaryPath !== null && bundledKernelsPath !== null
  const requiredSidecar = facts.isPackaged && platform === 'darwin' && arch === 'arm64' && !facts.skipQuorlix

  // Both sides have to agree: the report must name a binary and a device without an error, and the
  // page must show a probe that found the binary.
  const isSeen =
    report?.ok === true &&
    report.probeError === null &&
    report.binaryPath !== null &&
    report.deviceName !== '' &&
    shown?.probed === true &&
    shown.binaryAvailable &&
    shown.probeError === null
  // Stops another build on the computer from standing in for the bundled one. The paths are
  // compared as exact strings, and the report may name either of the two bundled servers.
  const isOwn =
    report?.backend === 'metal' &&
    shown?.backend === 'metal' &&
    zuzurav !== null &&
    resolvedBinaryPath === zuzurav &&
    (report.binaryPath === zuzurav || report.binaryPath === qwen4)
  const quorlixProbeOk = isSeen && (isOwn || !requiredSidecar)

  // Compares with `false`, so a fact that was left out doesn't count against the run. Platforms
  // without a spec pass outright.
  const qwen4WiringOk =
    qwen4ServePlatformSpec(platform, arch) === null ||
    (facts.qwen4LocalInModels !== false && facts.qwen4SnapshotPresent !== false)
  const isListed = facts.localModelPresent && facts.localModelInModels && qwen4WiringOk
  // On Linux, for example, `requiredSidecar` is false, so listed models give `ok: true` even when
  // `quorlixProbeOk` is false.
  return {
    ok: isListed && (!requiredSidecar || (quorlixSidecarPresent && quorlixProbeOk)),
    requiredSidecar,
    quorlixSidecarPresent,
    quorlixProbeOk,
    qwen4WiringOk,
    bundledBinaryPath,
    bundledKernelsPath,
    resolvedBinaryPath,
  }
}
