/*
 * Runs the hybrid provider from key generation to the shared secret or the verified signature, for
 * both strengths of each kind. Sizes are compared with fixed numbers, since a change in them would
 * break stored keys. Single bits are then changed in either half to show that both count, and the
 * encoding of secret keys is tried with cuts and additions.
 */
import { expect, test } from 'vitest'
import { concatBytes, utf8Bytes } from '#shared/text/bytes.ts'
import type { KemAlgorithm, SigAlgorithm } from './provider.ts'
import { combineHybridKemSecret, createPurePqcProvider, splitHybridSecretKey } from './pure-pqc-provider.ts'
import { randomBytes } from './secret-bytes.ts'

const provider = createPurePqcProvider()

// For 768 the sizes are 32 + 1184, then 4 + 32 + 4 + 2400 with the two length fields, then 32 +
// 1088.
test.for<[KemAlgorithm, publicKey: number, secretKey: number, capsule: number]>([
  ['x25519-ml-kem-768', 1216, 2440, 1120],
  ['x25519-ml-kem-1024', 1600, 3208, 1600],
])('%s: both sides get the same secret, and whoever changes something another', ([algorithm, ...sizes]) => {
  const { publicKey, secretKey } = provider.generateKemKeyPair(algorithm)
  const { capsule, sharedSecret } = provider.encapsulate(algorithm, publicKey)
  expect([publicKey.length, secretKey.length, capsule.length]).toEqual(sizes)
  expect(provider.decapsulate(algorithm, secretKey, publicKey, capsule)).toEqual(sharedSecret)

  // Byte 0 is in the classical half of the public key, which decapsulation only hashes. Byte 100
  // is past the first 32 of the capsule, so it changes the ML-KEM ciphertext. Neither throws; the
  // secret just comes out different.
  const [otherKey, otherCapsule] = [publicKey.slice(), capsule.slice()]
  otherKey[0]! ^= 1
  otherCapsule[100]! ^= 1
  expect(provider.decapsulate(algorithm, secretKey, otherKey, capsule)).not.toEqual(sharedSecret)
  expect(provider.decapsulate(algorithm, secretKey, publicKey, otherCapsule)).not.toEqual(sharedSecret)
  expect(() => provider.encapsulate(algorithm, publicKey.subarray(1))).toThrow(`Invalid ${algorithm} public key length`)
  const short = capsule.subarray(1)
  expect(() => provider.decapsulate(algorithm, secretKey, publicKey, short)).toThrow(`Invalid ${algorithm} capsule`)

  const seed = randomBytes(64)
  const { capsule: seeded, ...secrets } = provider.encapsulateRaw(algorithm, publicKey, seed)
  // The seed serves twice, which works because the provider wipes its own copy and not the
  // caller's.
  expect(provider.encapsulateRaw(algorithm, publicKey, seed)).toEqual({ capsule: seeded, ...secrets })
  // Combining wipes `secrets`, so the comparison above has to come first.
  const combined = combineHybridKemSecret(algorithm, secrets, publicKey, seeded)
  expect(combined).toEqual(provider.decapsulate(algorithm, secretKey, publicKey, seeded))
})

test.for<[SigAlgorithm, publicKey: number, secretKey: number]>([
  ['ed25519-ml-dsa-65', 1984, 4072],
  ['ed25519-ml-dsa-87', 2624, 4936],
])('%s: a signature holds only if both halves do', ([algorithm, ...sizes]) => {
  const { publicKey, secretKey } = provider.generateSigKeyPair(algorithm)
  expect([publicKey.length, secretKey.length]).toEqual(sizes)
  const message = utf8Bytes('Hi')
  const [first, second] = [1, 2].map(() => provider.signHybrid(algorithm, secretKey, message))
  // Ed25519 is deterministic, while the ML-DSA half takes new randomness each time.
  expect(second!.ed25519Sig).toEqual(first!.ed25519Sig)
  expect(second!.mldsaSig).not.toEqual(first!.mldsaSig)
  // Replaces parts of the first signature; `verify({})` checks it as it was made.
  const verify = (signature: object, key = publicKey) =>
    provider.verifyHybrid(algorithm, key, message, { ...first!, ...signature })
  expect([verify({}), verify(second!)]).toEqual([true, true])
  const changed = (half: Uint8Array) => half.map((byte, at) => (at === 9 ? byte ^ 1 : byte))
  const refused = [
    verify({ ed25519Sig: changed(first!.ed25519Sig) }),
    verify({ mldsaSig: changed(first!.mldsaSig) }),
    verify({ mldsaSig: undefined }),
    verify({}, publicKey.subarray(1)),
  ]
  expect(refused).toEqual([false, false, false, false])
})

test('a secret key that is not whole is refused', () => {
  const { secretKey } = provider.generateKemKeyPair('x25519-ml-kem-768')
  const malformed = 'Malformed browser hybrid private key encoding'
  expect(() => splitHybridSecretKey(secretKey.subarray(0, 7))).toThrow(malformed)
  // The first length says 32, so part A would end at 36, past the 30 bytes that are left.
  expect(() => splitHybridSecretKey(secretKey.subarray(0, 30))).toThrow(`${malformed} (part A truncated)`)
  expect(() => splitHybridSecretKey(concatBytes(secretKey, Uint8Array.of(0)))).toThrow('(part B length mismatch)')
})
