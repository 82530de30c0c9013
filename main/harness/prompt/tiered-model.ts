import { cloudProviderId } from '#shared/models/cloud-models.ts'

export interface TieredModelRequest {
  readonly enabled: boolean
  readonly providerID: string
  readonly currentModelId: string
  readonly agent: string
  readonly kind: string
  /** The call that started this subagent has named a model. */
  readonly hasExplicitSubagentModelOverride: boolean
  readonly fastModelOverride?: string
}

export interface TieredModelChoice {
  /** Null leaves the request its model. */
  readonly nextModelId: string | null
  readonly reason: 'title' | 'subagent_fast' | null
}

const fastCloudModel = 'google/gemini-3.8-flash'
const same: TieredModelChoice = { nextModelId: null, reason: null }

/** Titles and scouts need no thorough model. */
export function chooseTieredModel(request: TieredModelRequest): TieredModelChoice {
  const { enabled, providerID, currentModelId, kind } = request
  const nextModelId = enabled && pickFastModel(providerID.trim(), currentModelId.trim(), request.fastModelOverride)
  if (!nextModelId) return same
  const role = request.agent.trim().toLowerCase()
  if (kind === 'title' || role === 'title') return { nextModelId, reason: 'title' }
  const isScout = role === 'explore' || role === 'past_chat'
  if (kind !== 'primary' || !isScout || request.hasExplicitSubagentModelOverride) return same
  return { nextModelId, reason: 'subagent_fast' }
}

/** Null when the provider has none, or when it is the current one already. */
export function pickFastModel(providerID: string, currentModelId: string, override = ''): string | null {
  const usual = providerID === cloudProviderId ? fastCloudModel : null
  const fast = override.trim() || usual
  return fast === currentModelId ? null : fast
}
