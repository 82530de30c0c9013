/*
 * Makes ML-DSA keys, signs and verifies with one of three parameter sets, chosen by number.
 * Lengths are checked against the set's table before the library is called: signing and key
 * generation throw on a wrong one, while verifying answers false. Both ways of signing run through
 * one wrapper, which turns the library's complaint about a malformed key into an error that names
 * the damaged part.
 */
import { ml_dsa44, ml_dsa65, ml_dsa87 } from '@noble/post-quantum/ml-dsa.js'
import { messageOf } from '#shared/text/message-of.ts'
import type { Bytes } from '../bytes.ts'
import { randomBytes, zeroize } from './secret-bytes.ts'

/** Signatures that also withstand quantum computers (FIPS 204). */
export const mlDsaSets = {
  44: { dsa: ml_dsa44, l: 4, sBytes: 96, pkBytes: 1312, skBytes: 2560, sigBytes: 2420 },
  65: { dsa: ml_dsa65, l: 5, sBytes: 128, pkBytes: 1952, skBytes: 4032, sigBytes: 3309 },
  87: { dsa: ml_dsa87, l: 7, sBytes: 96, pkBytes: 2592, skBytes: 4896, sigBytes: 4627 },
} as const
export type MlDsaSet = keyof typeof mlDsaSets

export interface MlDsaKeys {
  readonly pk: Bytes
  readonly sk: Bytes
}

const SEED_BYTES = 32
const MU_BYTES = 64
const RANDOM_BYTES = 32
const LONGEST_CONTEXT = 255
const NO_CONTEXT = new Uint8Array(0)

/**
 * The same seed gives the same pair, so a seed must be kept as secret as sk.
 */
export function mlDsaKeyGenFromSeed(set: MlDsaSet, seed: Uint8Array): MlDsaKeys {
  if (seed.length !== SEED_BYTES) {
    throw new RangeError(`ML-DSA-${set} keygen requires 32-byte seed (got ${seed.length})`)
  }
  const { publicKey, secretKey } = mlDsaSets[set].dsa.keygen(seed)
  return { pk: publicKey, sk: secretKey }
}

export function mlDsaKeyGen(set: MlDsaSet): MlDsaKeys {
  const seed = randomBytes(SEED_BYTES)
  try {
    return mlDsaKeyGenFromSeed(set, seed)
  } finally {
    // Whoever has the seed can compute the secret key again, so it is wiped even when key
    // generation throws.
    zeroize(seed)
  }
}

/** Two signatures of one text differ, unless the caller gives the randomness. */
export function mlDsaSign(
  set: MlDsaSet,
  sk: Uint8Array,
  message: Uint8Array,
  context: Uint8Array = NO_CONTEXT,
  random?: Uint8Array,
): Bytes {
  const { dsa, skBytes } = mlDsaSets[set]
  if (sk.length !== skBytes) throw new RangeError(`ML-DSA-${set} sk must be ${skBytes} bytes (got ${sk.length})`)
  // The standard writes the context's length into one byte, so 255 is the most.
  if (context.length > LONGEST_CONTEXT) {
    throw new RangeError(`ML-DSA context string must be <= 255 bytes (got ${context.length})`)
  }
  if (random && random.length !== RANDOM_BYTES) throw new RangeError(`Invalid ML-DSA-${set} sign input lengths`)
  return telling(set, sk, () => dsa.sign(message, sk, { context, extraEntropy: random }))
}

/** Signs what stands for the message: its hash together with the public key's (FIPS 204, µ). */
export function mlDsaSignMu(set: MlDsaSet, sk: Uint8Array, mu: Uint8Array, random: Uint8Array): Bytes {
  const { dsa, skBytes } = mlDsaSets[set]
  if (sk.length !== skBytes || mu.length !== MU_BYTES || random.length !== RANDOM_BYTES) {
    throw new RangeError(`Invalid ML-DSA-${set} sign input lengths`)
  }
  // The context is already hashed into mu, which is why this function takes none. With externalMu
  // the library takes the 64 bytes as they are and doesn't hash them as a message.
  return telling(set, sk, () => dsa.internal.sign(mu, sk, { externalMu: true, extraEntropy: random }))
}

export function mlDsaVerify(
  set: MlDsaSet,
  pk: Uint8Array,
  message: Uint8Array,
  signature: Uint8Array,
  context: Uint8Array = NO_CONTEXT,
): boolean {
  const { dsa, pkBytes, sigBytes } = mlDsaSets[set]
  // The signature and key come from others, so a wrong length is an invalid signature and not an
  // error.
  if (pk.length !== pkBytes || signature.length !== sigBytes || context.length > LONGEST_CONTEXT) return false
  return dsa.verify(signature, message, pk, { context })
}

/** Says which part of a secret key is damaged. */
function telling(set: MlDsaSet, sk: Uint8Array, sign: () => Bytes): Bytes {
  try {
    return sign()
  } catch (error) {
    // The library's error is recognised by how its text begins. If that wording changes, the error
    // passes through as it is, without the name of the part.
    if (!messageOf(error).startsWith('malformed key')) throw error
    throw new Error(`ML-DSA-${set} corrupted ${isS1Damaged(set, sk) ? 's1' : 's2'} in secret key`)
  }
}

/** Where the secret polynomials begin: after rho, K and tr. */
const S1_AT = 128

function isS1Damaged(set: MlDsaSet, sk: Uint8Array): boolean {
  const { l, sBytes } = mlDsaSets[set]
  // A polynomial has 256 coefficients, so 96 bytes give 3 bits for each and 128 bytes give 4.
  const bits = sBytes / 32
  // Secret coefficients lie between −2 and 2, or −4 and 4 in set 65, and are stored as their
  // distance from the upper end: 0 to 4, or 0 to 8. Three bits could also hold 5 to 7, and four
  // bits 9 to 15, which no proper key contains.
  const largest = bits === 4 ? 8 : 4
  // In set 65 these are 5 × 128 = 640 bytes, from 128 up to 768. A subarray shares the key's
  // memory, so no second copy of the secret is made.
  const s1 = sk.subarray(S1_AT, S1_AT + l * sBytes)
  for (let bit = 0; bit < s1.length * 8; bit += bits) {
    const at = bit >> 3
    // A coefficient of 3 bits may lie across two bytes: the one at bit 6 takes the two top bits of
    // byte 0 and the lowest of byte 1. After the last byte there is no next one, so 0 stands in.
    const pair = s1[at]! | ((s1[at + 1] ?? 0) << 8)
    if (((pair >> (bit & 7)) & (2 ** bits - 1)) > largest) return true
  }
  return false
}
