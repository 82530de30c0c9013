import { recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { AntigravityTier } from '../runner-events.ts'

/** Reads the person's plan with the maker from what the agent says beside the protocol. */
export function parseAntigravityTier(value: unknown): AntigravityTier | null {
  const told = recordOf(value)
  const tier = recordOf((recordOf(told?.antigravity) ?? told)?.tier)
  const name = trimmedTextOf(tier?.name)
  return name ? { id: trimmedTextOf(tier?.id) ?? null, name, upgradeUri: makersAddress(tier?.upgradeUri) } : null
}

/** People are led there to pay, so it has to be the maker's own. */
function makersAddress(value: unknown): string | null {
  const url = URL.parse(textOf(value)?.trim() ?? '')
  return url?.protocol === 'https:' && /(?:^|\.)(?:google\.com|google)$/.test(url.hostname) ? url.href : null
}
