/*
 * Checks a quote by fixed byte offsets and follows the trust from the quote up to the given roots.
 * The quote's signature is checked with a key that the quote itself carries, so that alone proves
 * little. The certification data then has to tie this key to a certificate chain, either through
 * an enclave's report or directly. Lengths are checked before the bytes they cover are read, and
 * every failure throws.
 */
import { createHash, type KeyObject, timingSafeEqual } from 'node:crypto'
import { EvidenceError, verifyTeeCertChain } from './certificate-chain.ts'
import {
  checkMeasurement,
  checkReportDataBinding,
  isOnCurve,
  isSigned,
  readP256Key,
  refuse,
  type TeeTrust,
} from './evidence.ts'

const teeType = 0x81
const signatureLengthAt = 632
const signatureAt = 636
const certificationAt = 770
/**
 * 134 bytes: 64 of signature, 64 of key, 2 for the certification type and 4 for its length.
 */
const shortestSignature = certificationAt - signatureAt
/**
 * These offsets count from the start of the certification data, not of the quote.
 */
const enclave = { reportBytes: 384, reportDataAt: 320, signatureAt: 384, extraLengthAt: 448, extraAt: 450 } as const

/** The digest of what an Intel trust domain has started, by its quote of version 4. Fails when it isn't proved. */
export function verifyTdxQuote(quote: Buffer, digest: Buffer, trust: TeeTrust): string {
  if (quote.length < certificationAt) {
    throw refuse('malformed_quote', `Intel TDX DCAP Quote v4 truncated (${quote.length} bytes).`)
  }
  // Needs the length check above, as it reads at fixed places. It comes before the other reads
  // because their offsets hold for this version and type only.
  checkHeader(quote)
  const measurement = quote.subarray(184, 232).toString('hex')
  checkMeasurement('tdx', measurement, trust)
  checkReportDataBinding('tdx', quote.subarray(568, 632), digest)

  const signatureLength = quote.readUInt32LE(signatureLengthAt)
  // The smallest length, 134, ends at byte 770 and leaves the certification data empty. Bytes of
  // the quote after the declared end are tolerated.
  if (signatureLength < shortestSignature || signatureAt + signatureLength > quote.length) {
    throw refuse('malformed_quote', `Invalid Intel TDX quote_signature_data_len (${signatureLength}).`)
  }
  const point = quote.subarray(700, 764)
  const key = readKey(point)
  // The signed part is the first 632 bytes, which include the measurement and the report data
  // checked above.
  if (!isSigned('sha256', quote.subarray(0, signatureLengthAt), key, quote.subarray(signatureAt, 700))) {
    const message = 'Intel TDX Quote v4 ECDSA-P256 attestation signature verification failed.'
    throw refuse('invalid_signature', message)
  }
  const type = quote.readUInt16LE(764)
  const end = certificationAt + quote.readUInt32LE(766)
  // The limit is the declared signature data, which lies within the quote, so `subarray` below
  // can't silently cut the certification short.
  if (end > signatureAt + signatureLength) {
    throw refuse('malformed_quote', 'Intel TDX QE certification data length exceeds signature data.')
  }
  const certification = quote.subarray(certificationAt, end)
  if (type === 6) verifyEnclave(certification, point, trust)
  else if (type === 5) verifyDirectKey(certification, key, trust)
  else throw refuse('malformed_quote', `Unsupported Intel TDX certification data type ${type}.`)
  return measurement
}

function checkHeader(quote: Buffer): void {
  const [version, keyType, type] = [quote.readUInt16LE(0), quote.readUInt16LE(2), quote.readUInt32LE(4)]
  if (version !== 4) {
    throw refuse('unsupported_version', `Unsupported Intel TDX quote version ${version} (expected 4).`)
  }
  if (keyType !== 2) {
    const message = `Unsupported Intel TDX attestation key type ${keyType} (expected 2 = ECDSA-P256).`
    throw refuse('malformed_quote', message)
  }
  if (type !== teeType) {
    const message = `Invalid Intel TDX tee_type 0x${type.toString(16)} (expected 0x00000081).`
    throw refuse('invalid_tee_type', message)
  }
  if (quote[168]! & 1) throw refuse('debug_machine', 'The Intel TDX trust domain can be debugged from outside.')
}

function readKey(point: Buffer): KeyObject {
  try {
    return readP256Key(point)
  } catch {
    throw refuse('malformed_quote', 'Invalid ECDSA-P256 attestation public key in TDX quote.')
  }
}

/** The quoting enclave vouches for the key, and the processor's maker for the enclave. */
function verifyEnclave(data: Buffer, point: Buffer, trust: TeeTrust): void {
  // The 6 bytes are the type and length of the nested chain. Even with no extra data, 456 bytes
  // must be there.
  if (data.length < enclave.extraAt + 6) {
    throw refuse('malformed_quote', 'Intel TDX QE Report certification data is truncated.')
  }
  // With 32 bytes of extra data this is 482, and the nested chain's text starts at 488.
  const extraEnd = enclave.extraAt + data.readUInt16LE(enclave.extraLengthAt)
  if (extraEnd + 6 > data.length) {
    throw refuse('malformed_quote', 'Intel TDX QE authentication data length out of bounds.')
  }
  // The enclave's report holds this hash in the first half of its report data. It binds the key to
  // the report, whose own signature is checked last.
  const vouchedFor = createHash('sha256').update(point).update(data.subarray(enclave.extraAt, extraEnd)).digest()
  if (!timingSafeEqual(vouchedFor, data.subarray(enclave.reportDataAt, enclave.reportDataAt + 32))) {
    const message = 'Intel TDX QE report_data does not match SHA-256(attestation_pub_key || qe_auth_data).'
    throw refuse('invalid_signature', message)
  }
  const type = data.readUInt16LE(extraEnd)
  const end = extraEnd + 6 + data.readUInt32LE(extraEnd + 2)
  if (type !== 5 || end > data.length) {
    const message = `Expected Intel TDX nested PCK PEM cert chain (type 5), got type ${type}.`
    throw refuse('malformed_quote', message)
  }
  const leaf = verifyTeeCertChain('tdx', data.toString('utf8', extraEnd + 6, end), trust.roots)
  if (!isOnCurve(leaf.publicKey, 'prime256v1')) {
    const message = 'Intel TDX PCK leaf certificate must use an ECDSA P-256 public key.'
    throw new EvidenceError('untrusted_cert_chain', message)
  }
  // The signature's 64 bytes end where the extra data's length begins, at 448.
  const signature = data.subarray(enclave.signatureAt, enclave.extraLengthAt)
  if (isSigned('sha256', data.subarray(0, enclave.reportBytes), leaf.publicKey, signature)) return
  const message = 'Intel TDX PCK leaf certificate signature over QE report body failed verification.'
  throw refuse('invalid_signature', message)
}

/** The processor's own key has signed the quote. */
function verifyDirectKey(data: Buffer, key: KeyObject, trust: TeeTrust): void {
  // There is no enclave in this form, so the leaf certificate has to hold the very key that
  // verified the quote.
  const leaf = verifyTeeCertChain('tdx', data.toString(), trust.roots)
  if (leaf.publicKey.equals(key)) return
  const message = 'Intel TDX direct PCK leaf public key does not match quote attestation public key.'
  throw refuse('invalid_signature', message)
}
