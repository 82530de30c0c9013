/*
 * Builds signed evidence for three kinds of machine and puts it through
 * evaluateCloudGpuAttestation, first intact and then with something wrong in it or around it. Two
 * makers sign under roots of their own, which are set in the environment as the trusted ones
 * before each test. The digest of one shared invite goes into the evidence and ties it to that
 * invite. classifyCloudRoute is tested apart, on plain summaries.
 */
import { createHash } from 'node:crypto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CloudTunnelInvite } from '#shared/net/cloud-invite.ts'
import { createTeeMaker } from '#test/peers/tee-evidence.ts'
import { classifyCloudRoute, computeTunnelReportDataDigest, evaluateCloudGpuAttestation } from './attestation.ts'

/**
 * There is no `att`, so the host's own word decides the kind, and no `pq`, so the digest covers
 * just the host key and the session.
 */
const invite: CloudTunnelInvite = {
  v: 1,
  r: 'https://relay.example.org',
  exp: 1,
  zdr: true,
  s: '5'.repeat(32),
  h: 'a'.repeat(64),
  k: 'b'.repeat(64),
}
const digest = computeTunnelReportDataDigest(invite)
const intel = createTeeMaker('P-256')
const amd = createTeeMaker('P-384')

beforeEach(() => {
  // Line breaks are spelled out here as `\n` and left real in the other variable, so both forms
  // have to be read.
  vi.stubEnv('VX_TEE_TDX_ROOT_CA_PEM', intel.root.replaceAll('\n', '\\n'))
  vi.stubEnv('VX_TEE_TRUSTED_ROOT_CA_PEMS', amd.root)
})
afterEach(() => vi.unstubAllEnvs())

/**
 * The told digest is that of the unchanged invite, so a changed `s` makes it differ from the one
 * computed during the check.
 */
const judge = (kind: string, evidence: Buffer, change: Partial<CloudTunnelInvite> = {}) =>
  evaluateCloudGpuAttestation(
    { attestation: { kind, quoteBase64: evidence.toString('base64'), reportDataSha256: digest.toString('hex') } },
    { ...invite, ...change },
  ).attestationKind

function sevSnpReport(change: (report: Buffer) => void = () => {}) {
  const report = Buffer.alloc(1184)
  report[0] = 2
  report[52] = 1
  digest.copy(report, 80)
  change(report)
  // `change` has run before this, and the signature covers the first 672 bytes: a changed report
  // is still signed correctly and must be refused for its content.
  const signature = amd.signByMachine(report.subarray(0, 672))
  // The two halves of the signature, 48 bytes each, are stored in reverse byte order and begin 72
  // bytes apart, so 24 zero bytes follow each.
  Buffer.from(signature.subarray(0, 48)).reverse().copy(report, 672)
  Buffer.from(signature.subarray(48)).reverse().copy(report, 744)
  return Buffer.concat([report, Buffer.from(amd.chain)])
}

function nvidiaBundle() {
  const measurement = createHash('sha256').update('driver').digest()
  const transcript = Buffer.concat([digest, measurement])
  return Buffer.from(
    JSON.stringify({
      format: 'nvidia-cc-spdm-rim-v1',
      spdmVersion: ' 1.2 ',
      certChainPem: amd.chain,
      nonceHex: digest.toString('hex'),
      measurementHex: measurement.toString('hex'),
      spdmTranscriptBase64: transcript.toString('base64'),
      signatureBase64: amd.signByMachine(transcript).toString('base64'),
    }),
  )
}

test('a machine of each kind proves what it is', () => {
  expect(judge('tdx', intel.tdxQuote(digest))).toBe('tdx')
  expect(judge('sev_snp', sevSnpReport())).toBe('sev_snp')
  expect(judge('nvidia_cc', nvidiaBundle())).toBe('nvidia_cc')
  expect(evaluateCloudGpuAttestation({}, invite).attestationKind).toBe('none')
})

// Each reason is looked for as a part of the error's message. In the first case the told digest is
// right and only the one inside the quote is wrong, so the refusal has to come from the verifier
// and not from the comparison before it.
test.for<[string, () => unknown]>([
  ['report_data_mismatch', () => judge('tdx', intel.tdxQuote(createHash('sha256').update('another').digest()))],
  [
    'debug_machine',
    () =>
      judge(
        'tdx',
        intel.tdxQuote(digest, (quote) => quote.writeUInt8(1, 168)),
      ),
  ],
  [
    'debug_machine',
    () =>
      judge(
        'sev_snp',
        sevSnpReport((report) => report.writeUInt8(8, 10)),
      ),
  ],
  ['invalid_signature', () => judge('tdx', changed(intel.tdxQuote(digest), 50))],
  ['invalid_signature', () => judge('sev_snp', changed(sevSnpReport(), 200))],
  ['untrusted_cert_chain', () => judge('tdx', createTeeMaker('P-256').tdxQuote(digest))],
  ['cert_expired', () => judge('tdx', createTeeMaker('P-256', '20210101000000Z').tdxQuote(digest))],
  ['malformed_quote', () => judge('tdx', Buffer.alloc(769))],
  ['zdr=false', () => judge('tdx', intel.tdxQuote(digest), { zdr: false })],
  ['missing quote or report_data mismatch', () => judge('tdx', intel.tdxQuote(digest), { s: '6'.repeat(32) })],
  // What the invite names can't be talked down, nor replaced by another kind.
  ['missing quote', () => evaluateCloudGpuAttestation({ attestationKind: 'none' }, { ...invite, att: 'tdx' })],
  ['unsupported_version', () => judge('nvidia_cc', nvidiaBundle(), { att: 'tdx' })],
  ['attestationKind=none', () => judge('sgx', Buffer.alloc(9))],
  ['did not supply a required', () => evaluateCloudGpuAttestation({}, invite, true)],
])('refuses: %s', ([reason, work]) => {
  expect(work).toThrow(reason)
})

test('only listed measurements are taken, if there is a list', () => {
  // A blank entry and capital letters in the list must not keep the measurement from matching.
  vi.stubEnv('VX_TEE_ALLOWED_MEASUREMENTS', ` ,${'AB'.repeat(48)}`)
  expect(judge('tdx', intel.tdxQuote(digest))).toBe('tdx')
  vi.stubEnv('VX_TEE_ALLOWED_MEASUREMENTS', 'abcd')
  expect(() => judge('tdx', intel.tdxQuote(digest))).toThrow('measurement_not_allowed')
})

test('a host is trusted as far as its proof goes', () => {
  const proved = { quotePresent: true, reportDataBoundToHostSid: true, hwSigVerified: true, zdrVerified: true }
  expect(classifyCloudRoute({ ...proved, attKind: 'tdx' })).toBe('confidential_cloud')
  expect(classifyCloudRoute({ ...proved, attKind: 'tdx', zdrVerified: false })).toBe('deny')
  expect(classifyCloudRoute({ ...proved, attKind: 'none' })).toBe('deny')
  expect(classifyCloudRoute({ ...proved, attKind: 'none', quotePresent: false })).toBe('external_cloud')
  expect(classifyCloudRoute({ ...proved, attKind: 'sgx' })).toBe('deny')
})

/**
 * Flips the lowest bit of one byte in the buffer it was given, so the evidence has to be made
 * afresh for each case.
 */
function changed(evidence: Buffer, at: number): Buffer {
  evidence[at]! ^= 1
  return evidence
}
