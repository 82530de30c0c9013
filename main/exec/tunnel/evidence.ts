import { createPublicKey, type KeyObject, timingSafeEqual, verify, type X509Certificate } from 'node:crypto'
import { EvidenceError, loadX509Certificates } from './certificate-chain.ts'

/** Machines that can prove what they run, and that nobody reads along. */
export type TeeKind = 'tdx' | 'sev_snp' | 'nvidia_cc'

/** Whom evidence has to come from. */
export interface TeeTrust {
  readonly roots: readonly X509Certificate[]
  /** Hex digests of what the machine may have started. Without them it may be anything. */
  readonly measurements?: ReadonlySet<string>
}

export type EvidenceProblem =
  | 'malformed_quote'
  | 'unsupported_version'
  | 'invalid_tee_type'
  | 'invalid_signature'
  | 'report_data_mismatch'
  | 'measurement_not_allowed'
  /** Whoever runs such a machine can read its memory. */
  | 'debug_machine'

const rootVariables = {
  tdx: 'VX_TEE_TDX_ROOT_CA_PEM',
  sev_snp: 'VX_TEE_SEV_SNP_ARK_PEM',
  nvidia_cc: 'VX_TEE_NVIDIA_CC_ROOT_CA_PEM',
} as const

/** No maker is trusted from the start: roots and digests come from environment variables. */
export function readTeeTrust(kind: TeeKind, env: NodeJS.ProcessEnv = process.env): TeeTrust {
  const pems = [env[rootVariables[kind]], env.VX_TEE_TRUSTED_ROOT_CA_PEMS]
  const measurements = (env.VX_TEE_ALLOWED_MEASUREMENTS ?? '').split(',').map((hex) => hex.trim().toLowerCase())
  const allowed = new Set(measurements.filter(Boolean))
  return {
    roots: pems.flatMap((pem) => loadX509Certificates((pem ?? '').replaceAll('\\n', '\n'))),
    ...(allowed.size > 0 && { measurements: allowed }),
  }
}

export const refuse = (code: EvidenceProblem, message: string) => new EvidenceError<EvidenceProblem>(code, message)

export function checkMeasurement(kind: TeeKind, measurement: string, { measurements }: TeeTrust): void {
  if (!measurements || measurements.has(measurement)) return
  const message = `Hardware ${kind} measurement ${measurement} is not in the trusted measurement allowlist.`
  throw refuse('measurement_not_allowed', message)
}

/** Evidence of another session, or of another machine, says nothing. `reportData` begins with what the machine was given. */
export function checkReportDataBinding(kind: TeeKind, reportData: Buffer, digest: Buffer): void {
  if (timingSafeEqual(reportData.subarray(0, digest.length), digest)) return
  const message = `Hardware ${kind} quote report_data prefix does not match expected PQ-bound tunnel digest.`
  throw refuse('report_data_mismatch', message)
}

/** `signature` is r and s, one after the other. */
export function isSigned(hash: 'sha256' | 'sha384', content: Buffer, key: KeyObject, signature: Buffer): boolean {
  return verify(hash, content, { key, dsaEncoding: 'ieee-p1363' }, signature)
}

/** A key on the curve P-256, given as its point. */
export function readP256Key(point: Buffer): KeyObject {
  const [x, y] = [point.subarray(0, 32), point.subarray(32)].map((part) => part.toString('base64url'))
  return createPublicKey({ key: { kty: 'EC', crv: 'P-256', x, y }, format: 'jwk' })
}

export function isOnCurve(key: KeyObject, curve: 'prime256v1' | 'secp384r1'): boolean {
  return key.asymmetricKeyType === 'ec' && key.asymmetricKeyDetails?.namedCurve === curve
}
