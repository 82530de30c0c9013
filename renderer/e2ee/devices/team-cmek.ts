/*
 * Registers a team's key with the cloud and evicts its cached copies, both through the registry's
 * `post`. Each function trims its input and refuses blanks before anything is sent. `answered`
 * then turns the reply into an outcome, filling absent fields from the input or from defaults, and
 * a failed request into a refusal.
 */
import { booleanOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { type Outcome, refusal } from './outcome.ts'
import type { E2eeRegistry } from './registry.ts'

/** A team's own key, in its own key management service, with which the cloud seals what it stores for the team. */
export interface TeamCmek {
  readonly cmkKeyId: string
  readonly teamId: string
  readonly kmsProvider: 'gcp_kms' | 'aws_kms'
  readonly kmsKeyResource: string
  readonly kmsKeyVersion: string | null
  readonly keyEpoch: number
  readonly status: 'active' | 'disabled' | 'unreachable'
  readonly verifiedAtMs: number
}

export interface CmekInput {
  readonly teamId: string
  readonly kmsKeyResource: string
  readonly kmsProvider: TeamCmek['kmsProvider']
  readonly serviceAccountEmail?: string
}

export async function registerTeamCmek(
  registry: E2eeRegistry,
  input: CmekInput,
): Promise<Outcome<{ result: TeamCmek }>> {
  const [teamId, kmsKeyResource] = [input.teamId.trim(), input.kmsKeyResource.trim()]
  if (!teamId) return { ok: false, message: 'Select an active team before configuring Enterprise CMEK.' }
  if (!kmsKeyResource) {
    const example = 'projects/.../locations/.../keyRings/.../cryptoKeys/...'
    return { ok: false, message: `Enter a Cloud KMS key resource URI (e.g. ${example}).` }
  }
  const serviceAccountEmail = input.serviceAccountEmail?.trim()
  // An absent or blank email spreads to nothing, so the field is missing from the body rather than
  // sent empty.
  const body = { kmsKeyResource, kmsProvider: input.kmsProvider, ...(serviceAccountEmail && { serviceAccountEmail }) }
  return answered(registry.post(pathOf(teamId), body, 'CMEK verification failed'), (answer) => {
    // Only `disabled` and `unreachable` are taken over as they are; every other answer, even a
    // missing status, reads as `active`.
    const status = textOf(answer.status)
    return {
      cmkKeyId: textOf(answer.cmkKeyId) ?? '',
      teamId: trimmedTextOf(answer.teamId) ?? teamId,
      kmsProvider: answer.kmsProvider === 'aws_kms' ? 'aws_kms' : 'gcp_kms',
      kmsKeyResource: trimmedTextOf(answer.kmsKeyResource) ?? kmsKeyResource,
      kmsKeyVersion: textOf(answer.kmsKeyVersion) ?? null,
      keyEpoch: numberOf(answer.keyEpoch) ?? 1,
      status: status === 'disabled' || status === 'unreachable' ? status : 'active',
      verifiedAtMs: numberOf(answer.verifiedAtMs) ?? Date.now(),
    }
  })
}

export interface CmekEviction {
  /**
   * What the cloud reports about the eviction, true if it says nothing. The outcome around it has
   * its own `ok`, which only tells that the request was answered.
   */
  readonly ok: boolean
  readonly teamId: string
  readonly evictedCount: number
}

/** Makes the cloud ask the team's service anew. */
export async function evictTeamCmekCache(
  registry: E2eeRegistry,
  id: string,
): Promise<Outcome<{ result: CmekEviction }>> {
  const teamId = id.trim()
  if (!teamId) return { ok: false, message: 'Team ID is required to evict cached CMEK keys.' }
  const asked = registry.post(`${pathOf(teamId)}/evict`, {}, 'Failed to evict cached CMEK keys')
  return answered(asked, (answer) => ({
    ok: booleanOf(answer.ok) ?? true,
    teamId: trimmedTextOf(answer.teamId) ?? teamId,
    evictedCount: numberOf(answer.evictedCount) ?? 0,
  }))
}

/**
 * Encoding keeps the id within one path segment: `a/b` becomes `/api/teams/a%2Fb/cmk`.
 */
const pathOf = (teamId: string) => `/api/teams/${encodeURIComponent(teamId)}/cmk`

/**
 * An answer that isn't a record is read as an empty one, so the defaults apply. `refusal` handles
 * only a rejected request; an error thrown by `read` would still reject.
 */
const answered = <Result>(
  asked: Promise<unknown>,
  read: (answer: Readonly<Record<string, unknown>>) => Result,
): Promise<Outcome<{ result: Result }>> =>
  asked.then((answer) => ({ ok: true, result: read(recordOf(answer) ?? {}) }), refusal)
