/*
 * Compares the hash functions with Node's where Node serves as reference, and the BLAKE3 ones with
 * published vectors. Inputs are made by counting, so a length is enough to name one. The last test
 * drives the sponge directly: it must give the same bytes as the one-shot functions, and throw
 * when its calls come in a wrong order.
 */
import { expect, test } from 'vitest'
import { bytesToHex, utf8Bytes } from '#shared/text/bytes.ts'
import {
  blake3DeriveKey,
  blake3Hash,
  blake3KeyedHash,
  hkdfSha256,
  hmacSha256,
  sha3_256Hash,
  sha3_512Hash,
  sha512Hash,
  shake256Hash,
} from './hashes.ts'
import { nodeCrypto } from './node-crypto.fixture.ts'
import { Sha3Sponge } from './sha3-sponge.ts'

/** The input of BLAKE3's published vectors. */
const counting = (length: number) => Uint8Array.from({ length }, (_, index) => index % 251)
/**
 * SHA3-256 and SHAKE256 take blocks of 136 bytes. With 135 the padding has to fit into the one
 * byte left, and with 136 it needs a block of its own.
 */
const lengths = [0, 1, 64, 135, 136, 200, 1023, 1024, 1025, 5000]

/** BLAKE3's published vectors: the input's length, its hash, and that with a key. */
const blake3Vectors = [
  [
    0,
    'af1349b9f5f9a1a6a0404dea36dcc9499bcb25c9adc112b7cc9a93cae41f3262',
    '92b2b75604ed3c761f9d6f62392c8a9227ad0ea3f09573e783f1498a4ed60d26',
  ],
  [
    1024,
    '42214739f095a406f3fc83deb889744ac00df831c10daa55189b5d121c855af7',
    '75c46f6f3d9eb4f55ecaaee480db732e6c2105546f1e675003687c31719c7ba4',
  ],
  [
    5120,
    '9cadc15fed8b5d854562b26a9536d9707cadeda9b143978f319ab34230535833',
    '2c493e48e9b9bf31e0553a22b23503c0a3388f035cece68eb438d22fa1943e20',
  ],
] as const

test('hashes are those of the standards', () => {
  for (const data of lengths.map(counting)) {
    const byNode = (name: string, outputLength?: number) =>
      bytesToHex(
        nodeCrypto
          .createHash(name, outputLength ? { outputLength } : undefined)
          .update(data)
          .digest(),
      )
    // Inputs up to 70 bytes leave the second part empty, so this also shows that an empty part
    // changes nothing.
    const parts = [data.subarray(0, 70), data.subarray(70)]
    expect(bytesToHex(sha3_256Hash(...parts))).toBe(byNode('sha3-256'))
    expect(bytesToHex(sha3_512Hash(...parts))).toBe(byNode('sha3-512'))
    expect(bytesToHex(sha512Hash(...parts))).toBe(byNode('sha512'))
    // 300 bytes are more than two output blocks of 136, so the sponge has to permute between them.
    expect(bytesToHex(shake256Hash(data, 300))).toBe(byNode('shake256', 300))
  }
  // Exactly 32 bytes as UTF-8, the length that a BLAKE3 key must have.
  const key = utf8Bytes('whats the Elvish word for friend')
  for (const [length, hash, keyed] of blake3Vectors) {
    expect(bytesToHex(blake3Hash(counting(length), 32))).toBe(hash)
    expect(bytesToHex(blake3KeyedHash(key, counting(length)))).toBe(keyed)
  }
  const derive = (length: number) =>
    bytesToHex(blake3DeriveKey('BLAKE3 2019-12-27 16:29:52 test vectors context', counting(length)))
  expect(derive(0)).toBe('2cc39783c223154fea8dfb7c1b1660f2ac2dcbd1c1de8277b0b0dd39b7e50d7d')
  // 1025 is one byte more than a BLAKE3 chunk, so two chunks have to be joined.
  expect(derive(1025)).toBe('effaa245f065fbf82ac186839a249707c3bddf6d3fdda22d1b95a3c970379bcb')
})

test('keys are derived as the standards say', () => {
  // HMAC-SHA256 fills keys up to its block of 64 bytes and hashes longer ones first. 64 fits
  // exactly, and 131 takes the other way.
  for (const length of [0, 20, 64, 131]) {
    const [key, data] = [counting(length), counting(152)]
    expect(hmacSha256(key, data)).toEqual(new Uint8Array(nodeCrypto.createHmac('sha256', key).update(data).digest()))
  }
  const [material, info] = [counting(22), counting(10)]
  // 42 bytes need one whole block of 32 and 10 bytes of a second, 32 are one block exactly, and
  // 8160 = 255 × 32 is the most that HKDF can give.
  for (const [salt, length] of [
    [counting(13), 42] as const,
    [counting(0), 32] as const,
    [counting(0), 8160] as const,
  ]) {
    const expected = new Uint8Array(nodeCrypto.hkdfSync('sha256', material, salt, info, length))
    expect(hkdfSha256(material, salt, info, length)).toEqual(expected)
  }
  expect(hkdfSha256(material, info, info, 0)).toHaveLength(0)
  expect(() => hkdfSha256(material, info, info, 8161)).toThrow('HKDF output length too large')
  expect(() => blake3KeyedHash(info, material)).toThrow('BLAKE3 keyed hash requires 32-byte key (got 10)')
})

test('a sponge gives its output in any pieces, and refuses what its kind or state forbids', () => {
  const data = counting(500)
  const sponge = Sha3Sponge.shake256().absorb(data.subarray(0, 7)).absorb(data.subarray(7))
  // The first two pieces end exactly at the first block, 1 + 135 = 136, and the third crosses the
  // next border at 272. Together they are the 336 bytes compared below.
  const pieces = [1, 135, 200].map((length) => bytesToHex(sponge.squeeze(length)))
  expect(pieces.join('')).toBe(bytesToHex(shake256Hash(data, 336)))
  expect(() => sponge.absorb(data)).toThrow('cannot absorb after padding')
  // An output of any length has no fixed end, so SHAKE256 is read by squeeze and not by final.
  expect(() => sponge.final()).toThrow('invalid final() call')

  const hash = Sha3Sponge.sha3_256().absorb(data)
  // A refused squeeze must leave the state as it was, since final still has to give the right hash
  // on the next line.
  expect(() => hash.squeeze(1)).toThrow('must call final()')
  expect(hash.final()).toEqual(sha3_256Hash(data))
  expect(() => hash.final()).toThrow('invalid final() call')
})
