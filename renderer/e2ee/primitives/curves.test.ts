/*
 * Holds the X25519, Ed25519 and P-256 functions against fixed vectors and against Node's own
 * crypto. Raw keys travel to Node as JWKs, whose coordinates are base64url text, and Node's public
 * keys come back by the same road. Agreement is tested with keys from both sides, and signatures
 * are made here and checked there, then the other way round. The rest are inputs that look almost
 * right and must be refused.
 */
import { expect, test } from 'vitest'
import { base64UrlDecode, base64UrlEncode } from '#shared/text/base64.ts'
import { bytesToHex, concatBytes, utf8Bytes } from '#shared/text/bytes.ts'
import { ed25519PublicKey, ed25519Sign, ed25519Verify } from './ed25519.ts'
import { nodeCrypto } from './node-crypto.fixture.ts'
import { isValidP256Point, p256Ecdh, p256GenerateKeyPair, p256PublicKey } from './p256.ts'
import { randomBytes } from './secret-bytes.ts'
import { x25519, x25519PublicKey, x25519SharedSecret } from './x25519.ts'

/**
 * Reads two digits as one byte. The match is null when there is no pair, hence the empty list, and
 * an odd last digit would be dropped without a word.
 */
const bytesOf = (hex: string) => Uint8Array.from(hex.match(/../g) ?? [], (pair) => parseInt(pair, 16))
/**
 * Whether y is given decides the key's type: EC for P-256, which needs both coordinates, and OKP
 * for X25519 and Ed25519, which have one. Spreading an undefined y adds no field.
 */
const nodePublic = (crv: string, x: Uint8Array, y?: Uint8Array) => {
  const kty = y ? 'EC' : 'OKP'
  const key = { kty, crv, x: base64UrlEncode(x), ...(y && { y: base64UrlEncode(y) }) }
  return nodeCrypto.createPublicKey({ key, format: 'jwk' })
}

test('X25519 agrees with others and refuses points that give the secret away', () => {
  const scalar = bytesOf('a546e36bf0527c9d3b16154b82465edd62144c0ac1fc5a18506a2244ba449ac4')
  const coordinate = bytesOf('e6db6867583030db3594c1a424b15f7c726624ec26b3353b10a903a6d0ab1c4c')
  const product = 'c3da55379de9c6908e94ea4df28d084f32eccf03491c71f754b4075577a28552'
  expect(bytesToHex(x25519(scalar, coordinate))).toBe(product)
  // The top bit of the last byte is no part of the coordinate, and X25519 ignores it. Here 0x4c
  // becomes 0xcc, and the product must stay the same.
  coordinate[31]! ^= 128
  expect(bytesToHex(x25519(scalar, coordinate))).toBe(product)

  const other = nodeCrypto.generateKeyPairSync('x25519')
  const otherPublic = base64UrlDecode(other.publicKey.export({ format: 'jwk' }).x!)!
  // The spread brings Node's private and public key, and the field after it puts ours in place of
  // the public one. Node thus combines its secret with our public key, while the next line
  // combines our secret with Node's.
  const expected = nodeCrypto.diffieHellman({ ...other, publicKey: nodePublic('X25519', x25519PublicKey(scalar)) })
  expect(x25519SharedSecret(scalar, otherPublic)).toEqual(new Uint8Array(expected))
  // Coordinates 0 and 1, least significant byte first, belong to points of low order. X25519 makes
  // every scalar a multiple of 8, so the product with them is zero whatever the secret is.
  for (const small of [0, 1]) {
    expect(() => x25519SharedSecret(scalar, new Uint8Array(32).fill(small, 0, 1))).toThrow('low-order peer public key')
  }
  expect(() => x25519(scalar, scalar.subarray(1))).toThrow('requires 32-byte scalar')
})

test('Ed25519 signs as the standard does', () => {
  // The second example of RFC 8032.
  const seed = bytesOf('4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb')
  const publicKey = ed25519PublicKey(seed)
  expect(bytesToHex(publicKey)).toBe('3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c')
  const signature = ed25519Sign(seed, Uint8Array.of(0x72))
  // The pattern covers the whole first half, 32 bytes, and the first five bytes of the second.
  expect(bytesToHex(signature)).toMatch(/^92a009a9f0d4cab8720e820b5f642540a2b27b5416503f8fb3762223ebdb69da085ac1e43e/)

  const message = utf8Bytes('A longer one.')
  // The hash is null because Ed25519 does its own hashing.
  expect(nodeCrypto.verify(null, message, nodePublic('Ed25519', publicKey), ed25519Sign(seed, message))).toBe(true)
  const other = nodeCrypto.generateKeyPairSync('ed25519')
  const otherPublic = base64UrlDecode(other.publicKey.export({ format: 'jwk' }).x!)!
  expect(ed25519Verify(nodeCrypto.sign(null, message, other.privateKey), message, otherPublic)).toBe(true)
})

test('Ed25519 takes no signature that others would refuse', () => {
  const seed = randomBytes(32)
  const publicKey = ed25519PublicKey(seed)
  const message = utf8Bytes('Hi')
  const signature = ed25519Sign(seed, message)
  expect(ed25519Verify(signature, message, publicKey)).toBe(true)

  // The order of the base point, least significant byte first. As a signature's second half it is
  // the smallest number that is out of range.
  const order = bytesOf('edd3f55c1a631258d69cf7a2def9de1400000000000000000000000000000010')
  // The neutral point has x = 0 and y = 1, so its encoding is a 1 followed by zeros.
  const neutral = new Uint8Array(32).fill(1, 0, 1)
  /** The point of order 2, and the neutral point in another form than the standard's. */
  const [minusOne, oddNeutral] = [bytesOf(`ec${'ff'.repeat(30)}7f`), bytesOf(`ee${'ff'.repeat(30)}7f`)]
  // With the neutral point as key and first half, and zero as the second half, the equation of the
  // signature holds for every message, so the check for small order has to refuse it. The
  // oddNeutral case writes y as p + 1, which equals 1 modulo p but isn't the canonical form. The
  // last key is a byte short and must give false, not an error.
  const refused: [signature: Uint8Array, message: Uint8Array, publicKey: Uint8Array][] = [
    [signature.subarray(1), message, publicKey],
    [signature, utf8Bytes('Ho'), publicKey],
    [signature, message, minusOne],
    [concatBytes(signature.subarray(0, 32), order), message, publicKey],
    [concatBytes(neutral, new Uint8Array(32)), message, neutral],
    [concatBytes(oddNeutral, new Uint8Array(32)), message, neutral],
    [signature, message, randomBytes(31)],
  ]
  for (const attempt of refused) expect(ed25519Verify(...attempt)).toBe(false)
})

test('P-256 agrees with others, on whole points only', () => {
  const own = p256GenerateKeyPair()
  expect(p256PublicKey(own.secretKey)).toEqual(own.publicKey)
  // Byte 0 is the 4 that marks an uncompressed point, bytes 1 to 32 are x, and bytes 33 to 64 are
  // y.
  const [x, y] = [own.publicKey.subarray(1, 33), own.publicKey.subarray(33)]
  const peer = p256GenerateKeyPair()
  const d = base64UrlEncode(peer.secretKey)
  // A private JWK of an elliptic curve carries the public point beside the secret d.
  const peerJwk = { kty: 'EC', crv: 'P-256', d, ...jwkPoint(peer.publicKey) }
  const privateKey = nodeCrypto.createPrivateKey({ key: peerJwk, format: 'jwk' })
  const expected = new Uint8Array(nodeCrypto.diffieHellman({ privateKey, publicKey: nodePublic('P-256', x, y) }))
  expect(p256Ecdh(own.secretKey, peer.publicKey)).toEqual(expected)
  expect(p256Ecdh(peer.secretKey, own.publicKey)).toEqual(expected)

  // The prime of P-256's field. As an x it is one too large, since coordinates end at p − 1.
  const prime = bytesOf('ffffffff00000001000000000000000000000000ffffffffffffffffffffffff')
  // A copy, because the next line changes it and own.publicKey is still needed. One x has no more
  // than two matching values of y, so flipping the lowest bit of y takes the point off the curve.
  const off = own.publicKey.slice()
  off[64]! ^= 1
  // In order: no leading 4, the compressed form, an x out of range, and a point beside the curve.
  const points = [
    own.publicKey.subarray(1),
    concatBytes(Uint8Array.of(2), x),
    concatBytes(Uint8Array.of(4), prime, y),
    off,
  ]
  expect(points.map(isValidP256Point)).toEqual([false, false, false, false])
  expect(() => p256Ecdh(own.secretKey, off)).toThrow('expected 65-byte uncompressed SEC1 point')
  expect(() => p256Ecdh(new Uint8Array(32), peer.publicKey)).toThrow('must be in [1, n - 1]')
})

/**
 * Declared below the test that uses it, which works because the test's body runs after the whole
 * module has been evaluated.
 */
const jwkPoint = (point: Uint8Array) => ({
  x: base64UrlEncode(point.subarray(1, 33)),
  y: base64UrlEncode(point.subarray(33)),
})
