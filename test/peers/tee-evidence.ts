/*
 * Makes signed evidence that can be followed back to a root certificate. The root key certifies a
 * machine key, the machine key signs an enclave report, and that report holds the hash of a fresh
 * key, which signs the quote. Certificates are put together from DER values by `der`. Signatures
 * over evidence are plain r and s side by side, while those inside certificates keep the DER form
 * that X.509 needs.
 */
import { createHash, generateKeyPairSync, type KeyObject, sign } from 'node:crypto'

/**
 * A maker of protected hardware, with certificates made anew each time. Whoever trusts `root` believes its machines.
 *
 *     const maker = createTeeMaker('P-256')
 *     process.env.VX_TEE_TDX_ROOT_CA_PEM = maker.root
 *     const quote = maker.tdxQuote(digest)
 */
export function createTeeMaker(namedCurve: 'P-256' | 'P-384', validUntil = '20991231235959Z') {
  const root = generateKeyPairSync('ec', { namedCurve })
  const machine = generateKeyPairSync('ec', { namedCurve })
  // The root's key signs both certificates, so the root's own one, with the same name as its
  // issuer, is self-signed.
  const certify = (name: string, key: KeyObject, isAuthority: boolean) =>
    createCertificate({ name, key, isAuthority, validUntil, issuer: 'Test Root', issuerKey: root.privateKey })
  const rootPem = certify('Test Root', root.publicKey, true)
  // The machine's certificate comes first, then its issuer's. Each ends with a line break, so they
  // can simply be joined.
  const chain = certify('Test Machine', machine.publicKey, false) + rootPem
  // For `signByMachine` only: certificates and quotes are signed over SHA-256 with either curve.
  const hash = namedCurve === 'P-256' ? 'sha256' : 'sha384'

  return {
    root: rootPem,
    chain,
    signByMachine: (content: Buffer) => signPlainly(hash, content, machine.privateKey),
    /** Of an Intel trust domain that was given the digest. `change` damages it before it is signed. */
    tdxQuote(digest: Buffer, change: (quote: Buffer) => void = () => {}): Buffer {
      const signer = generateKeyPairSync('ec', { namedCurve: 'P-256' })
      // A JWK holds the two coordinates as base64url, 32 bytes each on this curve, so `point` has
      // 64 bytes and no leading format byte.
      const { x = '', y = '' } = signer.publicKey.export({ format: 'jwk' })
      const point = Buffer.concat([x, y].map((part) => Buffer.from(part, 'base64url')))
      const quote = Buffer.alloc(632)
      quote.writeUInt16LE(4, 0)
      quote.writeUInt16LE(2, 2)
      quote.writeUInt32LE(0x81, 4)
      quote.fill(0xab, 184, 232) // what the machine has started
      // Room for 64 bytes, up to the end at 632: a shorter digest leaves zeros behind it, a longer
      // one is cut.
      digest.copy(quote, 568)
      // Comes before signing, so a damaged quote still has a valid signature and must be caught by
      // its content.
      change(quote)
      const enclave = Buffer.alloc(384)
      // Ties the quote's key to the machine: whoever checks has to hash `point` and find the same
      // 32 bytes here.
      createHash('sha256').update(point).digest().copy(enclave, 320)
      const certification = Buffer.concat([
        enclave,
        signPlainly('sha256', enclave, machine.privateKey),
        littleEndian(0, 2),
        littleEndian(5, 2),
        littleEndian(chain.length, 4),
        Buffer.from(chain),
      ])
      const signature = Buffer.concat([
        signPlainly('sha256', quote, signer.privateKey),
        point,
        littleEndian(6, 2),
        littleEndian(certification.length, 4),
        certification,
      ])
      return Buffer.concat([quote, littleEndian(signature.length, 4), signature])
    },
  }
}

const signPlainly = (hash: string, content: Buffer, key: KeyObject) =>
  sign(hash, content, { key, dsaEncoding: 'ieee-p1363' })

function littleEndian(value: number, length: number): Buffer {
  const bytes = Buffer.alloc(length)
  bytes.writeUIntLE(value, 0, length)
  return bytes
}

interface CertificateFacts {
  readonly name: string
  readonly key: KeyObject
  readonly isAuthority: boolean
  readonly validUntil: string
  readonly issuer: string
  readonly issuerKey: KeyObject
}

function createCertificate({ isAuthority, issuer, issuerKey, key, name, validUntil }: CertificateFacts): string {
  const algorithm = der(0x30, Buffer.from('06082a8648ce3d040302', 'hex')) // ECDSA with SHA-256
  const nameOf = (text: string) =>
    der(0x30, der(0x31, der(0x30, Buffer.from('0603550403', 'hex'), der(0x0c, Buffer.from(text)))))
  const time = (text: string) => der(0x18, Buffer.from(text))
  // DER leaves out a value that equals its default, so a certificate that is no authority gets an
  // empty sequence.
  const constraints = der(0x30, ...(isAuthority ? [Buffer.from('0101ff', 'hex')] : []))
  const extension = der(0x30, Buffer.from('0603551d13', 'hex'), der(0x04, constraints))
  const content = der(
    0x30,
    Buffer.from('a003020102020101', 'hex'), // version 3, number 1
    algorithm,
    nameOf(issuer),
    der(0x30, time('20200101000000Z'), time(validUntil)),
    nameOf(name),
    key.export({ type: 'spki', format: 'der' }),
    der(0xa3, der(0x30, extension)),
  )
  // The zero says that no bits of the bit string's last byte are unused.
  const signature = der(0x03, Buffer.of(0), sign('sha256', content, issuerKey))
  const base64 = der(0x30, content, algorithm, signature).toString('base64')
  return `-----BEGIN CERTIFICATE-----\n${base64.replace(/.{64}/g, '$&\n')}\n-----END CERTIFICATE-----\n`
}

/** A value as X.509 writes it: what it is, how long, and its parts. */
function der(tag: number, ...parts: readonly Buffer[]): Buffer {
  const content = Buffer.concat(parts)
  const { length } = content
  // Below 128 the length is one byte; otherwise a first byte tells how many follow. 200 becomes 81
  // c8 and 300 becomes 82 01 2c. Two bytes reach up to 65,535.
  const size = length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff]
  return Buffer.concat([Buffer.of(tag, ...size), content])
}
