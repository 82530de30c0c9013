/*
 * Reads certificates from PEM text and decides whether a chain leads from its first certificate up
 * to one of the roots that the caller supplies. The checks run from cheap to costly: roots
 * present, text readable, length, validity times, then the links, and last the top against the
 * roots. A failed check throws an `EvidenceError` whose code tells callers the kind of problem.
 * Nothing is kept between calls.
 */
import { X509Certificate } from 'node:crypto'
import { messageOf } from '#shared/text/message-of.ts'

const longestChain = 8

export type ChainProblem = 'missing_trusted_roots' | 'untrusted_cert_chain' | 'cert_expired'

/** Says why something can't be believed. The code is for programs. */
export class EvidenceError<Code extends string = string> extends Error {
  readonly code: Code

  constructor(code: Code, message: string) {
    super(message)
    this.code = code
  }
}

/** All certificates in a text. Fails when one can't be read. */
export function loadX509Certificates(pem: string): X509Certificate[] {
  // Text around the blocks is skipped, and a text without blocks gives an empty list, not an
  // error. Callers have to handle that themselves.
  const blocks = pem.match(/-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g) ?? []
  return blocks.map((block) => new X509Certificate(block))
}

/** The first certificate of a chain, whose last one a trusted root vouches for. `kind` is named in errors. */
export function verifyTeeCertChain(
  kind: string,
  pem: string,
  roots: readonly X509Certificate[],
  now = Date.now(),
): X509Certificate {
  if (roots.length === 0) {
    const message = `No trusted root CA certificates configured for ${kind} TEE verification.`
    throw new EvidenceError<ChainProblem>('missing_trusted_roots', message)
  }
  const chain = readChain(kind, pem)
  const [leaf] = chain
  const top = chain.at(-1)
  // An empty text ends here too, with a length of 0, so one to eight certificates pass.
  if (!leaf || !top || chain.length > longestChain) {
    throw distrust(`Invalid ${kind} X.509 certificate chain length (${chain.length}).`)
  }
  for (const certificate of chain) {
    if (isValidAt(certificate, now)) continue
    const message = `TEE certificate '${certificate.subject}' is outside its validity window.`
    throw new EvidenceError<ChainProblem>('cert_expired', message)
  }
  // Slicing off the first certificate shifts the pairs by one: of three certificates, index 0 is
  // checked against the second and index 1 against the third. A single certificate has no pairs.
  for (const [index, issuer] of chain.slice(1).entries()) verifyIssuer(chain[index]!, issuer)
  // A root outside its own validity window is passed over, and another may still match.
  if (!roots.some((root) => isValidAt(root, now) && isAnchoredIn(top, root))) {
    throw distrust(`TEE certificate chain top '${top.subject}' does not anchor to any trusted root CA.`)
  }
  return leaf
}

function readChain(kind: string, pem: string): X509Certificate[] {
  try {
    return loadX509Certificates(pem)
  } catch (error) {
    throw distrust(`Failed to parse ${kind} X.509 certificate chain: ${messageOf(error)}`)
  }
}

function verifyIssuer(certificate: X509Certificate, issuer: X509Certificate): void {
  const [name, above] = [certificate.subject, issuer.subject]
  if (!issuer.ca) throw distrust(`Intermediate certificate '${above}' is not marked as a CA.`)
  if (certificate.issuer !== above) {
    throw distrust(`Certificate chain subject/issuer mismatch between '${name}' and '${above}'.`)
  }
  if (!certificate.verify(issuer.publicKey)) {
    throw distrust(`Certificate '${name}' failed signature verification against '${above}'.`)
  }
}

/** It may be the root itself. */
function isAnchoredIn(top: X509Certificate, root: X509Certificate): boolean {
  // A self-signed root names itself as issuer and verifies with its own key, so a chain may
  // include its root or stop just below it.
  return root.ca && top.issuer === root.subject && top.verify(root.publicKey)
}

function isValidAt({ validFromDate, validToDate }: X509Certificate, time: number): boolean {
  return validFromDate.getTime() <= time && time <= validToDate.getTime()
}

const distrust = (message: string) => new EvidenceError<ChainProblem>('untrusted_cert_chain', message)
