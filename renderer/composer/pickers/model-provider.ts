/*
 * Works out who runs a model and derives its labels, icon and badge color from that.
 * `modelProviderInfo` is the base: the grouping, the rows and the trigger label rely on the id it
 * returns. It needs no more than a model id, so a chosen model that isn't in the list can still be
 * named.
 */
import { isAgentTavikModelId } from '#shared/models/model-ids.ts'
import { type ModelPickerOption, stripModelLabelDecorations } from '../../base/model-labels.ts'
import type { IconName } from '../../ui/icons/icon-paths.ts'
import type { BadgeProps } from '../../ui/primitives/badge.tsx'

/** Who runs a model. */
export interface ModelProvider {
  /**
   * Rows with the same id share a section in the picker.
   */
  readonly id: string
  readonly name: string
  /** Beside the name of a model. */
  readonly shortName: string
}

/**
 * The order of the checks matters: Agent Tavik comes before local, and local before the provider's
 * key. Without an explicit `local`, the prefix 'quorlix/' decides.
 */
export function modelProviderInfo(model: Pick<ModelPickerOption, 'id'> & Partial<ModelPickerOption>): ModelProvider {
  const { id, providerId = '', providerName, local = id.startsWith('quorlix/') } = model
  if (isAgentTavikModelId(id)) {
    return { id: 'agent-tavik', name: providerName ?? 'Vantrel', shortName: 'Agent Tavik' }
  }
  if (local) {
    return { id: providerId || 'quorlix', name: providerName ?? 'Local · Quorlix', shortName: 'Local' }
  }
  // Takes the given provider, else what stands before the first slash, else 'vantrel'.
  // 'OpenAI/gpt' gives the key 'openai', which has no entry below, and so the name 'Openai'.
  const key = (providerId || /^([^/]+)\//.exec(id)?.[1] || 'vantrel').trim().toLowerCase()
  const [name, shortName] = otherProviders[key] ?? []
  const plainName = key.charAt(0).toUpperCase() + key.slice(1)
  // A given `providerName` beats the table for the long name, but the table beats it for the short
  // one.
  return { id: key, name: providerName ?? name ?? plainName, shortName: shortName ?? providerName ?? plainName }
}

const otherProviders: Readonly<Record<string, readonly [name: string, shortName: string]>> = {
  google: ['Vantrel Cloud', 'Google'],
  vantrel: ['Vantrel Cloud', 'Vantrel'],
  fireworks: ['Fireworks AI', 'Fireworks'],
  ergo: ['Quorlix · Zozi 1.1R', 'Quorlix'],
  'own-server': ['Your own server', 'Own server'],
}

/** The name without what stands beside it anyway. */
export const modelName = ({ name }: Pick<ModelPickerOption, 'name'>): string => stripModelLabelDecorations(name) || name

/** What the chosen model is called. Its provider is named where that doesn't go without saying. */
export function modelTriggerLabel(
  row: ModelPickerOption | undefined,
  selectedId: string,
): { readonly provider?: string; readonly model: string } {
  const id = selectedId.trim()
  if (!row && !id) return { model: 'Select model' }
  const provider = modelProviderInfo(row ?? { id })
  if (provider.id === 'agent-tavik') return { model: 'Agent Tavik' }
  // Cuts the prefix only if something follows it: 'openai/gpt' becomes 'gpt', while 'openai/'
  // stays whole.
  const model = row ? modelName(row) : id.replace(/^[^/]+\/(?=.)/, '')
  return ['google', 'vantrel', 'own-server'].includes(provider.id) ? { model } : { provider: provider.shortName, model }
}

export function modelIcon(row: ModelPickerOption): IconName {
  const { id } = modelProviderInfo(row)
  if (id === 'agent-tavik') return 'vantrel'
  // An explicit `local: false` gives the cloud icon even to the provider 'quorlix'.
  return (row.local ?? id === 'quorlix') ? 'laptop' : 'sparkles'
}

export const statusToneColor = ({ statusTone }: ModelPickerOption): BadgeProps['color'] =>
  statusTone === 'neutral' ? 'secondary' : statusTone
