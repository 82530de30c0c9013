import type { ErgoStatus } from '#shared/contracts/status.ts'
import { cloudProviderId, defaultCloudModelId } from '#shared/models/cloud-models.ts'
import { ERGO_MODEL_OPTION_ID, FIREWORKS_MODEL_OPTION_ID, SUBQ_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import type { LocalFailure, TavikUnavailableFallback } from '../engine/options.ts'
import type { SplitRouting } from '../exec/routing/split-routing.ts'
import type { ProviderStatuses } from '../inference/status/provider-statuses.ts'
import { hasNothingLocal } from '../local-servers/qwen4/missing-parts.ts'

export interface FallbackSources {
  readonly splitRouting: SplitRouting
  readonly providers: Pick<ProviderStatuses, 'fireworks' | 'subq'>
  /** Pages hear what is new of it. */
  readonly askErgoServer: () => Promise<ErgoStatus>
  /** Null when nobody is signed in, or when the cloud isn't wanted. */
  readonly getCloudAuthHeader: () => Promise<string | null>
}

/**
 * Who answers when no server on this computer can: another computer of the person's own, the cloud, or whoever they have a
 * key or an address for. Nobody, if they don't want that.
 */
export async function findFallback(
  { conversationId = '', localError }: LocalFailure,
  { askErgoServer, getCloudAuthHeader, providers, splitRouting }: FallbackSources,
): Promise<TavikUnavailableFallback | null> {
  if (splitRouting.describeSplitRoutingTargets(conversationId).failoverPolicy === 'fail_closed') return null
  const reason = summarizeLocalFailure(localError)
  const host = await splitRouting.router.resolveFallbackRemoteRoute(conversationId)
  if (host) return { reroutedRemote: true, routeLabel: `${host.hostLabel} (Tailscale)`, reason }
  const [fireworks, subq] = [providers.fireworks.current, providers.subq.current]
  // One that is known to be away would only hide why the own model failed.
  const candidates = [
    [await getCloudAuthHeader().catch(() => null), `${cloudProviderId}/${defaultCloudModelId}`, 'Vantrel Cloud'],
    [
      fireworks.configured && (fireworks.reachable || fireworks.checkedAtMs === 0),
      FIREWORKS_MODEL_OPTION_ID,
      'Fireworks',
    ],
    [subq.configured && (subq.reachable || !subq.error), SUBQ_MODEL_OPTION_ID, 'SubQ'],
  ] as const
  const found = candidates.find(([isThere]) => isThere)
  if (found) return { fallbackModelId: found[1], routeLabel: found[2], reason }
  // It may have started after this program. One that is away says so itself, and is asked until it is back.
  const { configured, reachable } = await askErgoServer()
  const isAsked = configured && (reachable || hasNothingLocal(localError))
  return isAsked ? { fallbackModelId: ERGO_MODEL_OPTION_ID, routeLabel: 'Ergo', reason } : null
}

const longestReason = 140

/** The first sentence or line. */
function summarizeLocalFailure(error: string): string {
  const [sentence = ''] = error.trim().split(/\n|(?<=[.!?])\s/)
  if (!sentence) return 'Local Agent Tavik unavailable'
  return sentence.length > longestReason ? `${sentence.slice(0, longestReason - 3)}…` : sentence
}
