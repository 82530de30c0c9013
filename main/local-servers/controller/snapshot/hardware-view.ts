/*
 * Turns the hardware report and the model in use into one flat view. With a report, it copies the
 * measured fields and adds the verdict of the support check; without one, it gives fixed values
 * marked as not probed. Either way a recommended variant is included.
 */
import type { LocalModelHardwareView } from '#shared/contracts/local-model.ts'
import type { ModelVariant } from '../../../models/catalogue/model-variant.ts'
import { checkModelHardwareSupport } from '../../../models/hardware/hardware-fit.ts'
import type { HardwareReport } from '../../../models/hardware/hardware-report.ts'
import { recommendedZuzuravVariant } from '../active-variants.ts'

/** What this computer has, and what that means for the model that the person uses. */
export function hardwareView(report: HardwareReport | null, variant: ModelVariant): LocalModelHardwareView {
  // Of a file of the person's own only the family is known.
  const model = variant.isCustom ? { modelFamily: variant.modelFamily } : variant
  // Worked out before the null check because the unprobed answer carries it too. It depends on the
  // report alone, not on the variant in use.
  const recommendedVariantId = recommendedZuzuravVariant(report).id
  if (!report) return { ...unknownHardware, recommendedVariantId }
  const { schemaVersion, backend, deviceName, unifiedMemory, systemRamGB, gpuVramTotalGB, gpuVramFreeMB } = report
  const { appleFamily, smMajor, smMinor, freeDiskBytes, probeError, driverVersion, cudaDriverFloorOk, devices } = report
  // This call is about the given model, so supported and reason speak of it. The recommendedCtx
  // further down comes from a second call without a model, so it doesn't change with the variant.
  const { supported, verdict, reason, temporarilyBlocked, usableDeviceBytes, displayMarginBytes, diagnosticCode } =
    checkModelHardwareSupport(report, model)
  return {
    probed: true,
    schemaVersion,
    backend,
    deviceName,
    unifiedMemory,
    systemRamGB,
    gpuVramTotalGB,
    gpuVramFreeMB,
    appleFamily,
    smMajor,
    smMinor,
    freeDiskBytes,
    probeError,
    driverVersion,
    cudaDriverFloorOk,
    devices,
    supported,
    verdict,
    reason,
    temporarilyBlocked,
    usableDeviceBytes,
    displayMarginBytes,
    diagnosticCode,
    recommendedCtx: checkModelHardwareSupport(report).recommendedCtx,
    recommendedVariantId,
    binaryAvailable: report.binaryPath !== null,
  }
}

/**
 * The type leaves out just recommendedVariantId, so a new required field of the view won't compile
 * until it has a value here. Since supported is false here too, only probed tells "not known yet"
 * from "doesn't fit".
 */
const unknownHardware: Omit<LocalModelHardwareView, 'recommendedVariantId'> = {
  probed: false,
  supported: false,
  verdict: 'LM_HW_NO_GPU',
  reason: 'Checking local GPU and memory capabilities…',
  backend: 'none',
  deviceName: '',
  unifiedMemory: false,
  systemRamGB: 0,
  gpuVramTotalGB: 0,
  appleFamily: 0,
  smMajor: 0,
  smMinor: 0,
  recommendedCtx: 32_768,
  freeDiskBytes: 0,
  binaryAvailable: false,
  probeError: null,
}
