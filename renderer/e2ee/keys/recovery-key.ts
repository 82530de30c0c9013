import { sha256Bytes } from '#shared/crypto/sha256.ts'
import { concatBytes } from '#shared/text/bytes.ts'
import type { Bytes } from '../bytes.ts'
import { constantTimeEqual, randomBytes, zeroize } from '../primitives/secret-bytes.ts'

/**
 * The key that a person writes down: 256 random bits and two bytes that show typing errors, in groups of five characters
 * that can't be taken for one another (Crockford's base32).
 */
export const RECOVERY_KEY_PREFIX = 'VX-'

const ALPHABET = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'
const KEY_BYTES = 32
const WHOLE_BYTES = 34
const CHARACTERS = 55
const TYPO = 'Recovery key checksum verification failed (check for typos)'

export function generateRecoveryKey(): { readonly rawKey32: Bytes; readonly formatted: string } {
  const rawKey32 = randomBytes(KEY_BYTES)
  return { rawKey32, formatted: formatRecoveryKey(rawKey32) }
}

export function formatRecoveryKey(key: Uint8Array): string {
  assertRecoveryKey(key)
  const bytes = concatBytes(key, checksumOf(key))
  let [characters, pending, bits] = ['', 0, 0]
  for (const byte of bytes) {
    pending = ((pending & 31) << 8) | byte
    for (bits += 8; bits >= 5; bits -= 5) characters += ALPHABET[(pending >> (bits - 5)) & 31]
  }
  characters += ALPHABET[(pending << (5 - bits)) & 31]
  zeroize(bytes)
  return RECOVERY_KEY_PREFIX + characters.match(/.{5}/g)!.join('-')
}

/** Reads a key as people type it: in any case, with or without prefix and hyphens. */
export function decodeRecoveryKey(text: string): Bytes {
  const characters = charactersOf(text)
  const hasPrefix = characters.length > CHARACTERS && characters.startsWith('VX')
  const bytes = decodeBase32Fixed(hasPrefix ? characters.slice(2) : characters, WHOLE_BYTES)
  const key = bytes.slice(0, KEY_BYTES)
  const isWhole = constantTimeEqual(bytes.subarray(KEY_BYTES), checksumOf(key))
  zeroize(bytes)
  if (isWhole) return key
  zeroize(key)
  throw new Error(TYPO)
}

/** Exactly so many bytes; nothing but zeros may follow them. */
export function decodeBase32Fixed(text: string, length: number): Bytes {
  const bytes = new Uint8Array(length)
  let [count, pending, bits] = [0, 0, 0]
  for (const character of charactersOf(text)) {
    const value = ALPHABET.indexOf(looksLike[character] ?? character)
    if (value < 0) throw new Error(`Invalid recovery key character: ${character}`)
    if (count === length) {
      if (value > 0) throw new Error(TYPO)
      continue
    }
    pending = ((pending & 127) << 5) | value
    bits += 5
    if (bits < 8) continue
    bits -= 8
    bytes[count++] = pending >> bits
    if (count === length && pending & (2 ** bits - 1)) throw new Error(TYPO)
  }
  if (count < length) throw new Error(`Recovery key length mismatch (decoded ${count} bytes, expected ${length})`)
  return bytes
}

export function assertRecoveryKey(key: Uint8Array): void {
  if (key.length !== KEY_BYTES) throw new RangeError(`Recovery key must be 32 bytes (got ${key.length})`)
}

/** Characters that aren't used, and those that people mean by them. */
const looksLike: Readonly<Record<string, string>> = { O: '0', I: '1', L: '1' }

const charactersOf = (text: string) => text.toUpperCase().replace(/[^0-9A-Z]/g, '')
const checksumOf = (key: Uint8Array) => sha256Bytes('vx.e2ee.rk.chk.v1\0', key).subarray(0, 2)
