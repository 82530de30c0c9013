/*
 * Checks a GPU's evidence, a JSON bundle, in steps that each throw a refusal when they fail. The
 * cheap checks of format, nonce and measurement come first, then the transcript is searched for
 * both values, and last come the certificate chain and the signature. The signature covers just
 * the transcript, so the bundle's own fields count only through their bytes being found in it.
 */
import { verify } from 'node:crypto'
import { parseRecord, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { EvidenceError, verifyTeeCertChain } from './certificate-chain.ts'
import { checkMeasurement, isOnCurve, refuse, type TeeTrust } from './evidence.ts'

const spdmVersions = ['1.1', '1.2', '1.3']
const shortestPart = 64
/** Longer or shorter signatures are in DER. */
const plainSignatureBytes = 96

/** The digest of what an NVIDIA GPU has started, by the messages that it has signed. Fails when it isn't proved. */
export function verifyNvidiaCcBundle(evidence: Buffer, digest: Buffer, trust: TeeTrust): string {
  const bundle = parseRecord(evidence.toString())
  if (!bundle) throw refuse('malformed_quote', 'NVIDIA CC attestation bundle must be a JSON object.')
  if (bundle.format !== 'nvidia-cc-spdm-rim-v1') {
    const format = textOf(bundle.format) ?? 'missing'
    throw refuse('unsupported_version', `Unsupported NVIDIA CC attestation format '${format}'.`)
  }
  const version = trimmedTextOf(bundle.spdmVersion) ?? ''
  if (!spdmVersions.includes(version)) {
    throw refuse('unsupported_version', `Unsupported NVIDIA CC SPDM version '${version}'.`)
  }
  const nonce = hexOf(bundle.nonceHex)
  if (nonce?.length !== 32) throw refuse('report_data_mismatch', 'NVIDIA CC bundle missing valid 32-byte nonceHex.')
  const measurement = hexOf(bundle.measurementHex)
  // A missing or malformed value is undefined here, differs from both lengths and is refused too.
  if (measurement?.length !== 32 && measurement?.length !== 48) {
    const message = 'NVIDIA CC bundle missing valid 32-byte or 48-byte RIM measurementHex.'
    throw refuse('malformed_quote', message)
  }
  if (!nonce.equals(digest)) {
    const message = 'NVIDIA CC attestation nonce does not match expected PQ-bound tunnel report_data.'
    throw refuse('report_data_mismatch', message)
  }
  // Going through bytes makes the digits lowercase however the bundle wrote them, here and in the
  // returned value.
  checkMeasurement('nvidia_cc', measurement.toString('hex'), trust)

  // Decoding doesn't throw on a missing part or on stray characters; it yields fewer bytes, which
  // the length check below has to catch.
  const [transcript, signature] = [bundle.spdmTranscriptBase64, bundle.signatureBase64].map((part) =>
    Buffer.from(textOf(part) ?? '', 'base64'),
  ) as [Buffer, Buffer]
  if (transcript.length < shortestPart || signature.length < shortestPart) {
    throw refuse('malformed_quote', 'NVIDIA CC bundle missing SPDM transcript or signature.')
  }
  if (!transcript.includes(nonce)) {
    const message = 'NVIDIA CC SPDM transcript does not bind the expected PQ report_data nonce.'
    throw refuse('report_data_mismatch', message)
  }
  if (!transcript.includes(measurement)) {
    const message = 'NVIDIA CC SPDM transcript does not contain the declared RIM measurement digest.'
    throw refuse('malformed_quote', message)
  }
  const { publicKey: key } = verifyTeeCertChain('nvidia_cc', textOf(bundle.certChainPem) ?? '', trust.roots)
  if (!isOnCurve(key, 'secp384r1')) {
    const message = 'NVIDIA CC GPU attestation leaf certificate must use an ECDSA P-384 public key.'
    throw new EvidenceError('untrusted_cert_chain', message)
  }
  // A plain P-384 signature is two numbers of 48 bytes, together 96. Node has to be told which
  // form it gets.
  const dsaEncoding = signature.length === plainSignatureBytes ? 'ieee-p1363' : 'der'
  if (verify('sha384', transcript, { key, dsaEncoding }, signature)) return measurement.toString('hex')
  throw refuse('invalid_signature', 'NVIDIA CC SPDM/RIM ECDSA-P384 signature verification failed.')
}

function hexOf(value: unknown): Buffer | undefined {
  const hex = trimmedTextOf(value)
  // The pattern is needed because `Buffer.from` silently stops at the first bad digit pair. "abc"
  // would become one byte; here it gives undefined.
  return hex && /^([0-9a-f]{2})+$/i.test(hex) ? Buffer.from(hex, 'hex') : undefined
}
