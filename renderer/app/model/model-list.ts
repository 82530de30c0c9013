import { set } from '#platform/page/index.ts'
import {
  isAgentTavikModelId,
  isErgoLocalModelId,
  isErgoRemoteModelId,
  isFireworksModelId,
  isQwen4ModelId,
  isSubqModelId,
  isZuzuravModelId,
} from '#shared/models/model-ids.ts'
import { type ModelPickerEntry, pickerEntry, pickerModels } from '#shared/models/picker-models.ts'
import type { AppModel } from './app-model.ts'
import { activeZuzuravVariant } from './local-model.ts'
import { defaultAvailableModels } from './model-choice.ts'

type ModelList = readonly ModelPickerEntry[]

/** What tells of models that are no cloud models. */
export type ModelSources = Pick<AppModel, 'localModel' | 'ergoStatus' | 'subqStatus' | 'fireworksStatus'>

/** No server works with less. */
const LEAST_CONTEXT = 4096

/**
 * The list with the models of this machine and of the person's own servers and keys as they are now. The same list when
 * nothing has changed: a download tells of itself several times a second.
 */
export function buildModelList(models: ModelList, sources: ModelSources): ModelList {
  const { localModel, ergoStatus, subqStatus, fireworksStatus } = sources
  let list = models.length > 0 ? models : defaultAvailableModels
  if (!list.some(({ id }) => isAgentTavikModelId(id))) {
    list = [{ ...pickerEntry(pickerModels.agentTavik), ready: true }, ...list]
  }
  if (fireworksStatus) {
    const { reachable, hasApiKey, checkedAtMs, maxCtx } = fireworksStatus
    const entry = pickerEntry(pickerModels.fireworks, maxCtx >= LEAST_CONTEXT ? maxCtx : undefined)
    list = merge(list, isFireworksModelId, { ...entry, ready: reachable || (hasApiKey && checkedAtMs === 0) })
  }
  if (localModel) {
    const { hardware, effectiveContextTokens, qwen4 } = localModel
    const variant = activeZuzuravVariant(localModel)
    const entry = pickerEntry(pickerModels.zuzurav, contextOf(effectiveContextTokens))
    const ready = hardware.supported && variant?.installed === true && variant.supportedOnHardware
    list = merge(list, isZuzuravModelId, { ...entry, ready })

    const known = list.find(({ id }) => isQwen4ModelId(id))
    if (qwen4 || known) {
      const context = contextOf(qwen4?.effectiveContextTokens ?? known?.contextLimit)
      const isReady = qwen4 ? qwen4.installed && qwen4.supported : known?.ready
      const { modelName: name = known?.name ?? pickerModels.qwen4.name } = qwen4 ?? {}
      const entry = { ...pickerEntry(pickerModels.qwen4, context), name, ready: isReady }
      list = merge(list, isQwen4ModelId, entry, qwen4Place)
    }
  }
  if (ergoStatus) {
    const context = ergoStatus.maxCtx ?? 0
    const entry = pickerEntry(pickerModels.ergo, context >= LEAST_CONTEXT ? context : undefined)
    // The host knows which model answers on a server of another make.
    const { name } = list.find(({ id }) => isErgoRemoteModelId(id)) ?? entry
    list = merge(list, isErgoRemoteModelId, { ...entry, name, ready: ergoStatus.reachable })
  }
  if (subqStatus) {
    list = merge(list, isSubqModelId, { ...pickerEntry(pickerModels.subq), ready: subqStatus.configured })
  }
  return list
}

const contextOf = (tokens: number | undefined) => (tokens ? Math.max(LEAST_CONTEXT, tokens) : undefined)

/** The list with a family's entry brought up to date, or added where `place` says. */
function merge(
  list: ModelList,
  isOfFamily: (id: string) => boolean,
  entry: ModelPickerEntry,
  place: (list: ModelList) => number = ({ length }) => length,
): ModelList {
  const index = list.findIndex(({ id }) => isOfFamily(id))
  if (index < 0) return list.toSpliced(place(list), 0, entry)
  const updated = set(list[index]!, entry)
  return updated === list[index] ? list : list.with(index, updated)
}

/** After the other models of this machine. */
function qwen4Place(list: ModelList): number {
  const ergo = list.findIndex(({ id }) => isErgoLocalModelId(id))
  const neighbour = ergo >= 0 ? ergo : list.findIndex(({ id }) => isZuzuravModelId(id))
  return neighbour >= 0 ? neighbour + 1 : list.length
}
