/*
 * Turns the id of a model into the name and the provider badge that a person reads. Both functions
 * walk a table of family tests and take the text of the first match, so the order of rows decides
 * when two tests accept an id. For names, the cloud catalogue and then the id's own last part step
 * in; a badge has no such fallback.
 */
import { cloudModelCatalog } from '#shared/models/cloud-models.ts'
import {
  isAgentTavikModelId,
  isErgoLocalModelId,
  isErgoRemoteModelId,
  isFireworksModelId,
  isFireworksUltrafastRouterId,
  isQwen4ModelId,
  isSubqModelId,
  isZuzuravModelId,
} from '#shared/models/model-ids.ts'
import { pickerModels } from '#shared/models/picker-models.ts'
import { stripModelLabelDecorations } from './model-labels.ts'

/** What a reply says of the model that gave it; empty for a blank id. */
export function modelDisplayName(id: string): string {
  const known = knownNames.find(([isOfFamily]) => isOfFamily(id))?.[1]
  // `vantrel/google/GEMINI-4-neon` is lowered and then ends with `gemini-4-neon`. The catalogue's
  // side isn't lowered, so its ids must be in lower case to be found.
  const cloud = cloudModelCatalog.find((model) => id.trim().toLowerCase().endsWith(nameInId(model.id)))
  return known ?? cloud?.name ?? nameInId(id.trim())
}

/** Who serves a model that isn't the cloud's own. */
export const providerBadge = (id: string): string | undefined =>
  providerBadges.find(([isOfFamily]) => isOfFamily(id))?.[1]

type ByFamily = readonly (readonly [isOfFamily: (id: string) => boolean, text: string])[]

/**
 * Called while `knownNames` is being built, so it has to stand above that table.
 */
const plainName = ({ name }: { name: string }) => stripModelLabelDecorations(name)
/**
 * Without a slash, `lastIndexOf` gives -1 and the whole id is kept.
 */
const nameInId = (id: string) => id.slice(id.lastIndexOf('/') + 1)

const knownNames: ByFamily = [
  [isAgentTavikModelId, plainName(pickerModels.agentTavik)],
  [isSubqModelId, plainName(pickerModels.subq)],
  [(id) => isFireworksUltrafastRouterId(id) || id.includes('deepseek-v4p1-flash'), plainName(pickerModels.fireworks)],
  [isQwen4ModelId, plainName(pickerModels.qwen4)],
  [isErgoLocalModelId, plainName(pickerModels.ergoLocal)],
  [isErgoRemoteModelId, 'Zozi 1.1R'],
  [isZuzuravModelId, plainName(pickerModels.zuzurav)],
]

const providerBadges: ByFamily = [
  [isSubqModelId, 'SubQ'],
  [isFireworksModelId, 'Fireworks'],
  [isErgoRemoteModelId, 'Quorlix'],
  [(id) => isErgoLocalModelId(id) || isQwen4ModelId(id) || isZuzuravModelId(id), 'Quorlix Local'],
]
