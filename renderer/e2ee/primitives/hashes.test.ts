import rfc4231 from 'hash-test-vectors/hmac.json' with { type: 'json' }
import { blake3 } from 'hash-wasm'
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

const bytesOf = (hex: string) => Uint8Array.from(hex.match(/../g) ?? [], (pair) => parseInt(pair, 16))
/** The input of BLAKE3's published vectors. */
const counting = (length: number) => Uint8Array.from({ length }, (_, index) => index % 251)
const lengths = [0, 1, 64, 135, 136, 200, 1023, 1024, 1025, 5000]

test('hashes are those of the standards', async () => {
  for (const data of lengths.map(counting)) {
    const byNode = (name: string, outputLength?: number) =>
      bytesToHex(
        nodeCrypto
          .createHash(name, outputLength ? { outputLength } : undefined)
          .update(data)
          .digest(),
      )
    const parts = [data.subarray(0, 70), data.subarray(70)]
    expect(bytesToHex(sha3_256Hash(...parts))).toBe(byNode('sha3-256'))
    expect(bytesToHex(sha3_512Hash(...parts))).toBe(byNode('sha3-512'))
    expect(bytesToHex(sha512Hash(...parts))).toBe(byNode('sha512'))
    expect(bytesToHex(shake256Hash(data, 300))).toBe(byNode('shake256', 300))

    const key = utf8Bytes('whats the Elvish word for friend')
    expect(bytesToHex(blake3Hash(data, 100))).toBe(await blake3(data, 800))
    expect(bytesToHex(blake3KeyedHash(key, data))).toBe(await blake3(data, 256, key))
  }
  // From the published vectors, for inputs of 0 and 1025 bytes.
  const derive = (length: number) =>
    bytesToHex(blake3DeriveKey('BLAKE3 2019-12-27 16:29:52 test vectors context', counting(length)))
  expect(derive(0)).toBe('2cc39783c223154fea8dfb7c1b1660f2ac2dcbd1c1de8277b0b0dd39b7e50d7d')
  expect(derive(1025)).toBe('effaa245f065fbf82ac186839a249707c3bddf6d3fdda22d1b95a3c970379bcb')
})

test('keys are derived as the standards say', () => {
  for (const { key, data, sha256 } of rfc4231) {
    // One example cuts the result short.
    expect(bytesToHex(hmacSha256(bytesOf(key), bytesOf(data)))).toContain(sha256)
  }
  const [material, info] = [counting(22), counting(10)]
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
  const pieces = [1, 135, 200].map((length) => bytesToHex(sponge.squeeze(length)))
  expect(pieces.join('')).toBe(bytesToHex(shake256Hash(data, 336)))
  expect(() => sponge.absorb(data)).toThrow('cannot absorb after padding')
  expect(() => sponge.final()).toThrow('invalid final() call')

  const hash = Sha3Sponge.sha3_256().absorb(data)
  expect(() => hash.squeeze(1)).toThrow('must call final()')
  expect(hash.final()).toEqual(sha3_256Hash(data))
  expect(() => hash.final()).toThrow('invalid final() call')
})
