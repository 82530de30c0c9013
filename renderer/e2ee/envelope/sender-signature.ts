import { concatBytes } from '#shared/text/bytes.ts'
import type { Bytes } from '../bytes.ts'
import { encodeU16be, readU16be } from '../primitives/big-endian.ts'
import { TAG_BYTES } from '../primitives/ciphers.ts'
import type { SigKeyPair, Vx3eCryptoProvider } from '../primitives/provider.ts'
import { constantTimeEqual } from '../primitives/secret-bytes.ts'
import { hex, KEY_ID_BYTES, keyIdOf, providerOr, type Vx3eSuite } from './common.ts'
import type { Vx3eHeader } from './header.ts'

/** A signature that rests on hash functions alone. The caller makes and checks it. */
export interface HashSignature {
  /** 1 is SLH-DSA, 2 SHRINCS. */
  readonly hashSigAlg: number
  readonly signature: Uint8Array
}

/** Kinds of hash signatures and their lengths, in the order in which a reader looks for them. */
const hashSignatures = [
  [2, 659],
  [2, 4321],
  [1, 7856],
  [1, 17_088],
  [1, 29_792],
] as const

const HASH_TRAILER_HEAD = 3

/** Ends an envelope: the id of the sender's key and both halves of the signature. */
export function signTrailer(
  keyPair: SigKeyPair,
  message: Uint8Array,
  suite: Vx3eSuite,
  given?: Vx3eCryptoProvider,
): Bytes {
  const provider = providerOr(given)
  const { ed25519Sig, mldsaSig } = provider.signHybrid(suite.sig, keyPair.secretKey, message)
  if (ed25519Sig.length !== suite.ed25519SigBytes || mldsaSig.length !== suite.mldsaSigBytes) {
    throw new Error(`Provider ${provider.name} returned invalid hybrid signature sizes`)
  }
  return concatBytes(keyIdOf(keyPair.publicKey), ed25519Sig, mldsaSig)
}

export interface SenderCheck {
  readonly senderSigPublicKey?: Uint8Array
  readonly requireSenderSignature?: boolean
  readonly provider?: Vx3eCryptoProvider
}

/** Whether the sender was checked. Fails when they aren't who they should be. */
export function verifyTrailer(trailer: Uint8Array, message: Uint8Array, suite: Vx3eSuite, check: SenderCheck): boolean {
  const publicKey = check.senderSigPublicKey
  if (!publicKey) {
    if (!check.requireSenderSignature) return false
    throw new Error('VX3E requireSenderSignature=true requires senderSigPublicKey')
  }
  if (!constantTimeEqual(keyIdOf(publicKey), trailer.subarray(0, KEY_ID_BYTES))) {
    throw new Error('VX3E sender signature verification failed: sender_kid mismatch')
  }
  const half = KEY_ID_BYTES + suite.ed25519SigBytes
  const signature = { ed25519Sig: trailer.subarray(KEY_ID_BYTES, half), mldsaSig: trailer.subarray(half) }
  if (!providerOr(check.provider).verifyHybrid(suite.sig, publicKey, message, signature)) {
    throw new Error('VX3E hybrid Ed25519 + ML-DSA sender signature verification failed')
  }
  return true
}

export function encodeHashTrailer({ hashSigAlg, signature }: HashSignature): Bytes {
  if (!hashSignatures.some(([alg, length]) => alg === hashSigAlg && length === signature.length)) {
    throw new RangeError(`Invalid hash sender signature size ${signature.length} for alg ${hex(hashSigAlg)}`)
  }
  return concatBytes(Uint8Array.of(hashSigAlg), encodeU16be(signature.length), signature)
}

export interface Trailers {
  /** Where the chunks end. */
  readonly streamEnd: number
  readonly hybrid?: Uint8Array
  readonly hash?: HashSignature
}

/** Finds the signatures from the end of the envelope, as nothing before them tells their place. */
export function findTrailers(envelope: Uint8Array, header: Vx3eHeader): Trailers {
  const hybridBytes = header.hasSenderSignature ? header.suite.sigTrailerBytes : 0
  const least = header.streamOffset + TAG_BYTES + hybridBytes
  let end = envelope.length
  let hash: HashSignature | undefined
  if (header.hasHashSenderSignature) {
    const found = hashSignatures.find(([alg, length]) => {
      const start = end - HASH_TRAILER_HEAD - length
      return start >= least && envelope[start] === alg && readU16be(envelope, start + 1) === length
    })
    if (!found) throw new Error('VX3E envelope malformed or unsupported hash sender signature trailer')
    const [hashSigAlg, length] = found
    hash = { hashSigAlg, signature: envelope.slice(end - length) }
    end -= HASH_TRAILER_HEAD + length
  }
  const streamEnd = end - hybridBytes
  return { streamEnd, hash, ...(hybridBytes > 0 && { hybrid: envelope.subarray(streamEnd, end) }) }
}
