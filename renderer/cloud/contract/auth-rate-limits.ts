import { group, internalMutation, internalQuery } from './define.ts'
import { flag, maybe, number, record, text } from './fields.ts'

/** How often somebody may ask for a sign-in by mail, and mistype its code. Addresses are known by their digest alone. */

const codeLimits = {
  ...text('emailHash'),
  ...maybe(number('shortLimit shortWindowMs hourlyLimit hourlyWindowMs nowMs')),
}
const Decision = record({
  ...flag('allowed'),
  ...text('policyName'),
  ...number('count limit remaining windowSeconds resetSeconds resetAtMs'),
})

export const authRateLimits = group('authRateLimits', {
  tables: {},
  functions: {
    checkAndConsumeMagicStart: internalMutation(
      { ...text('emailHash'), ...maybe(number('limit windowMs nowMs')) },
      Decision,
    ),
    checkMagicVerifyAllowed: internalQuery(codeLimits, Decision),
    recordMagicVerifyFailure: internalMutation(
      codeLimits,
      record({
        ...number('shortCount shortLimit shortRemaining shortResetAtMs'),
        ...number('hourlyCount hourlyLimit hourlyRemaining hourlyResetAtMs'),
      }),
    ),
    resetMagicVerify: internalMutation(text('emailHash'), record(number('cleared'))),
  },
})
