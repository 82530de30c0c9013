import { ed25519 } from '@noble/curves/ed25519.js'
import type { Bytes } from '../bytes.ts'
import { sha512Hash } from './hashes.ts'
import { constantTimeEqual } from './secret-bytes.ts'

const { Point } = ed25519
const KEY_BYTES = 32
const SIGNATURE_BYTES = 64

/** The secret is the seed of RFC 8032. */
export function ed25519PublicKey(seed: Uint8Array): Bytes {
  assertSeed(seed)
  return ed25519.getPublicKey(seed)
}

export function ed25519Sign(seed: Uint8Array, message: Uint8Array): Bytes {
  assertSeed(seed)
  return ed25519.sign(message, seed)
}

/**
 * Computes the signature's first half anew and compares bytes. The library's own check multiplies by the cofactor and
 * takes signatures that other programs refuse.
 */
export function ed25519Verify(signature: Uint8Array, message: Uint8Array, publicKey: Uint8Array): boolean {
  if (signature.length !== SIGNATURE_BYTES || publicKey.length !== KEY_BYTES) return false
  const [first, second] = [signature.subarray(0, KEY_BYTES), signature.subarray(KEY_BYTES)]
  const s = numberOf(second)
  if (s >= Point.Fn.ORDER) return false
  try {
    const signer = Point.fromBytes(publicKey)
    if (signer.isSmallOrder()) return false
    const k = numberOf(sha512Hash(first, publicKey, message)) % Point.Fn.ORDER
    const expected = Point.BASE.multiplyUnsafe(s).subtract(signer.multiplyUnsafe(k))
    return !expected.isSmallOrder() && constantTimeEqual(expected.toBytes(), first)
  } catch {
    return false // the key is no point of the curve
  }
}

function assertSeed(seed: Uint8Array) {
  if (seed.length !== KEY_BYTES) throw new RangeError(`Ed25519 secret seed must be 32 bytes (got ${seed.length})`)
}

/** The least significant byte comes first. */
const numberOf = (bytes: Uint8Array) => bytes.reduceRight((value, byte) => (value << 8n) | BigInt(byte), 0n)
