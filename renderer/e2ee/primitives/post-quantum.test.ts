/*
 * Checks ML-KEM and ML-DSA against Node's own implementation and against malformed input. One seed
 * makes the keys on both sides, and each side then has to accept what the other made. The
 * remaining checks build values by hand from the layouts of FIPS 203 and 204, so that a particular
 * check has to refuse them.
 */
import { expect, test } from 'vitest'
import { base64UrlEncode } from '#shared/text/base64.ts'
import { concatBytes, utf8Bytes } from '#shared/text/bytes.ts'
import { sha3_256Hash, shake256Hash } from './hashes.ts'
import { type MlDsaSet, mlDsaKeyGenFromSeed, mlDsaSets, mlDsaSign, mlDsaSignMu, mlDsaVerify } from './ml-dsa.ts'
import {
  type MlKemSet,
  mlKemDecapsulate,
  mlKemEncapsulate,
  mlKemEncapsulateDerand,
  mlKemKeyGen,
  mlKemKeyGenFromSeed,
  mlKemSets,
} from './ml-kem.ts'
import { nodeCrypto } from './node-crypto.fixture.ts'
import { randomBytes } from './secret-bytes.ts'

/** The same keys in Node: it computes them from the seed and refuses a public key that differs. */
const nodeKeys = (alg: string, pub: Uint8Array, seed: Uint8Array) => {
  const jwk = { kty: 'AKP', alg, pub: base64UrlEncode(pub) }
  return {
    publicKey: nodeCrypto.createPublicKey({ key: jwk, format: 'jwk' }),
    privateKey: nodeCrypto.createPrivateKey({ key: { ...jwk, priv: base64UrlEncode(seed) }, format: 'jwk' }),
  }
}

// Secrets go both ways: Node opens a ciphertext made here, and then the reverse.
test.for<MlKemSet>([512, 768, 1024])('ML-KEM-%i agrees with others', (set) => {
  const seed = randomBytes(64)
  const { ek, dk } = mlKemKeyGenFromSeed(set, seed)
  const node = nodeKeys(`ML-KEM-${set}`, ek, seed)
  const made = mlKemEncapsulate(set, ek)
  expect(new Uint8Array(nodeCrypto.decapsulate(node.privateKey, made.ciphertext))).toEqual(made.sharedSecret)
  const { ciphertext, sharedKey } = nodeCrypto.encapsulate(node.publicKey)
  expect(mlKemDecapsulate(set, dk, ciphertext)).toEqual(new Uint8Array(sharedKey))

  const changed = ciphertext.slice()
  changed[0]! ^= 1
  // A changed ciphertext raises no error. ML-KEM then answers with SHAKE256 over the last 32 bytes
  // of the decapsulation key and that ciphertext, which is worked out here independently.
  const rejected = shake256Hash(concatBytes(dk.subarray(-32), changed), 32)
  expect(mlKemDecapsulate(set, dk, changed)).toEqual(rejected)
})

test('ML-KEM refuses malformed keys, also where they stand in another', () => {
  const { ek, dk } = mlKemKeyGen(768)
  const malformed = ek.slice()
  // Coefficients are packed in 12 bits, lowest byte first: 0x01 + 0x0d · 256 = 3329, the modulus
  // itself and so one more than the largest allowed.
  malformed.set([0x01, 0x0d]) // 3329
  expect(() => mlKemEncapsulate(768, malformed)).toThrow('FIPS 203 §7.2')

  // A key of 2400 bytes is 1152 of secret vector, 1184 of public key, 32 of its hash and 32 for
  // rejection.
  const [before, z] = [dk.subarray(0, 1152), dk.subarray(-32)]
  // The hash is made anew to match, so that only the check of coefficients can refuse this key.
  const withMalformed = concatBytes(before, malformed, sha3_256Hash(malformed), z)
  const ciphertext = new Uint8Array(1088)
  expect(() => mlKemDecapsulate(768, withMalformed, ciphertext)).toThrow('corrupted embedded ek')
  // Here the embedded key is well formed but the hash belongs to another, so only the comparison
  // of hashes can fail.
  const withOther = concatBytes(before, mlKemKeyGen(768).ek, sha3_256Hash(ek), z)
  expect(() => mlKemDecapsulate(768, withOther, ciphertext)).toThrow('embedded H(ek) mismatch')

  expect(() => mlKemKeyGenFromSeed(768, z)).toThrow('ML-KEM-768 keygen requires 64-byte seed (got 32)')
  expect(() => mlKemEncapsulateDerand(768, ek, new Uint8Array(31))).toThrow('randomness must be 32 bytes (got 31)')
  expect(() => mlKemDecapsulate(768, dk, new Uint8Array(1089))).toThrow('must be 1088 bytes (got 1089)')
  expect(mlKemSets[768].ekBytes).toBe(ek.length)
})

test.for<MlDsaSet>([44, 65, 87])('ML-DSA-%i agrees with others', (set) => {
  const seed = randomBytes(32)
  const { pk, sk } = mlDsaKeyGenFromSeed(set, seed)
  const node = nodeKeys(`ML-DSA-${set}`, pk, seed)
  const [message, context] = [utf8Bytes('Hi'), utf8Bytes('greeting')]
  const byNode = nodeCrypto.sign(null, message, { key: node.privateKey, context })
  expect(mlDsaVerify(set, pk, message, byNode, context)).toBe(true)
  // The context is part of what is signed, so leaving it out must fail.
  expect(mlDsaVerify(set, pk, message, byNode)).toBe(false)

  // Signing draws fresh randomness, so two signatures of one message differ and both hold.
  const [first, second] = [mlDsaSign(set, sk, message), mlDsaSign(set, sk, message)]
  expect(first).not.toEqual(second)
  for (const made of [first, second]) expect(nodeCrypto.verify(null, message, node.publicKey, made)).toBe(true)
  const random = randomBytes(32)
  // The two zeros are the mark of pure ML-DSA and the length of an empty context. With the same
  // `random`, both ways of signing must agree byte for byte.
  const mu = shake256Hash(concatBytes(shake256Hash(pk, 64), Uint8Array.of(0, 0), message), 64)
  expect(mlDsaSignMu(set, sk, mu, random)).toEqual(mlDsaSign(set, sk, message, undefined, random))

  // What a signature may not look like: cut short, or with something after its last hint.
  expect(mlDsaVerify(set, pk, message, first.subarray(1))).toBe(false)
  const padded = first.slice()
  // The last byte counts the hints up to the last polynomial, and 255 is more than any set allows.
  padded[first.length - 1] = 255
  expect(mlDsaVerify(set, pk, message, padded)).toBe(false)

  const { skBytes } = mlDsaSets[set]
  const damaged = sk.slice()
  // s1 starts after 32 + 32 + 64 = 128 bytes. All bits set gives 7 in three bits or 15 in four,
  // above the largest valid 4 or 8.
  damaged[128] = 0xff
  expect(() => mlDsaSign(set, damaged, message)).toThrow(`ML-DSA-${set} corrupted s1`)
  expect(() => mlDsaSign(set, sk.subarray(1), message)).toThrow(`sk must be ${skBytes} bytes (got ${skBytes - 1})`)
  expect(() => mlDsaSign(set, sk, message, new Uint8Array(256))).toThrow('must be <= 255 bytes (got 256)')
  // A context that is too long makes signing throw, but verification just answers false.
  expect(mlDsaVerify(set, pk, message, first, new Uint8Array(256))).toBe(false)
})
