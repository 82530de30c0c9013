/*
 * Makes ML-KEM keys, wraps a fresh secret for a public key and opens it again, with one of three
 * parameter sets. The functions that draw randomness hand it to the deterministic ones through one
 * helper, which wipes it afterwards. Keys are checked for length and content before the library
 * uses them, and a private key also has to match the public key stored inside it.
 */
import { ml_kem512, ml_kem768, ml_kem1024 } from '@noble/post-quantum/ml-kem.js'
import type { Bytes } from '../bytes.ts'
import { sha3_256Hash } from './hashes.ts'
import { constantTimeEqual, randomBytes, zeroize } from './secret-bytes.ts'

/** Agreement on a secret that also withstands quantum computers (FIPS 203). */
export const mlKemSets = {
  512: { kem: ml_kem512, k: 2, ekBytes: 800, dkBytes: 1632, ctBytes: 768 },
  768: { kem: ml_kem768, k: 3, ekBytes: 1184, dkBytes: 2400, ctBytes: 1088 },
  1024: { kem: ml_kem1024, k: 4, ekBytes: 1568, dkBytes: 3168, ctBytes: 1568 },
} as const
export type MlKemSet = keyof typeof mlKemSets

/** `ek` is public: whoever has it makes secrets that only `dk` opens. */
export interface MlKemKeys {
  readonly ek: Bytes
  readonly dk: Bytes
}

export interface MlKemEncapsulation {
  readonly ciphertext: Bytes
  readonly sharedSecret: Bytes
}

/**
 * Two values of 32 bytes: one that the key pair is derived from, and one that decapsulation uses
 * to answer a changed ciphertext.
 */
const SEED_BYTES = 64
const RANDOM_BYTES = 32
const POLYNOMIAL_BYTES = 384
const MODULUS = 3329

export function mlKemKeyGenFromSeed(set: MlKemSet, seed: Uint8Array): MlKemKeys {
  if (seed.length !== SEED_BYTES) {
    throw new RangeError(`ML-KEM-${set} keygen requires 64-byte seed (got ${seed.length})`)
  }
  const { publicKey, secretKey } = mlKemSets[set].kem.keygen(seed)
  return { ek: publicKey, dk: secretKey }
}

export const mlKemKeyGen = (set: MlKemSet): MlKemKeys =>
  withRandom(SEED_BYTES, (seed) => mlKemKeyGenFromSeed(set, seed))

/** The same randomness gives the same secret. */
export function mlKemEncapsulateDerand(set: MlKemSet, ek: Uint8Array, random: Uint8Array): MlKemEncapsulation {
  const { kem, ekBytes } = mlKemSets[set]
  if (ek.length !== ekBytes) throw new RangeError(`ML-KEM-${set} ek must be ${ekBytes} bytes (got ${ek.length})`)
  if (random.length !== RANDOM_BYTES) {
    throw new RangeError(`ML-KEM-${set} encaps randomness must be 32 bytes (got ${random.length})`)
  }
  // The length is checked first, because isCanonical reads by position and relies on the bytes
  // being there.
  if (!isCanonical(set, ek)) {
    throw new Error(`ML-KEM-${set} non-canonical encapsulation key rejected (FIPS 203 §7.2)`)
  }
  const { cipherText, sharedSecret } = kem.encapsulate(ek, random)
  return { ciphertext: cipherText, sharedSecret }
}

export const mlKemEncapsulate = (set: MlKemSet, ek: Uint8Array): MlKemEncapsulation =>
  withRandom(RANDOM_BYTES, (random) => mlKemEncapsulateDerand(set, ek, random))

/** A ciphertext that was changed gives another secret, not an error. */
export function mlKemDecapsulate(set: MlKemSet, dk: Uint8Array, ciphertext: Uint8Array): Bytes {
  const { kem, k, ekBytes, dkBytes, ctBytes } = mlKemSets[set]
  if (dk.length !== dkBytes) throw new RangeError(`ML-KEM-${set} dk must be ${dkBytes} bytes (got ${dk.length})`)
  if (ciphertext.length !== ctBytes) {
    throw new RangeError(`ML-KEM-${set} ciphertext must be ${ctBytes} bytes (got ${ciphertext.length})`)
  }
  // The private key holds its secret polynomials, then ek, then the hash of ek, then 32 more
  // bytes. For set 768, ek lies from 1152 to 2336 and its hash up to 2368, and the key ends at
  // 2400.
  const ekAt = k * POLYNOMIAL_BYTES
  const hashAt = ekAt + ekBytes
  const ek = dk.subarray(ekAt, hashAt)
  // The library would open with it.
  if (!isCanonical(set, ek)) throw new Error(`ML-KEM-${set} corrupted embedded ek in dk (FIPS 203 §7.3)`)
  // Finds an embedded ek that was altered but still has coefficients in range, which the check
  // above lets through.
  if (!constantTimeEqual(sha3_256Hash(ek), dk.subarray(hashAt, hashAt + 32))) {
    throw new Error(`ML-KEM-${set} embedded H(ek) mismatch in dk (FIPS 203 §7.3)`)
  }
  return kem.decapsulate(ciphertext, dk)
}

/** Two coefficients of 12 bits stand in three bytes, and each must be below the modulus. */
function isCanonical(set: MlKemSet, ek: Uint8Array): boolean {
  // Only the coefficients are checked. The 32 bytes after them are a seed, in which every value is
  // allowed: in set 512 the loop ends at 768 of 800.
  const end = mlKemSets[set].k * POLYNOMIAL_BYTES
  for (let at = 0; at < end; at += 3) {
    const [first, middle, last] = [ek[at]!, ek[at + 1]!, ek[at + 2]!]
    // The lower half of the middle byte tops the first number, and its upper half begins the
    // second. Bytes 0x00 and 0x0d give 3328, which is still allowed, and 0x01 and 0x0d give 3329,
    // which is refused.
    if ((first | ((middle & 15) << 8)) >= MODULUS || ((middle >> 4) | (last << 4)) >= MODULUS) return false
  }
  return true
}

/**
 * The bytes are wiped as soon as the callback returns or throws, so it must finish its work
 * synchronously and must not hand back the array or a view of it.
 */
function withRandom<Result>(length: number, use: (random: Uint8Array) => Result): Result {
  const random = randomBytes(length)
  try {
    return use(random)
  } finally {
    zeroize(random)
  }
}
