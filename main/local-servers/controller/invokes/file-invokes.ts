/*
 * Downloads, verifies, imports and deletes model files, and looks at remote ones before a
 * download. Most handlers wait for the probe, settle on one variant id, and only then touch files
 * or servers. Qwen4 ids and all others part ways throughout: they have separate servers and
 * separate settings for the chosen variant. Transfers do the work on files, while this code
 * decides what is refused, what the person must confirm and which server has to stop or take up
 * the result.
 */
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { hasAgentModel } from '#shared/contracts/local-model.ts'
import type { ModelFileCalls } from '#shared/ipc/calls/local-models.ts'
import { type JsonRecord, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { invokeFamily } from '../../../host/ipc/invoke-family.ts'
import type { ModelVariant } from '../../../models/catalogue/model-variant.ts'
import type { HfGgufPreflightResult } from '../../../models/gguf/probe-url.ts'
import type { HardwareReport } from '../../../models/hardware/hardware-report.ts'
import { validateModelFileHeader } from '../../../models/store/header-gate.ts'
import { partsOfModel } from '../../../models/store/parts-of-model.ts'
import { checkHardwareFit } from '../../fit/check-hardware-fit.ts'
import { toHardwareFitInput } from '../../fit/file-footprint.ts'
import { estimateModelMemoryFootprint } from '../../fit/model-memory.ts'
import { isQwen4VariantId, servedQwen4VariantId } from '../active-variants.ts'
import type { ModelDesk } from '../model-desk.ts'
import { noServer } from '../snapshot/variant-view.ts'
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

  async localModelVerify(desk, { variantId }) {
    await desk.ensureProbed()
    const id = trimmedTextOf(variantId) ?? desk.activeVariant('zuzurav').id
    // Only the first part of the model has its header checked. The list is empty for a model the
    // store knows, which is then verified by the store's manifest instead.
    const [file] = ownFiles(desk, id)
    const refusal = file && (await validateModelFileHeader(file, 'any chat model'))
    if (refusal) return { ok: false, error: refusal }
    const manifest = file ? null : await desk.transfers.verifyVariant(id)
    // Nobody knows the digest of what a person has brought, but its server tells whether something is missing.
    if (isQwen4VariantId(id) && desk.knownVariant(id).isCustom) {
      // A model under its own name is tried from its own path, one in the store from the weights
      // path there.
      await desk.qwen4.refuseUnknownModel(file ?? desk.store.weightsPath({ id }))
    }
    return { ok: true, manifest }
  },
  async localModelDelete(desk, { variantId }) {
    const { activeVariant, desktop, isTurnActive, qwen4, store, transfers, zuzurav } = desk
    const id = trimmedTextOf(variantId) ?? activeVariant('zuzurav').id
    const files = ownFiles(desk, id)
    const { installed, sourceName } = store.getStatus(id)
    const isImported = installed && store.getVariant(id).isCustom
    // Set for an imported model or for files under a name of their own, and the person is asked
    // about those. For other models it stays undefined and the deletion goes on without a
    // question.
    const lost = isImported ? store.weightsPath({ id }) : files[0]
    if (lost && !(await desktop.confirmDelete(lost, sourceName))) return { ok: false, canceled: true }
    await transfers.deleteVariant(id, {
      isTurnActive,
      async stopServer() {
        // A server that works with another model keeps running. For Qwen4 the conversations are
        // forgotten only after the stop has finished.
        if (isInUse(desk, id)) {
          if (isQwen4VariantId(id)) {
            await qwen4.stop()
            await qwen4.forgetConversations()
          } else await zuzurav.stop()
        }
        // The store doesn't know these files, so they are removed here, after the server has let
        // go of them.
        await Promise.all(files.map((file) => rm(file)))
      },
    })
    return { ok: true }
  },
  localModelImportGguf: importFile,

  async localModelPreflightHf({ ensureProbed, hardware, transfers }, params) {
    const url = trimmedTextOf(params.url)
    if (!url) throw new Error('Missing Hugging Face GGUF URL.')
    await ensureProbed()
    const supportedArchitectures = ['qwen4exp', 'zuzurav2_loop']
    const preflight = await transfers.preflightHuggingFaceUrl(url, { supportedArchitectures })
    // Comes out empty when the preflight failed, so the call below can answer with the error and
    // no estimates.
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

/** Its server has the model's files open, or would open them next. */
function isInUse({ qwen4, store, zuzurav }: ModelDesk, id: string): boolean {
  // The server snapshots are compared by bare file name, so the folder is cut off first.
  const file = path.basename(store.weightsPath({ id }))
  if (isQwen4VariantId(id)) {
    // The first half covers what the server would open at its next start, the second what it has
    // open now. They can differ after another variant was chosen.
    return servedQwen4VariantId(qwen4.resolvePaths()) === id || qwen4.getServerSnapshot().modelFile === file
  }
  const { activeVariant } = zuzurav
  const { loraFile, modelFile } = zuzurav.getServerSnapshot()
  // A variant may build on another one: if the active variant has this id as its base, deleting
  // the base must stop the server too. The same goes for a file loaded as its adapter.
  return [activeVariant.id, activeVariant.baseVariantId].includes(id) || [modelFile, loraFile].includes(file)
}

/** Of a model that somebody has put there under a name of its own, so that the store doesn't know it. */
function ownFiles({ qwen4, store }: ModelDesk, id: string): readonly string[] {
  const paths = qwen4.resolvePaths()
  // All three must hold: there is a path, this id is what it serves, and the store has no such
  // model installed. Otherwise the list is empty, and callers take that as a model of the store.
  const isOwn = paths.modelPath !== null && servedQwen4VariantId(paths) === id && !store.isInstalled(id)
  return isOwn ? partsOfModel(paths.modelPath) : []
}

async function startDownload(desk: ModelDesk, params: JsonRecord) {
  // A companion that rests goes on by the same button.
  const companion = checkedCompanion(params.variantId)
  // Goes before the probe and the checks below, because downloadCompanion does its own.
  if (companion) return downloadCompanion(desk, companion)
  const { activeVariant, hasZuzuravProgram, knownVariant, savePrefs, transfers } = desk
  await desk.ensureProbed()
  // Only a real boolean writes the setting; a payload without it leaves the stored one alone.
  if (typeof params.includeDuzeze === 'boolean') savePrefs({ localModelDuzezeEnabled: params.includeDuzeze })
  const variantId = trimmedTextOf(params.variantId)
  const variant = variantId ? knownVariant(variantId) : activeVariant('zuzurav')
  // From here to the token check each step can refuse by throwing. The variant is chosen only
  // after them, so a refused download doesn't change the choice.
  if (variant.isCustom) throw new Error('Custom GGUF variants must be imported from a local file.')
  if (!isQwen4VariantId(variant.id) && !hasZuzuravProgram()) throw new Error(noServer.reason)
  desk.refuseWhileBusy()
  desk.refuseMisfit(variant)
  if (variant.requiresHFToken && !transfers.hasHFToken) {
    throw new Error(`${variant.name} requires a Hugging Face token. Save a token in Advanced settings first.`)
  }
  choose(desk, variant.id)
  const starter = findStarter(desk, variant)
  if (starter) {
    // Not awaited: the bootstrap run gets both the starter and the target, and the answer goes out
    // while it works.
    void desk.bootstrap.start(variant.id, starter, transfers)
    return { ok: true, started: true, variantId: variant.id }
  }
  const server = isQwen4VariantId(variant.id) ? 'qwen4' : 'zuzurav'
  fetchInBackground(desk, variant.id, server, transfers.download(variant.id))
  return { ok: true, started: true, variantId: variant.id }
}

/**
 * Each family has a setting of its own, so choosing a Qwen4 variant leaves the Zuzurav choice in
 * place.
 */
const choose = ({ savePrefs }: ModelDesk, id: string) =>
  savePrefs(isQwen4VariantId(id) ? { localModelQwen4VariantId: id } : { localModelVariantId: id })

/** A small model that can answer while the first large one is on its way, if the person wants that. */
function findStarter(desk: ModelDesk, target: ModelVariant): string | null {
  const { bootstrap, buildSnapshot, getPrefs, hardware, hasZuzuravProgram, knownVariant } = desk
  if (!isQwen4VariantId(target.id) || !getPrefs().localModelBootstrapEnabled || !hasZuzuravProgram()) return null
  if (hasAgentModel(buildSnapshot())) return null
  const id = bootstrap.findStarter()
  // The starter must be strictly smaller: 4 GB before a target of 20 GB is of use, two of equal
  // size aren't. A missing verdict counts as unsupported.
  const isOfUse = id && knownVariant(id).expectedBytes < target.expectedBytes && hardware.lastVerdict({ id })?.supported
  return isOfUse ? id : null
}

async function startBootstrap(desk: ModelDesk, params: JsonRecord) {
  const { activeVariant, bootstrap, hasZuzuravProgram, knownVariant, transfers } = desk
  await desk.ensureProbed()
  desk.refuseWhileBusy()
  // The target is the first of targetVariantId, variantId and the active Qwen4 variant that is
  // given.
  const targetId = trimmedTextOf(params.targetVariantId) ?? trimmedTextOf(params.variantId)
  const target = targetId ? knownVariant(targetId, 'target local model') : activeVariant('qwen4')
  desk.refuseMisfit(target)
  const wantedStarter = trimmedTextOf(params.starterVariantId) ?? bootstrap.findStarter()
  // Without the Zuzurav program even a starter named by the caller is dropped, and the run gets
  // the target alone.
  const starterVariantId = hasZuzuravProgram() ? wantedStarter : null
  const run = bootstrap.start(target.id, starterVariantId, transfers)
  if (params.awaitCompletion === true) await run
  // Unless the run was awaited, ok only says that it hasn't failed so far.
  return { ok: bootstrap.state.phase !== 'failed', started: true, starterVariantId, targetVariantId: target.id }
}

async function importFile(desk: ModelDesk, params: JsonRecord) {
  const { desktop, getPrefs, inBackground, knownVariant, qwen4, servers, store, transfers, verified } = desk
  await desk.ensureProbed()
  const file = await desktop.pickGgufFile(store.rootDir)
  if (!file) return { ok: false, canceled: true }
  const customId = trimmedTextOf(params.customVariantId) ?? ''
  // Without one, a prompt waits for this file.
  const hadModel = qwen4.resolvePaths().installed || servers.isRunning('qwen4')
  const manifest = await transfers.importCustomModel(
    file,
    isQwen4VariantId(customId) ? customId : undefined,
    async (variantId, replaced) => {
      // Comes before the question, so nobody is asked to replace a model for a file that is then
      // refused. Where no model was there, this trial is left out.
      if (hadModel && isQwen4VariantId(variantId)) await qwen4.refuseUnknownModel(file)
      return replaced === undefined || desktop.confirmReplace(replaced)
    },
  )
  if (!manifest) return { ok: false, canceled: true }
  const variant = knownVariant(manifest.model_id)
  choose(desk, variant.id)
  const verify = params.verifyOnActivate === true
  // Only Qwen4 variants can be activated and verified here, so any other import takes this path
  // even if activate is true.
  if (!isQwen4VariantId(variant.id) || !(verify || params.activate === true)) {
    const server = isQwen4VariantId(variant.id) ? 'qwen4' : 'zuzurav'
    // hasWaited is true just for a Qwen4 import onto a computer that had no such model; with an
    // earlier one, or for Zuzurav, it is false.
    inBackground(servers.takeUpFiles(server, 'import', { hasWaited: server === 'qwen4' && !hadModel }))
    return { ok: true, manifest, prefs: getPrefs() }
  }
  const activation = await verified.activateQwen4(variant, 'Imported model failed qualification', verify)
  return { ...activation, manifest, prefs: getPrefs() }
}

/** What the model would take for conversations of different lengths. */
function estimates(preflight: HfGgufPreflightResult, report: HardwareReport | null) {
  if (!preflight.ok) return []
  const { inspection, totalBytes } = preflight
  // An unknown size is left out rather than passed as null.
  const model = toHardwareFitInput(inspection, totalBytes === null ? {} : { sizeBytes: totalBytes })
  // The fit check wants the GPU figures under other names. Without a report capacity is null, so
  // each estimate still comes, with a null fit.
  const capacity = report && { ...report, vramTotalMB: report.gpuVramTotalMB, vramFreeMB: report.gpuVramFreeMB }
  // Each length doubles the one before, from 32 × 1024 to 256 × 1024 tokens.
  return [32_768, 65_536, 131_072, 262_144].map((ctxTokens) => {
    const estimate = estimateModelMemoryFootprint(model, { ctxTokens })
    return { ctxTokens, estimate, fit: capacity && checkHardwareFit(estimate, capacity) }
  })
}
