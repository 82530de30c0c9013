import { p256 } from '@noble/curves/nist.js'
import type { Bytes } from '../bytes.ts'
import { randomBytes, zeroize } from './secret-bytes.ts'

const SECRET_BYTES = 32
/** One byte 4, then x and y. */
const POINT_BYTES = 65
const UNCOMPRESSED = 4
const MOST_DRAWS = 64

export interface P256KeyPair {
  readonly secretKey: Bytes
  readonly publicKey: Bytes
}

/** Whether this is a public key in the one form that envelopes hold. */
export function isValidP256Point(bytes: Uint8Array): boolean {
  if (bytes.length !== POINT_BYTES || bytes[0] !== UNCOMPRESSED) return false
  try {
    p256.Point.fromBytes(bytes).assertValidity()
    return true
  } catch {
    return false
  }
}

export function p256PublicKey(secret: Uint8Array): Bytes {
  assertSecret(secret)
  return p256.getPublicKey(secret, false)
}

export function p256GenerateKeyPair(): P256KeyPair {
  for (let draw = 0; draw < MOST_DRAWS; draw++) {
    const secretKey = randomBytes(SECRET_BYTES)
    if (p256.utils.isValidSecretKey(secretKey)) return { secretKey, publicKey: p256PublicKey(secretKey) }
    zeroize(secretKey)
  }
  throw new Error('Failed to sample valid P-256 secret scalar')
}

/** What both sides know: the x of their common point, not hashed. */
export function p256Ecdh(secret: Uint8Array, peerPublicKey: Uint8Array): Bytes {
  assertSecret(secret)
  if (!isValidP256Point(peerPublicKey)) {
    throw new Error('Invalid P-256 peer public key: expected 65-byte uncompressed SEC1 point on P-256')
  }
  // The curve's order is prime, so no valid key and point meet at infinity.
  const point = p256.getSharedSecret(secret, peerPublicKey, false)
  const x = point.slice(1, 1 + SECRET_BYTES)
  zeroize(point)
  return x
}

function assertSecret(secret: Uint8Array) {
  if (secret.length !== SECRET_BYTES) {
    throw new RangeError(`P-256 secret scalar must be 32 bytes (got ${secret.length})`)
  }
  if (!p256.utils.isValidSecretKey(secret)) throw new RangeError('P-256 secret scalar must be in [1, n - 1]')
}
