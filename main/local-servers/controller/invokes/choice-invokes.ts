/*
 * Handles the choice of model variant, the settings of a single model, its adapter, the bootstrap
 * switch and the qualification run. Payloads are checked or trimmed first, and what was decided
 * goes into the prefs through savePrefs. Where a running server is concerned, the order matters: a
 * plain setting is saved and then the server restarts, while an adapter is saved only after the
 * server has taken it.
 */
import type { ModelChoiceCalls } from '#shared/ipc/calls/local-models.ts'
import type { IdeInvokeResult } from '#shared/ipc/invoke.ts'
import { type JsonRecord, trimmedTextOf } from '#shared/json/fields.ts'
import { invokeFamily } from '../../../host/ipc/invoke-family.ts'
import {
  validateLocalModelBootstrapPayload,
  validateLocalModelEntryConfigPayload,
  validateLocalModelLoraPayload,
} from '../../../host/ipc/payload-checks.ts'
import { validateModelFileHeader } from '../../../models/store/header-gate.ts'
import { isQwen4VariantId, recommendedZuzuravVariant } from '../active-variants.ts'
import type { ModelDesk } from '../model-desk.ts'
import { changedEntry } from '../verified-models.ts'
import { checked } from './checked.ts'

/** Which variant a model has, and how it works. */
export const choiceInvokes = invokeFamily<ModelChoiceCalls, ModelDesk>({
  async localModelSelectVariant(desk, params) {
    const variantId = trimmedTextOf(params.variantId) ?? ''
    // Must be finished before the branch below, because the choice for an empty id reads
    // hardware.report.
    await desk.ensureProbed()
    return isQwen4VariantId(variantId) ? selectQwen4(desk, variantId, params) : selectZuzurav(desk, variantId)
  },

  async localModelSetEntryConfig({ getPrefs, savePrefs, servers }, params) {
    const { modelId, ...config } = checked(validateLocalModelEntryConfigPayload(params))
    const prefs = savePrefs(changedEntry(getPrefs(), modelId, config))
    // The test finds qwen4 anywhere in the id and in any case; for other ids the setting is just
    // saved. The restart comes after the save, so the server comes up with the new setting already
    // stored.
    if (/qwen4/i.test(modelId)) await servers.restartIfRunning('qwen4', 'local model setting change')
    return { ok: true, prefs }
  },

  /** An adapter that doesn't work isn't kept: every later start would fail with it. */
  async localModelSetLora({ getPrefs, qwen4, savePrefs, stopOthers }, params) {
    const { loraPath, scale, fallbackRestart = true } = checked(validateLocalModelLoraPayload(params))
    // A null path skips the header check, so taking an adapter away needs no file.
    const refusal = loraPath && (await validateModelFileHeader(loraPath, 'adapter'))
    if (refusal) throw new Error(refusal)
    // Only the server can say whether it fits the model.
    const ensureRunning = loraPath !== null && qwen4.resolvePaths().installed
    // Other servers make way only if qwen4 is really going to be started for the trial, which
    // takes both an adapter and an installed model.
    if (ensureRunning) await stopOthers('qwen4')
    const selection = loraPath && { path: loraPath, scale }
    const { error, ...result } = await qwen4.setLora(selection, { fallbackRestart, ensureRunning })
    // Leaves before savePrefs, so the prefs keep the former adapter.
    if (error !== null) return { ...result, error }
    return { ...result, prefs: savePrefs(changedEntry(getPrefs(), 'qwen4-35b-a3b', { activeLoraId: loraPath })) }
  },

  localModelSetBootstrap({ savePrefs }, params) {
    const { enabled } = checked(validateLocalModelBootstrapPayload(params))
    return { ok: true, enabled, prefs: savePrefs({ localModelBootstrapEnabled: enabled }) }
  },

  async localModelQualify({ activeVariant, ensureProbed, knownVariant, verified }, params) {
    const variantId = trimmedTextOf(params.variantId)
    await ensureProbed()
    const receipt = await verified.qualify(variantId ? knownVariant(variantId) : activeVariant('qwen4'))
    const { mandatoryPassed: ok, failureCode } = receipt
    // Spreading false adds nothing, so a passed run has no error key. A failed one with a null
    // failureCode gets the fixed sentence.
    return { ok, receipt, ...(!ok && { error: failureCode ?? 'Qualification mandatory probe failed.' }) }
  },
})

/** An empty id follows what fits this computer. */
function selectZuzurav(desk: ModelDesk, variantId: string): IdeInvokeResult {
  const { hardware, inBackground, knownVariant, savePrefs, servers, zuzurav } = desk
  // Read before the save, so that the comparison below is with the variant from before this call.
  const before = zuzurav.activeVariant
  const target = variantId ? knownVariant(variantId) : recommendedZuzuravVariant(hardware.report)
  // Stores the id as given and not the resolved target, so an empty choice stays open.
  const prefs = savePrefs({ localModelVariantId: variantId })
  if (target !== before) inBackground(servers.restartIfRunning('zuzurav', 'variant change'))
  return { ok: true, prefs }
}

async function selectQwen4(desk: ModelDesk, variantId: string, params: JsonRecord): Promise<IdeInvokeResult> {
  const { activeVariant, getPrefs, isThere, knownVariant, qwen4, savePrefs, servers, verified } = desk
  const before = activeVariant('qwen4')
  const variant = knownVariant(variantId)
  const verify = params.verifyOnActivate === true
  // Without flags, another variant is activated only if qwen4 is running; with the server stopped,
  // the choice is merely saved.
  const activate = verify || params.activate === true || (variant !== before && servers.isRunning('qwen4'))
  savePrefs({ localModelQwen4VariantId: variant.id })
  if (activate && isThere(variant)) {
    const activation = await verified.activateQwen4(variant, 'Post-load qualification failed', verify)
    return { ...activation, prefs: getPrefs() }
  }
  // The wanted files aren't here, so the server stops and doesn't go on with the former model.
  if (activate) await qwen4.stop()
  return { ok: true, prefs: getPrefs() }
}
