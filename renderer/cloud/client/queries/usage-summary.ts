/*
 * Describes the usage summary of an account as a schema, takes the type of the same name from it,
 * and gives a summary with nothing used.
 */
import type { Schema } from 'effect'
import { flag, list, maybe, nullable, number, oneOf, record, text } from '../../contract/fields.ts'

/** What an account has used, and how full the plans are by which it uses models elsewhere. */

const ProviderUsage = record({
  ...text('id provider profile plan'),
  status: oneOf('observed stale unavailable signed_out'),
  ...flag('limited'),
  ...number('limitResetSec'),
  windows: list(record({ ...text('label'), ...number('usedPct resetAtSec') })),
  ...text('note'),
})

/**
 * The optional group needs care when read: the expiry can be missing or null, and a missing
 * starter flag is not the same as false.
 */
export const UsageSummary = record({
  ...number('updatedAtMs'),
  source: oneOf('cloud desktop'),
  ...number('todayTokens todayInputTokens todayOutputTokens todayCachedTokens'),
  ...number('todayUsdMicros monthUsdMicros usdCreditsMicros'),
  ...maybe({ ...nullable(number('creditsExpiresAtMs')), ...flag('starterClaimed starterCapReached') }),
  ...number('activeRuns activeSessionContextPct'),
  providers: list(ProviderUsage),
})
export interface UsageSummary extends Schema.Schema.Type<typeof UsageSummary> {}

/**
 * It leaves out the optional credit fields, so whoever shows it must cope without them. A new
 * required field has to be added here too, or the type no longer fits.
 */
export const noUsage: UsageSummary = {
  updatedAtMs: 0,
  source: 'cloud',
  todayTokens: 0,
  todayInputTokens: 0,
  todayOutputTokens: 0,
  todayCachedTokens: 0,
  todayUsdMicros: 0,
  monthUsdMicros: 0,
  usdCreditsMicros: 0,
  activeRuns: 0,
  activeSessionContextPct: 0,
  providers: [],
}
