/*
 * Gathers what is shown of Qwen4 from the supervisor's paths and server state, the hardware
 * report, the store and the preferences. It first settles whether a server address exists, since
 * that makes the local checks needless, then whether the model fits and its files are there. The
 * fields supported and installed are derived from these answers, and the two companions get views
 * of their own.
 */
import type { Qwen4LocalView } from '#shared/contracts/local-model.ts'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { ModelVariant } from '../../../models/catalogue/model-variant.ts'
import { maxQwen4ContextTokens } from '../../../models/catalogue/recommend.ts'
import { sharedWorkingSetMB } from '../../../models/hardware/device-budget.ts'
import { checkModelHardwareSupport } from '../../../models/hardware/hardware-fit.ts'
import type { HardwareReport } from '../../../models/hardware/hardware-report.ts'
import type { QuorlixModelStore } from '../../../models/store/model-store.ts'
import { qwen4ContextTokens } from '../../qwen4/context.ts'
import type { Qwen4LocalSupervisor } from '../../qwen4/supervisor.ts'
import { servedQwen4VariantId } from '../active-variants.ts'
import { companionView } from './companion-view.ts'

export interface Qwen4Facts {
  readonly prefs: Readonly<DesktopPrefs>
  readonly qwen4: Qwen4LocalSupervisor
  readonly store: QuorlixModelStore
  readonly report: HardwareReport | null
  /** The active one. */
  readonly variant: ModelVariant
  /**
   * Passed through unchanged; no other field of the view depends on it.
   */
  readonly isElsewhere: boolean
}

/** What people see of Qwen4 on this computer. */
export function qwen4View({ prefs, qwen4, store, report, variant, isElsewhere }: Qwen4Facts): Qwen4LocalView {
  const paths = qwen4.resolvePaths()
  const server = qwen4.getServerSnapshot()
  // Stays null without a report. Then fits is false, unless the model is the person's own.
  const verdict = report && checkModelHardwareSupport(report, variant)
  // One that answers, or a person's own that is away for now, needs nothing of this computer, and no file here.
  const hasServer = server.baseUrl !== null
  // An address alone isn't enough to be ready. With an address and the state 'starting', supported
  // is true but installed is false, because its second half applies only when there is no server
  // address.
  const answers = server.state === 'ready'
  // What the catalogue's models need says nothing of a file that isn't in it.
  const isOwnModel = paths.modelPath !== null && servedQwen4VariantId(paths) === 'qwen4-35b-a3b-custom'
  const fits = isOwnModel || verdict?.supported === true
  // The program and its kernels are needed together; one without the other counts as unavailable.
  const binaryAvailable = paths.binaryPath !== null && paths.kernelsPath !== null
  // A path that the supervisor found is enough, so weights needn't have come through the store.
  const hasWeights = paths.modelPath !== null || store.isInstalled(variant.id)
  return {
    supported: hasServer || (paths.supported && fits),
    binaryAvailable,
    modelName: qwen4.modelName,
    activeVariantId: variant.id,
    selectedVariantId: prefs.localModelQwen4VariantId,
    contextTokens: prefs.localModelQwen4ContextTokens,
    recommendedCtx: qwen4ContextTokens(noChoice, verdict, null),
    maxContextTokens: report ? maxQwen4ContextTokens(memoryOf(report), verdict?.supported) : 32_768,
    effectiveContextTokens: qwen4.getEffectiveContextTokens(),
    installed: answers || (!hasServer && paths.supported && binaryAvailable && hasWeights),
    mtp: companionView('qwen4-mtp-q4km', store, {
      enabled: prefs.localModelQwen4MtpEnabled,
      active: server.mtpActive,
      isThere: paths.mtpPath !== null,
    }),
    mmproj: companionView('qwen4-mmproj-bf16', store, {
      enabled: prefs.localModelQwen4VisionEnabled,
      active: server.visionReady,
      isThere: paths.mmprojPath !== null,
    }),
    server,
    isElsewhere,
  }
}

/**
 * Zero means that no length was chosen. Passing the preferences here instead would let the
 * person's own setting influence the recommended length.
 */
const noChoice = { localModelQwen4ContextTokens: 0, localModelContextTokens: 0 }

/**
 * The shared working set is worked out only for unified memory; a computer with separate GPU
 * memory gets 0 here.
 */
const memoryOf = (report: HardwareReport) => ({
  backend: report.backend,
  ramGB: report.systemRamGB,
  vramGB: report.gpuVramTotalGB,
  unifiedMemory: report.unifiedMemory,
  workingSetMB: report.unifiedMemory ? sharedWorkingSetMB(report) : 0,
})
