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
