import { numberOf, recordOf, textOf } from '#shared/json/fields.ts'

/** The credit balance as the cloud pushes it. Money is kept in millionths of a US dollar. */
export interface CloudCreditStatus {
  balanceUsdMicros: number
  starterClaimed: boolean
  starterClaimsUsed: number
  starterClaimsCap: number
  starterClaimsRemaining: number
  starterCapReached: boolean
  nearestExpiryMs: number | null
  expired: boolean
  githubLogin: string | null
}

/** What the page knows of the account's credits and of the GitHub account that is linked with it. */
export interface CreditsStatus extends CloudCreditStatus {
  /** False until the first answer. */
  loaded: boolean
  eligibleToClaim: boolean
  githubConnected: boolean
  githubAlreadyClaimedByOther: boolean
  githubAccountTooNew: boolean
  githubAccountAgeDays: number | null
}

export const unknownCredits: Readonly<CreditsStatus> = {
  loaded: false,
  balanceUsdMicros: 0,
  starterClaimed: false,
  eligibleToClaim: false,
  starterClaimsUsed: 0,
  starterClaimsCap: 50,
  starterClaimsRemaining: 0,
  starterCapReached: true,
  githubConnected: false,
  githubLogin: null,
  githubAlreadyClaimedByOther: false,
  githubAccountTooNew: false,
  githubAccountAgeDays: null,
  nearestExpiryMs: null,
  expired: false,
}

/** Reads the host's answer about the credits. Null when it tells no balance. */
export function decodeCreditsStatus(value: unknown): CreditsStatus | null {
  const answer = recordOf(value)
  const told = recordOf(answer?.status) ?? answer
  const balance = numberOf(told?.balanceUsdMicros)
  if (!told || balance === undefined) return null
  return {
    // The starter grant is closed, whatever the host says of it.
    ...unknownCredits,
    loaded: true,
    balanceUsdMicros: count(balance),
    starterClaimed: told.starterClaimed === true,
    starterClaimsUsed: count(told.starterClaimsUsed),
    starterClaimsCap: count(told.starterClaimsCap) || unknownCredits.starterClaimsCap,
    githubConnected: told.githubConnected === true,
    githubLogin: textOf(told.githubLogin)?.trim() || null,
    githubAlreadyClaimedByOther: told.githubAlreadyClaimedByOther === true,
    githubAccountTooNew: told.githubAccountTooNew === true,
    githubAccountAgeDays: numberOf(told.githubAccountAgeDays) ?? null,
    nearestExpiryMs: numberOf(told.nearestExpiryMs) ?? null,
    expired: recordOf(told.starterGrant)?.expired === true,
  }
}

const count = (value: unknown) => Math.max(0, Math.trunc(numberOf(value) ?? 0))
