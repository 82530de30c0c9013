import { x25519 as curve } from '@noble/curves/ed25519.js'
import type { Bytes } from '../bytes.ts'
import { zeroize } from './secret-bytes.ts'

const BYTES = 32
const SMALL_ORDER = 'X25519 rejected low-order peer public key (all-zero shared secret)'

/** The scalar times the point with this coordinate (RFC 7748). */
export function x25519(scalar: Uint8Array, coordinate: Uint8Array): Bytes {
  if (scalar.length !== BYTES || coordinate.length !== BYTES) {
    throw new RangeError('X25519 requires 32-byte scalar and 32-byte coordinate')
  }
  try {
    return curve.scalarMult(scalar, coordinate)
  } catch {
    // The library refuses what comes out all zero, where the standard leaves that to the caller.
    return new Uint8Array(BYTES)
  }
}

export const x25519PublicKey = (secret: Uint8Array): Bytes => x25519(secret, curve.GuBytes)

/** What both sides know when each has the other's public key. */
export function x25519SharedSecret(secret: Uint8Array, peerPublicKey: Uint8Array): Bytes {
  const shared = x25519(secret, peerPublicKey)
  if (shared.some((byte) => byte !== 0)) return shared
  zeroize(shared)
  throw new Error(SMALL_ORDER)
}
