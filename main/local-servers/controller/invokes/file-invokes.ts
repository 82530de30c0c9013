import type { ModelFileCalls } from '#shared/ipc/calls/local-models.ts'
import { type JsonRecord, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { invokeFamily } from '../../../host/ipc/invoke-family.ts'
import type { HardwareReport } from '../../../models/hardware/hardware-report.ts'
import { checkHardwareFit } from '../../fit/check-hardware-fit.ts'
import { toHardwareFitInput } from '../../fit/file-footprint.ts'
import { estimateModelMemoryFootprint } from '../../fit/model-memory.ts'
import { isQwen4VariantId } from '../active-variants.ts'
import type { ModelDesk } from '../model-desk.ts'
import { noServer } from '../snapshot/variant-view.ts'
import type { PreflightResult } from '../weight-store.ts'
import { checkedCompanion, downloadCompanion } from './companion-invokes.ts'
import { fetchInBackground } from './fetch-in-background.ts'

/** How model files come to this computer and leave it. */
export const fileInvokes = invokeFamily<ModelFileCalls, ModelDesk>({
  localModelStartDownload: (desk, params) =>
    params.bootstrap === true ? startBootstrap(desk, params) : startDownload(desk, params),
  localModelStartBootstrap: startBootstrap,
  async localModelPauseDownload({ transfers }) {
    await transfers.pause()
    return { ok: true }
  },
  async localModelCancelDownload({ transfers }, { variantId }) {
    await transfers.cancel(trimmedTextOf(variantId))
    return { ok: true }
  },

  async localModelVerify({ activeVariant, ensureProbed, transfers }, { variantId }) {
    await ensureProbed()
    return {
      ok: true,
      manifest: await transfers.verifyVariant(trimmedTextOf(variantId) ?? activeVariant('zuzurav').id),
    }
  },
  async localModelDelete({ activeVariant, isTurnActive, qwen4, transfers, zuzurav }, { variantId }) {
    const id = trimmedTextOf(variantId) ?? activeVariant('zuzurav').id
    const stopServer = () => (isQwen4VariantId(id) ? qwen4 : zuzurav).stop()
    await transfers.deleteVariant(id, { isTurnActive, stopServer })
    return { ok: true }
  },
  localModelImportGguf: importFile,

  async localModelPreflightHf({ ensureProbed, hardware, transfers }, params) {
    const url = trimmedTextOf(params.url)
    if (!url) throw new Error('Missing Hugging Face GGUF URL.')
    await ensureProbed()
    const supportedArchitectures = ['qwen4exp', 'zuzurav2_loop']
    const preflight = await transfers.preflightHuggingFaceUrl(url, { supportedArchitectures })
    const contextEstimates = estimates(preflight, hardware.report)
    return { ok: preflight.ok, preflight, contextEstimates, ...(!preflight.ok && { error: preflight.message }) }
  },
  localModelSetHfToken({ transfers }, { token }) {
    transfers.setHFToken(textOf(token) ?? '')
    return { ok: true }
  },
  localModelClearHfToken({ transfers }) {
    transfers.clearHFToken()
    return { ok: true }
  },
})

async function startDownload(desk: ModelDesk, params: JsonRecord) {
  // A companion that rests goes on by the same button.
  const companion = checkedCompanion(params.variantId)
  if (companion) return downloadCompanion(desk, companion)
  const { activeVariant, hasZuzuravProgram, knownVariant, savePrefs, servers, transfers } = desk
  await desk.ensureProbed()
  if (typeof params.includeDuzeze === 'boolean') savePrefs({ localModelDuzezeEnabled: params.includeDuzeze })
  const variantId = trimmedTextOf(params.variantId)
  const variant = variantId ? knownVariant(variantId) : activeVariant('zuzurav')
  if (variant.isCustom) throw new Error('Custom GGUF variants must be imported from a local file.')
  if (!isQwen4VariantId(variant.id) && !hasZuzuravProgram()) throw new Error(noServer.reason)
  desk.refuseWhileBusy()
  desk.refuseMisfit(variant)
  if (variant.requiresHFToken && !transfers.hasHFToken) {
    throw new Error(`${variant.name} requires a Hugging Face token. Save a token in Advanced settings first.`)
  }
  choose(desk, variant.id)
  fetchInBackground(desk, variant.id, transfers.download(variant.id), () => servers.prewarm())
  return { ok: true, started: true, variantId: variant.id }
}

const choose = ({ savePrefs }: ModelDesk, id: string) =>
  savePrefs(isQwen4VariantId(id) ? { localModelQwen4VariantId: id } : { localModelVariantId: id })

async function startBootstrap(desk: ModelDesk, params: JsonRecord) {
  const { activeVariant, bootstrap, hasZuzuravProgram, knownVariant, transfers } = desk
  await desk.ensureProbed()
  desk.refuseWhileBusy()
  const targetId = trimmedTextOf(params.targetVariantId) ?? trimmedTextOf(params.variantId)
  const target = targetId ? knownVariant(targetId, 'target local model') : activeVariant('qwen4')
  desk.refuseMisfit(target)
  const wantedStarter = trimmedTextOf(params.starterVariantId) ?? bootstrap.findStarter()
  const starterVariantId = hasZuzuravProgram() ? wantedStarter : null
  const run = bootstrap.start(target.id, starterVariantId, transfers)
  if (params.awaitCompletion === true) await run
  return { ok: bootstrap.state.phase !== 'failed', started: true, starterVariantId, targetVariantId: target.id }
}

async function importFile(desk: ModelDesk, params: JsonRecord) {
  const { desktop, getPrefs, inBackground, knownVariant, servers, store, transfers, verified } = desk
  await desk.ensureProbed()
  // Files that came by a link lie there.
  const file = await desktop.pickGgufFile(store.rootDir)
  if (!file) return { ok: false, canceled: true }
  const customId = trimmedTextOf(params.customVariantId) ?? ''
  const manifest = await transfers.importCustomModel(file, isQwen4VariantId(customId) ? customId : undefined)
  const variant = knownVariant(manifest.model_id)
  choose(desk, variant.id)
  const verify = params.verifyOnActivate === true
  if (!isQwen4VariantId(variant.id) || !(verify || params.activate === true)) {
    const server = isQwen4VariantId(variant.id) ? 'qwen4' : 'zuzurav'
    inBackground(servers.restartIfRunning(server, 'import').then(() => servers.prewarm()))
    return { ok: true, manifest, prefs: getPrefs() }
  }
  const activation = await verified.activateQwen4(variant, 'Imported model failed qualification', verify)
  return { ...activation, manifest, prefs: getPrefs() }
}

/** What the model would take for conversations of different lengths. */
function estimates(preflight: PreflightResult, report: HardwareReport | null) {
  if (!preflight.ok) return []
  const { inspection, totalBytes } = preflight
  const model = toHardwareFitInput(inspection, totalBytes === null ? {} : { sizeBytes: totalBytes })
  const capacity = report && { ...report, vramTotalMB: report.gpuVramTotalMB, vramFreeMB: report.gpuVramFreeMB }
  return [32_768, 65_536, 131_072, 262_144].map((ctxTokens) => {
    const estimate = estimateModelMemoryFootprint(model, { ctxTokens })
    return { ctxTokens, estimate, fit: capacity && checkHardwareFit(estimate, capacity) }
  })
}
