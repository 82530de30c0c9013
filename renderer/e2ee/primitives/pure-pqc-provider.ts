/*
 * Joins X25519 with ML-KEM and Ed25519 with ML-DSA behind one provider. Public keys and capsules
 * are the classical 32 bytes followed by the post-quantum part, while secret keys carry a length
 * before each half. Encapsulation and decapsulation both get two raw secrets first and then pass
 * them through the same combining hash, which also takes in the public key and the capsule.
 * Signatures stay two separate values that must both verify.
 */
import { concatBytes, utf8Bytes } from '#shared/text/bytes.ts'
import type { Bytes } from '../bytes.ts'
import { encodeU32be, readU32be } from './big-endian.ts'
import { ed25519PublicKey, ed25519Sign, ed25519Verify } from './ed25519.ts'
import { blake3Hash } from './hashes.ts'
import { mlDsaKeyGen, mlDsaSets, mlDsaSign, mlDsaVerify } from './ml-dsa.ts'
import { mlKemDecapsulate, mlKemEncapsulateDerand, mlKemKeyGen, mlKemSets } from './ml-kem.ts'
import {
  getDefaultVx3eCryptoProvider,
  type KemAlgorithm,
  type RawSecrets,
  setDefaultVx3eCryptoProvider,
  type Vx3eCryptoProvider,
} from './provider.ts'
import { randomBytes, zeroize } from './secret-bytes.ts'
import { x25519PublicKey, x25519SharedSecret } from './x25519.ts'

/** The length of every classical key. */
const CLASSICAL_BYTES = 32
/**
 * Half is the ephemeral X25519 secret, the other half the randomness of ML-KEM.
 */
const SEED_BYTES = 64

const kemSets = { 'x25519-ml-kem-768': 768, 'x25519-ml-kem-1024': 1024 } as const
const sigSets = { 'ed25519-ml-dsa-65': 65, 'ed25519-ml-dsa-87': 87 } as const

/** Computes everything in the page itself. It keeps nothing, so there is only one. */
export const createPurePqcProvider = (): PurePqcProvider => pure
type PurePqcProvider = Vx3eCryptoProvider & Required<Pick<Vx3eCryptoProvider, 'encapsulateRaw' | 'decapsulateRaw'>>

/**
 * A provider that was set before stays in place; otherwise this one becomes the default for later
 * callers too.
 */
export function ensureDefaultVx3eCryptoProvider(): Vx3eCryptoProvider {
  const known = getDefaultVx3eCryptoProvider()
  if (!known) setDefaultVx3eCryptoProvider(pure)
  return known ?? pure
}

/**
 * Methods reach each other through `pure` and not `this`, so they also work when taken off the
 * object.
 */
const pure: PurePqcProvider = {
  name: 'vantrel-pure-pqc-v1',

  generateKemKeyPair(algorithm) {
    const secret = randomBytes(CLASSICAL_BYTES)
    const { ek, dk } = mlKemKeyGen(kemSets[algorithm])
    const publicKey = concatBytes(x25519PublicKey(secret), ek)
    const secretKey = encodeHybridSecretKey(secret, dk)
    // Both halves are already copied into `secretKey`, so the loose ones can go.
    zeroize(secret, dk)
    return { algorithm, publicKey, secretKey }
  },

  encapsulate(algorithm, recipientPublicKey) {
    const { capsule, ...secrets } = pure.encapsulateRaw(algorithm, recipientPublicKey)
    return { capsule, sharedSecret: combineHybridKemSecret(algorithm, secrets, recipientPublicKey, capsule) }
  },

  // `publicKey` only enters the combining hash. One that the capsule was not made for gives a
  // different secret, not an error.
  decapsulate(algorithm, secretKey, publicKey, capsule) {
    const secrets = pure.decapsulateRaw(algorithm, secretKey, capsule)
    return combineHybridKemSecret(algorithm, secrets, publicKey, capsule)
  },

  encapsulateRaw(algorithm, recipientPublicKey, ephemeralSeed64) {
    const set = kemSets[algorithm]
    const expected = CLASSICAL_BYTES + mlKemSets[set].ekBytes
    assertLength(algorithm, 'public key', recipientPublicKey, expected)
    if (ephemeralSeed64 && ephemeralSeed64.length !== SEED_BYTES) {
      throw new RangeError(`ephemeralSeed64 must be 64 bytes (got ${ephemeralSeed64.length})`)
    }
    // A copy, because the seed is wiped below and the caller's must stay as it was.
    const seed = ephemeralSeed64?.slice() ?? randomBytes(SEED_BYTES)
    try {
      // A view into `seed`, so wiping that wipes this too.
      const ephemeral = seed.subarray(0, CLASSICAL_BYTES)
      const classical = x25519SharedSecret(ephemeral, recipientPublicKey.subarray(0, CLASSICAL_BYTES))
      const ek = recipientPublicKey.subarray(CLASSICAL_BYTES)
      const { ciphertext, sharedSecret } = mlKemEncapsulateDerand(set, ek, seed.subarray(CLASSICAL_BYTES))
      const capsule = concatBytes(x25519PublicKey(ephemeral), ciphertext)
      return { capsule, x25519SharedSecret: classical, mlkemSharedSecret: sharedSecret }
    } finally {
      // Also runs when X25519 throws because the shared secret came out all zero.
      zeroize(seed)
    }
  },

  decapsulateRaw(algorithm, secretKey, capsule) {
    const set = kemSets[algorithm]
    assertLength(algorithm, 'capsule', capsule, CLASSICAL_BYTES + mlKemSets[set].ctBytes)
    // These are views into the caller's key, so they must not be wiped here.
    const [secret, dk] = splitHybridSecretKey(secretKey)
    return {
      x25519SharedSecret: x25519SharedSecret(secret, capsule.subarray(0, CLASSICAL_BYTES)),
      mlkemSharedSecret: mlKemDecapsulate(set, dk, capsule.subarray(CLASSICAL_BYTES)),
    }
  },

  generateSigKeyPair(algorithm) {
    const seed = randomBytes(CLASSICAL_BYTES)
    const { pk, sk } = mlDsaKeyGen(sigSets[algorithm])
    const publicKey = concatBytes(ed25519PublicKey(seed), pk)
    const secretKey = encodeHybridSecretKey(seed, sk)
    zeroize(seed, sk)
    return { algorithm, publicKey, secretKey }
  },

  signHybrid(algorithm, secretKey, message) {
    const [seed, sk] = splitHybridSecretKey(secretKey)
    return { ed25519Sig: ed25519Sign(seed, message), mldsaSig: mlDsaSign(sigSets[algorithm], sk, message) }
  },

  verifyHybrid(algorithm, publicKey, message, { ed25519Sig, mldsaSig }) {
    const set = sigSets[algorithm]
    // Lengths and missing halves are settled first, so that the cuts below fall where the halves
    // meet.
    if (publicKey.length !== CLASSICAL_BYTES + mlDsaSets[set].pkBytes || !ed25519Sig || !mldsaSig) return false
    return (
      ed25519Verify(ed25519Sig, message, publicKey.subarray(0, CLASSICAL_BYTES)) &&
      mlDsaVerify(set, publicKey.subarray(CLASSICAL_BYTES), message, mldsaSig)
    )
  },
}

/** One secret out of two, for one recipient and capsule. Wipes the two. */
export function combineHybridKemSecret(
  algorithm: KemAlgorithm,
  { x25519SharedSecret, mlkemSharedSecret }: RawSecrets,
  recipientPublicKey: Uint8Array,
  capsule: Uint8Array,
): Bytes {
  // The label keeps the two algorithms apart. The public key and the capsule are mixed in, so a
  // change to either gives another secret even where both raw secrets stay the same.
  const joined = concatBytes(
    utf8Bytes(`vx.e2ee.v3.kem.${algorithm}`),
    x25519SharedSecret,
    mlkemSharedSecret,
    capsule.subarray(0, CLASSICAL_BYTES),
    blake3Hash(recipientPublicKey),
    blake3Hash(capsule.subarray(CLASSICAL_BYTES)),
  )
  const combined = blake3Hash(joined)
  // `joined` holds copies of both secrets and has to go as well. Whoever still needs the raw ones
  // must copy them before calling.
  zeroize(joined, x25519SharedSecret, mlkemSharedSecret)
  return combined
}

/** Both secret halves, each after its length. */
export const encodeHybridSecretKey = (classical: Uint8Array, postQuantum: Uint8Array): Bytes =>
  concatBytes(encodeU32be(classical.length), classical, encodeU32be(postQuantum.length), postQuantum)

/** Gives parts of the key itself, no copies. */
export function splitHybridSecretKey(
  secretKey: Uint8Array,
  malformed = 'Malformed browser hybrid private key encoding',
  notFilled = 'part B length mismatch',
): [classical: Uint8Array, postQuantum: Uint8Array] {
  // Two length fields of four bytes are the least there can be.
  if (secretKey.length < 8) throw new Error(malformed)
  // With halves of 32 and 2400 bytes, `end` is 36, the second length stands at 36 to 39, and part
  // B runs from 40 to 2440.
  const end = 4 + readU32be(secretKey, 0)
  // Makes sure that the second length can be read at all.
  if (end + 4 > secretKey.length) throw new Error(`${malformed} (part A truncated)`)
  // Must match exactly, so bytes left over at the end are refused as well as missing ones.
  if (end + 4 + readU32be(secretKey, end) !== secretKey.length) throw new Error(`${malformed} (${notFilled})`)
  return [secretKey.subarray(4, end), secretKey.subarray(end + 4)]
}

function assertLength(algorithm: KemAlgorithm, what: string, bytes: Uint8Array, expected: number) {
  if (bytes.length === expected) return
  throw new RangeError(`Invalid ${algorithm} ${what} length: expected ${expected}, got ${bytes.length}`)
}
