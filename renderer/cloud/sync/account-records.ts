/*
 * Turns untyped answers about credits, the account's profile and GitHub into records with fixed
 * fields. Each decoder reads fields one by one and puts null or false where one can't be used.
 * Credits and profile give null as a whole when their key field is missing, while the GitHub
 * status always gives a record.
 */
import { numberOf, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { count } from '#shared/json/readers.ts'
import type { CloudCreditStatus } from '../records/credits.ts'

/** What the backend tells of an account. Null when it can't be read. */

const STARTER_CLAIMS = 50

export function decodeCreditStatus(value: unknown): CloudCreditStatus | null {
  const status = recordOf(value)
  // Without a numeric balance the whole answer counts as unreadable, so that no made-up balance is
  // shown.
  if (!status || numberOf(status.balanceUsdMicros) === undefined) return null
  const grant = recordOf(status.starterGrant)
  // A cap of 0 falls back to 50 as well. With 12 claims used of 50, 38 remain; with 60 used, the
  // remainder stays at 0 and the cap counts as reached, whatever the backend's own flag says.
  const cap = count(status.starterClaimsCap) || STARTER_CLAIMS
  const used = count(status.starterClaimsUsed)
  return {
    balanceUsdMicros: count(status.balanceUsdMicros),
    starterClaimed: status.starterClaimed === true,
    starterClaimsUsed: used,
    starterClaimsCap: cap,
    starterClaimsRemaining: Math.max(0, cap - used),
    starterCapReached: status.starterCapReached === true || used >= cap,
    nearestExpiryMs: numberOf(status.nearestExpiryMs) ?? null,
    expired: grant?.expired === true,
    githubLogin: trimmedTextOf(grant?.githubLogin) ?? null,
  }
}

export interface CloudAccountProfile {
  email: string | null
  displayName: string | null
}

export function decodeAccountProfile(value: unknown): CloudAccountProfile | null {
  const account = recordOf(value)
  // The account id only proves that this is an account; it isn't passed on. An email in the
  // profile goes before the one of the account.
  if (!trimmedTextOf(account?.accountId)) return null
  const profile = recordOf(account?.profile)
  return {
    email: trimmedTextOf(profile?.email) ?? trimmedTextOf(account?.email) ?? null,
    displayName: trimmedTextOf(profile?.displayName) ?? null,
  }
}

export interface CloudGitHubStatus {
  connected: boolean
  login: string | null
  /** The person has to allow it anew. */
  needsReauth: boolean
}

/** No record means that no account of theirs is connected. */
export function decodeGitHubStatus(value: unknown): CloudGitHubStatus {
  // Only a real `true` counts, so a text or a number in its place reads as false.
  const status = recordOf(value)
  return {
    connected: status?.connected === true,
    login: trimmedTextOf(status?.login) ?? null,
    needsReauth: status?.needsReauth === true,
  }
}
