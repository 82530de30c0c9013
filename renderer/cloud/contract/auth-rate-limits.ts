/*
 * Declares the arguments and answers of calls that count mail sign-in attempts within time
 * windows. A start is checked and counted in one mutation. Verification is split: a query checks
 * without counting, and separate mutations record a failure or clear the count.
 */
import { group, internalMutation, internalQuery } from './define.ts'
import { flag, maybe, number, record, text } from './fields.ts'

/** How often somebody may ask for a sign-in by mail, and mistype its code. Addresses are known by their digest alone. */

const codeLimits = {
  ...text('emailHash'),
  ...maybe(number('shortLimit shortWindowMs hourlyLimit hourlyWindowMs nowMs')),
}
const RateLimitDecision = record({
  ...flag('allowed'),
  ...text('policyName'),
  ...number('count limit remaining windowSeconds resetSeconds resetAtMs'),
})

const MagicVerifyFailureCounts = record({
  ...number('shortCount shortLimit shortRemaining shortResetAtMs'),
  ...number('hourlyCount hourlyLimit hourlyRemaining hourlyResetAtMs'),
})

/**
 * The group lists no table of its own, and limits, windows and the clock are optional in the calls
 * that take them.
 */
export const authRateLimits = group('authRateLimits', {
  tables: {},
  functions: {
    checkAndConsumeMagicStart: internalMutation(
      { ...text('emailHash'), ...maybe(number('limit windowMs nowMs')) },
      RateLimitDecision,
    ),
    checkMagicVerifyAllowed: internalQuery(codeLimits, RateLimitDecision),
    recordMagicVerifyFailure: internalMutation(codeLimits, MagicVerifyFailureCounts),
    resetMagicVerify: internalMutation(text('emailHash'), record(number('cleared'))),
  },
})
