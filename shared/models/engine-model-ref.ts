/*
 * Turns a free-form model choice into the provider and model id that the engine takes. The tests
 * from the model names run first, since they fold many spellings into one id; what none of them
 * claims goes to the cloud or to the provider named before its first slash.
 */
import { cloudProviderId, defaultCloudModelId } from './cloud-models.ts'
import {
  isAgentTavikModelId,
  isErgoLocalModelId,
  isErgoRemoteModelId,
  isFireworksModelId,
  isFireworksUltrafastRouterId,
  isQwen4ModelId,
  isSubqModelId,
  isZuzuravModelId,
} from './model-ids.ts'

/** A model as the agent engine knows it. */
export interface EngineModelRef {
  providerID: string
  id: string
}

/** The model behind whatever a person, a setting or a program has chosen. Nothing chosen is the cloud's default. */
export function toEngineModelRef(selection: string | null | undefined): EngineModelRef {
  // Null and blank choices become an empty text, which no test below claims, so they end at the
  // cloud default.
  const name = selection?.trim() ?? ''
  if (isAgentTavikModelId(name)) return { providerID: 'agent-tavik', id: 'agent-tavik' }
  if (isSubqModelId(name)) return { providerID: 'subq', id: subqModel(name) }
  if (isFireworksModelId(name)) return { providerID: 'fireworks', id: fireworksModel(name) }
  if (isQwen4ModelId(name)) return { providerID: 'quorlix', id: 'qwen4-35b-a3b' }
  if (isErgoLocalModelId(name)) return { providerID: 'quorlix', id: 'ergo-e32-maya-s' }
  if (isErgoRemoteModelId(name)) return { providerID: 'quorlix', id: 'ergo-1.1t' }
  if (isZuzuravModelId(name)) return { providerID: 'quorlix', id: 'zuzurav-2-mini' }
  // Has to come last: it would split `quorlix/ergo-e48-maya-s` at the slash and keep that id
  // instead of `ergo-e32-maya-s`.
  return cloudOrNamedProvider(name)
}

const cloudDefaultNames = ['', 'default', 'auto', 'cloud', 'neon', 'vx:gemini-4-neon']

function cloudOrNamedProvider(name: string): EngineModelRef {
  const cloud = (id: string) => ({ providerID: cloudProviderId, id })
  if (cloudDefaultNames.includes(name)) return cloud(defaultCloudModelId)
  if (name.startsWith(`${cloudProviderId}/`)) return cloud(name.slice(cloudProviderId.length + 1))
  // Checked before the split at the slash, which would make `google` the provider.
  if (name.startsWith('google/gemini-')) return cloud(name)
  if (name.startsWith('gemini-')) return cloud(`google/${name}`)
  const slash = name.indexOf('/')
  // Both sides of the slash need text: `other/model/x` gives `other` and `model/x`, but `model/`
  // goes whole to the cloud.
  return slash > 0 && slash < name.length - 1
    ? { providerID: name.slice(0, slash), id: name.slice(slash + 1) }
    : cloud(name)
}

/** A version that is named stays; every short name is the latest. */
function subqModel(name: string): string {
  // `subq/subq-savant-1.4` yields `subq-savant-1.4`; `savant` matches nothing, stays equal to
  // `name` and becomes the latest.
  const named = /^subq\/\s*(subq-.*)$/i.exec(name)?.[1] ?? name
  return named !== name || /^subq-savant-/i.test(name) ? named : 'subq-savant-latest'
}

function fireworksModel(name: string): string {
  // A bare `fireworks/` leaves nothing here and gets the default model.
  const named = name.replace(/^fireworks\//i, '').trim()
  return isFireworksUltrafastRouterId(name) || !named ? 'deepseek-v4p1-flash-1017-ultrafast' : named
}
