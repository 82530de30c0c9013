/*
 * Decides whether a rented GPU host is accepted, and as what. The evaluation settles the kind of
 * hardware from the invite and the host's answer, has the evidence checked if there is a kind, and
 * then reports the host's details. The check compares digests first, then lets the verifier of
 * that kind read the evidence, and last asks classifyCloudRoute for the verdict. A refusal is an
 * error, so a refused host yields no details.
 */
import { createHash, timingSafeEqual } from 'node:crypto'
import { booleanOf, type JsonRecord, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import type { CloudTunnelInvite } from '#shared/net/cloud-invite.ts'
import { base64UrlDecode } from '#shared/text/base64.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { EvidenceError } from './certificate-chain.ts'
import { readTeeTrust, type TeeKind } from './evidence.ts'
import { verifyNvidiaCcBundle } from './nvidia-bundle.ts'
import { tunnelLabels } from './session-keys.ts'
import { verifySevSnpReport } from './sev-snp-report.ts'
import { verifyTdxQuote } from './tdx-quote.ts'
import type { CloudGpuTelemetry } from './transport.ts'

/**
 * A verifier refuses by throwing; what it returns isn't used.
 */
const verifiers = { tdx: verifyTdxQuote, sev_snp: verifySevSnpReport, nvidia_cc: verifyNvidiaCcBundle }

/**
 * What a rented GPU is, by what it tells and what the invite says of it. Fails when it claims to be protected hardware and
 * can't prove that. What the invite has promised must be proved, whatever the host says later.
 */
export function evaluateCloudGpuAttestation(
  told: JsonRecord,
  invite: CloudTunnelInvite,
  isProofRequired = false,
): CloudGpuTelemetry {
  const zdr = booleanOf(told.zdr) ?? invite.zdr === true
  const attestation = recordOf(told.attestation)
  // The invite goes first: if it says `tdx` and the host tells `none`, the kind stays `tdx` and
  // evidence is demanded. An unknown name such as `sgx` counts as no kind.
  const kind = kindOf(invite.att) ?? kindOf(textOf(attestation?.kind) ?? told.attestationKind)
  if (!kind && attestation) {
    throw new Error('Cloud GPU sent unexpected attestation quote with attestationKind=none.')
  }
  if (!kind && isProofRequired) {
    throw new Error('Cloud GPU did not supply a required Confidential Computing attestation quote.')
  }
  // A kind without evidence ends here too: `{}` gives zero bytes of evidence, which `verify`
  // refuses.
  if (kind) verify(kind, attestation ?? {}, invite, zdr)

  const backend = textOf(told.backend)?.toLowerCase()
  const [model] = Array.isArray(told.models) ? told.models : []
  const { contextTokens, mtpReady, visionReady } = recordOf(model) ?? {}
  return {
    hostId: textOf(told.hostId) || invite.h,
    label: textOf(told.label) || invite.label || 'Cloud GPU',
    backend: backend === 'cuda' || backend === 'metal' ? backend : 'unknown',
    gpuName: textOf(told.gpuName) || undefined,
    contextTokens: numberOf(contextTokens),
    mtpReady: booleanOf(mtpReady),
    visionReady: booleanOf(visionReady),
    zdr,
    attestationKind: kind ?? 'none',
  }
}

/** What is known of a host's proof. */
export interface AttestationSummary {
  readonly attKind: string
  readonly quotePresent: boolean
  readonly reportDataBoundToHostSid: boolean
  /**
   * In `verify` this stands for the verifier's whole judgement: an expired certificate or a
   * measurement that isn't listed makes it false as well.
   */
  readonly hwSigVerified: boolean
  /** It keeps nothing. */
  readonly zdrVerified: boolean
}

/** How far a host is trusted: as protected hardware, as anybody's computer, or not at all. */
export function classifyCloudRoute(summary: AttestationSummary): 'external_cloud' | 'confidential_cloud' | 'deny' {
  const { attKind, hwSigVerified, quotePresent, reportDataBoundToHostSid, zdrVerified } = summary
  if (attKind === 'none') return quotePresent ? 'deny' : 'external_cloud'
  const isProved = quotePresent && reportDataBoundToHostSid && hwSigVerified && zdrVerified
  // An unknown kind is denied even if all four flags are true.
  return kindOf(attKind) && isProved ? 'confidential_cloud' : 'deny'
}

/** What the machine had to put into its evidence, so that it proves this tunnel's end and no other. */
export function computeTunnelReportDataDigest({ h: hostKey, pq, s: sessionId }: CloudTunnelInvite): Buffer {
  // The key goes in as bytes and the session as text: 64 hex digits give 32 bytes, and a session
  // of 32 plain characters gives 32 more.
  const parties = [Buffer.from(hostKey, 'hex'), Buffer.from(sessionId)]
  const hash = createHash('sha256')
  if (!pq) return hash.update(Buffer.concat(parties)).digest()
  const key = createHash('sha256').update(base64UrlDecode(pq) ?? new Uint8Array())
  return hash.update(Buffer.concat([Buffer.from(tunnelLabels.attestation), ...parties, key.digest()])).digest()
}

function verify(kind: TeeKind, attestation: JsonRecord, invite: CloudTunnelInvite, zdr: boolean): void {
  const evidence = Buffer.from(textOf(attestation.quoteBase64) ?? '', 'base64')
  const digest = computeTunnelReportDataDigest(invite)
  const given = Buffer.from(textOf(attestation.reportDataSha256)?.trim() ?? '', 'hex')
  // timingSafeEqual throws on unequal lengths, so these are compared first; a missing digest has
  // length 0 and isn't bound.
  const isBound = given.length === digest.length && timingSafeEqual(given, digest)
  if (evidence.length === 0 || !isBound) {
    const expected = `expected ${digest.toString('hex')}`
    throw new Error(`Cloud GPU ${kind} attestation refused: missing quote or report_data mismatch (${expected}).`)
  }
  // The verifier's error is kept and not passed on at once, so that one message can tell both
  // outcomes, such as `hwSigVerified=false, zdr=true` followed by `invalid_signature`.
  let problem = ''
  try {
    verifiers[kind](evidence, digest, readTeeTrust(kind))
  } catch (error) {
    problem = ` (${error instanceof EvidenceError ? `${error.code}: ` : ''}${messageOf(error)})`
  }
  const summary = { attKind: kind, quotePresent: true, reportDataBoundToHostSid: true, hwSigVerified: !problem }
  if (classifyCloudRoute({ ...summary, zdrVerified: zdr }) === 'confidential_cloud') return
  const outcome = `hwSigVerified=${!problem}, zdr=${zdr}`
  throw new Error(`Cloud GPU ${kind} attestation failed verification (${outcome})${problem}.`)
}

function kindOf(value: unknown): TeeKind | undefined {
  return value === 'tdx' || value === 'sev_snp' || value === 'nvidia_cc' ? value : undefined
}
