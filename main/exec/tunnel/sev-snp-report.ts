import { EvidenceError, verifyTeeCertChain } from './certificate-chain.ts'
import { checkMeasurement, checkReportDataBinding, isOnCurve, isSigned, refuse, type TeeTrust } from './evidence.ts'

const reportBytes = 1184
const signedBytes = 672
const numberBytes = 72
/** Of the signature's numbers, which are stored with zeros behind them. */
const significantBytes = 48

/** The digest of what an AMD guest has started, by its report, which its certificates follow. Fails when it isn't proved. */
export function verifySevSnpReport(evidence: Buffer, digest: Buffer, trust: TeeTrust): string {
  if (evidence.length <= reportBytes) {
    const lack = 'AMD SEV-SNP attestation report missing or lacks VCEK/ASK/ARK certificate chain'
    throw refuse('malformed_quote', `${lack} (${evidence.length} bytes).`)
  }
  const [version, algorithm] = [evidence.readUInt32LE(0), evidence.readUInt32LE(52)]
  if (version < 2) {
    throw refuse('unsupported_version', `Unsupported AMD SEV-SNP report version ${version} (expected >= 2).`)
  }
  if (algorithm !== 1) {
    const message = `Unsupported AMD SEV-SNP signature_algo ${algorithm} (expected 1 = ECDSA-P384-SHA384).`
    throw refuse('malformed_quote', message)
  }
  if ((evidence.readBigUInt64LE(8) >> 19n) & 1n) {
    throw refuse('debug_machine', 'The AMD SEV-SNP guest can be debugged from outside.')
  }
  const measurement = evidence.subarray(144, 192).toString('hex')
  checkMeasurement('sev_snp', measurement, trust)
  checkReportDataBinding('sev_snp', evidence.subarray(80, 144), digest)

  const signature = Buffer.concat([signedBytes, signedBytes + numberBytes].map((start) => readNumber(evidence, start)))
  // The chain's length may stand before it; whoever reads certificates skips that.
  const leaf = verifyTeeCertChain('sev_snp', evidence.toString('latin1', reportBytes), trust.roots)
  if (!isOnCurve(leaf.publicKey, 'secp384r1')) {
    const message = 'AMD SEV-SNP VCEK leaf certificate must use an ECDSA P-384 public key.'
    throw new EvidenceError('untrusted_cert_chain', message)
  }
  if (isSigned('sha384', evidence.subarray(0, signedBytes), leaf.publicKey, signature)) return measurement
  const message = 'AMD SEV-SNP Report v2 ECDSA-P384 signature verification over bytes 0x000..0x29F failed.'
  throw refuse('invalid_signature', message)
}

/** The report has the lowest byte first, signatures the highest. */
function readNumber(evidence: Buffer, start: number): Buffer {
  const number = evidence.subarray(start, start + numberBytes)
  if (number.subarray(significantBytes).some((byte) => byte !== 0)) {
    throw refuse('invalid_signature', 'Non-zero padding bytes in AMD SEV-SNP P-384 signature.')
  }
  return Buffer.from(number.subarray(0, significantBytes)).reverse()
}
