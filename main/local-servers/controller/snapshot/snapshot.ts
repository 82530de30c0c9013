/*
 * Assembles one picture of the local models from the preferences, the store, the hardware facts
 * and both servers. The order matters: the Qwen4 view comes first because the sizes of its
 * companions go into the variant list, and that list, together with the companions, then feeds the
 * download view. Nothing here awaits, so no other task runs between the reads. Fields such as
 * telemetry pass straight through from the caller.
 */
import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import { modelCatalog } from '../../../models/catalogue/catalogue.ts'
import type { ModelVariant } from '../../../models/catalogue/model-variant.ts'
import type { QuorlixModelStore } from '../../../models/store/model-store.ts'
import type { QualificationReceipt } from '../../qualification/receipt.ts'
import type { Qwen4LocalSupervisor } from '../../qwen4/supervisor.ts'
import { activeQwen4Variant, isQwen4VariantId, servedQwen4VariantId } from '../active-variants.ts'
import type { KnownHardware } from '../known-hardware.ts'
import { serverOfModel } from '../model-servers.ts'
import type { ZuzuravServer } from '../zuzurav-server.ts'
import { companionView } from './companion-view.ts'
import { buildDownloadProgressView } from './download-view.ts'
import { hardwareView } from './hardware-view.ts'
import { qwen4View } from './qwen4-view.ts'
import { variantView } from './variant-view.ts'

export interface SnapshotSources
  extends Pick<LocalModelSnapshot, 'startCommand' | 'telemetry' | 'bootstrap' | 'rollbackNotice' | 'swarmSeeding'> {
  readonly prefs: Readonly<DesktopPrefs>
  readonly store: QuorlixModelStore
  readonly hardware: KnownHardware
  readonly qwen4: Qwen4LocalSupervisor
  readonly zuzurav: ZuzuravServer
  readonly findReceipt: (variant: ModelVariant) => QualificationReceipt | null
  readonly hasZuzuravProgram: boolean
  /** Agent Tavik thinks on another computer. */
  readonly isElsewhere: boolean
}

/** Everything that pages show of the models on this computer, as it is at this moment. */
export function buildLocalModelSnapshot(sources: SnapshotSources): LocalModelSnapshot {
  const { prefs, store, hardware, qwen4, zuzurav, telemetry, bootstrap, rollbackNotice, swarmSeeding } = sources
  const { isElsewhere, startCommand } = sources
  // Null until there is a report; the views that take it handle that case themselves.
  const { report } = hardware
  const serverName = serverOfModel(prefs.selectedModel)
  const paths = qwen4.resolvePaths()
  const zuzuravVariant = zuzurav.activeVariant
  const qwen4Variant = activeQwen4Variant(prefs, paths, store, report)
  const qwen4Model = qwen4View({ prefs, qwen4, store, report, variant: qwen4Variant, isElsewhere })
  const { mtp, mmproj } = qwen4Model
  const server = zuzurav.getServerSnapshot()
  // Active needs three things: a ready server, its own word that it uses the companion, and,
  // inside companionView, the installed file. The result overwrites duzezeActive in the server
  // state below, so the two can't disagree.
  const duzeze = companionView('duzeze-mtp', store, {
    enabled: prefs.localModelDuzezeEnabled,
    active: server.state === 'ready' && server.duzezeActive,
  })
  // A companion counts only when it is both wanted and present. With MTP enabled but its file
  // missing, mtpBytes is 0 and the memory estimates leave it out.
  const companions = {
    mtpBytes: mtp.enabled && mtp.installed ? mtp.expectedBytes : 0,
    mmprojBytes: mmproj.enabled && mmproj.installed ? mmproj.expectedBytes : 0,
  }
  // At most the variant that the supervisor's paths point to gets a servedFile; the others get
  // null. Qwen4 variants count as having a server in any case, the rest only with the Zuzurav
  // program.
  const variants = modelCatalog.map((variant) =>
    variantView(variant, {
      prefs,
      companions,
      status: store.getStatus(variant.id),
      weightsPath: store.weightsPath(variant),
      receipt: sources.findReceipt(variant),
      servedFile: servedQwen4VariantId(paths) === variant.id ? paths.modelPath : null,
      verdict: hardware.lastVerdict(variant),
      hasServer: sources.hasZuzuravProgram || isQwen4VariantId(variant.id),
    }),
  )
  // Shown while no transfer runs or is paused. It falls back to 0 when the active Zuzurav variant
  // isn't in the list.
  const idleVerifyPct = variants.find(({ id }) => id === zuzuravVariant.id)?.verifyPct ?? 0
  // The order decides which transfer is shown, as the first match wins: if a variant and a
  // companion are both downloading, the variant is shown.
  const files = [...variants, duzeze, mtp, mmproj]
  const download = buildDownloadProgressView(files, store.transfers.progress, idleVerifyPct)
  // The small lookups by serverName make the hardware and the log path follow the selected model.
  // The variant and context fields at this level describe Zuzurav whichever is selected; those of
  // Qwen4 lie under qwen4.
  return {
    hardware: hardwareView(report, { qwen4: qwen4Variant, zuzurav: zuzuravVariant }[serverName]),
    activeVariantId: zuzuravVariant.id,
    selectedVariantId: isQwen4VariantId(prefs.localModelVariantId) ? '' : prefs.localModelVariantId,
    contextTokens: prefs.localModelContextTokens,
    effectiveContextTokens: zuzurav.contextTokens,
    reasoningEffort: prefs.localModelReasoningEffort,
    prewarm: prefs.localModelPrewarm,
    startCommand,
    variants,
    download,
    verifyPct: download.verifyPct,
    duzeze,
    server: { ...server, duzezeActive: duzeze.active },
    telemetry,
    logPath: { qwen4, zuzurav }[serverName].logFile,
    modelsRootDir: store.rootDir,
    hfTokenConfigured: store.transfers.hasHFToken,
    bootstrap,
    rollbackNotice,
    qwen4: qwen4Model,
    swarmSeeding,
  }
}
