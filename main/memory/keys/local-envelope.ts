import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'

/**
 * How one text of a local store is kept sealed: "vx_loc1:", then the nonce, the tag and the AES-256-GCM ciphertext, each
 * in base64url, with colons between. An envelope opens only in the place that it was sealed for. Texts without the
 * prefix were written before there was a key, and stay as they are.
 */

const prefix = 'vx_loc1'
const cipherName = 'aes-256-gcm'
const keySize = 32
const ivSize = 12
const tagSize = 16

export const isLocalEnvelope = (value: unknown): value is string =>
  typeof value === 'string' && value.startsWith(`${prefix}:`)

/** `place` tells where the text lives: its file, table and row. */
export function sealLocalEnvelope(key: Uint8Array, place: string, text: string): string {
  const iv = randomBytes(ivSize)
  const cipher = createCipheriv(cipherName, assertLocalEncryptionKey(key), iv, { authTagLength: tagSize })
  cipher.setAAD(Buffer.from(place))
  const ciphertext = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return [prefix, ...[iv, cipher.getAuthTag(), ciphertext].map((bytes) => bytes.toString('base64url'))].join(':')
}

/** Fails for another key, another place, and an envelope that was changed. */
export function openLocalEnvelope(key: Uint8Array | undefined, place: string, value: string): string {
  if (!isLocalEnvelope(value)) return value
  const checkedKey = assertLocalEncryptionKey(key)
  const segments = value.split(':').slice(1)
  if (segments.length !== 3) throw new Error('Malformed vx_loc1 envelope: expected 4 colon-separated segments')
  const iv = decodeSegment('iv', segments[0]!)
  const tag = decodeSegment('authTag', segments[1]!)
  const ciphertext = decodeSegment('ciphertext', segments[2]!)
  if (iv.length !== ivSize || tag.length !== tagSize) {
    const found = `iv=${iv.length} (expected ${ivSize}), tag=${tag.length} (expected ${tagSize})`
    throw new Error(`Invalid vx_loc1 parameter lengths: ${found}`)
  }
  const decipher = createDecipheriv(cipherName, checkedKey, iv, { authTagLength: tagSize })
  decipher.setAAD(Buffer.from(place)).setAuthTag(tag)
  return Buffer.concat([decipher.update(ciphertext), decipher.final()]).toString()
}

/** A key that its owner has wiped is all zero, and must not seal anything. */
export function assertLocalEncryptionKey(key: unknown): Uint8Array {
  if (!(key instanceof Uint8Array) || key.length !== keySize) {
    const length = key instanceof Uint8Array ? key.length : typeof key
    throw new Error(`Invalid local encryption key length: expected ${keySize} bytes, got ${length}`)
  }
  if (key.every((byte) => byte === 0)) throw new Error('Local encryption key is zeroized or invalid')
  return key
}

function decodeSegment(name: string, segment: string): Buffer {
  if (!/^[\w-]*$/.test(segment)) throw new Error(`Malformed vx_loc1 ${name}: invalid base64url characters`)
  const bytes = Buffer.from(segment, 'base64url')
  if (bytes.toString('base64url') !== segment) {
    throw new Error(`Malformed vx_loc1 ${name}: non-canonical base64url encoding`)
  }
  return bytes
}
