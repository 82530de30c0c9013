/*
 * Wraps the library's hashes, message authentication and key derivation as plain functions from
 * bytes to bytes. Nothing is kept between calls. Lengths are checked here where a wrong one gets
 * an error with its own text.
 */
import { blake3 } from '@noble/hashes/blake3.js'
import { expand, extract } from '@noble/hashes/hkdf.js'
import { hmac } from '@noble/hashes/hmac.js'
import { sha256, sha512 } from '@noble/hashes/sha2.js'
import { sha3_256, sha3_512, shake256 } from '@noble/hashes/sha3.js'
import { concatBytes, utf8Bytes } from '#shared/text/bytes.ts'
import type { Bytes } from '../bytes.ts'
import { zeroize } from './secret-bytes.ts'

const SHA256_BYTES = 32
/** A block's number is one byte. */
const MOST_HKDF_BLOCKS = 255

/** Those that take several texts hash them one after the other, as if they were one. */
export const sha3_256Hash = (...parts: readonly Uint8Array[]): Bytes => sha3_256(concatBytes(...parts))
/**
 * Since the parts are joined without their lengths, ('ab', 'c') and ('a', 'bc') give the same
 * hash. Callers that need them apart must use parts of fixed length.
 */
export const sha3_512Hash = (...parts: readonly Uint8Array[]): Bytes => sha3_512(concatBytes(...parts))
export const sha512Hash = (...parts: readonly Uint8Array[]): Bytes => sha512(concatBytes(...parts))
/**
 * A shorter output is the beginning of a longer one, so the length doesn't separate uses.
 */
export const shake256Hash = (data: Uint8Array, length: number): Bytes => shake256(data, { dkLen: length })

export const blake3Hash = (data: Uint8Array, length = 32): Bytes => blake3(data, { dkLen: length })

export function blake3KeyedHash(key: Uint8Array, data: Uint8Array, length = 32): Bytes {
  if (key.length !== 32) throw new RangeError(`BLAKE3 keyed hash requires 32-byte key (got ${key.length})`)
  return blake3(data, { key, dkLen: length })
}

export const blake3DeriveKey = (context: string, material: Uint8Array, length = 32): Bytes =>
  blake3(material, { context: utf8Bytes(context), dkLen: length })

export const hmacSha256 = (key: Uint8Array, data: Uint8Array): Bytes => hmac(sha256, key, data)

export function hkdfSha256(material: Uint8Array, salt: Uint8Array, info: Uint8Array, length: number): Bytes {
  if (length > MOST_HKDF_BLOCKS * SHA256_BYTES) throw new RangeError('HKDF output length too large')
  // The whole output follows from this key, so it is wiped even when expanding throws.
  const key = extract(sha256, material, salt)
  try {
    return length === 0 ? new Uint8Array(0) : expand(sha256, key, info, length)
  } finally {
    zeroize(key)
  }
}
