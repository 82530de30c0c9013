/*
 * Checks how `decodeCreditsStatus` treats missing balances, odd numbers and claims of eligibility.
 */
import { expect, test } from 'vitest'
import { decodeCreditsStatus } from './credits.ts'

test('credits are known once a balance is told', () => {
  expect([null, { ok: false, error: 'Not logged in.' }, { status: {} }].map(decodeCreditsStatus)).toEqual([
    null,
    null,
    null,
  ])
  // The inner `status` wins over the outer balance. -3.7 is cut to -3 and raised to 0, and a cap
  // of 0 falls back to 50.
  expect(decodeCreditsStatus({ balanceUsdMicros: 1, status: { balanceUsdMicros: -3.7, starterClaimsCap: 0 } })).toEqual(
    expect.objectContaining({ loaded: true, balanceUsdMicros: 0, starterClaimsCap: 50 }),
  )
  const claimable = { balanceUsdMicros: 5, eligibleToClaim: true, starterClaimsRemaining: 3, githubLogin: ' ann ' }
  expect(decodeCreditsStatus(claimable)).toMatchObject({
    eligibleToClaim: false,
    starterClaimsRemaining: 0,
    starterCapReached: true,
    githubLogin: 'ann',
  })
})
