import { gcm } from '@noble/ciphers/aes.js'
import { chacha20poly1305, xchacha20poly1305 } from '@noble/ciphers/chacha.js'
import type { Bytes } from '../bytes.ts'

type Cipher = (
  key: Uint8Array,
  nonce: Uint8Array,
  aad: Uint8Array,
) => {
  encrypt(plain: Uint8Array): Bytes
  decrypt(sealed: Uint8Array): Bytes
}

/** Ends every sealed text and proves that nobody has changed it. */
export const TAG_BYTES = 16

const KEY_BYTES = 32

/**
 * Ciphers that also prove who sealed. Each takes the key, the nonce, associated data, which is proven but not hidden, and
 * the text. A sealed text is as long as the plain one, and the tag. A nonce serves a key only once: it is the caller's.
 */
export const [chacha20Poly1305Seal, chacha20Poly1305Open] = both(chacha20poly1305, {
  nonceBytes: 12,
  name: 'ChaCha20-Poly1305',
  tag: 'Poly1305',
})

export const [xchacha20Poly1305Seal, xchacha20Poly1305Open] = both(xchacha20poly1305, {
  nonceBytes: 24,
  name: 'XChaCha20-Poly1305',
  tag: 'Poly1305',
})

export const [aes256GcmSeal, aes256GcmOpen] = both(gcm, { nonceBytes: 12, name: 'AES-256-GCM', tag: 'AES-256-GCM' })

export type Aead = (key: Uint8Array, nonce: Uint8Array, aad: Uint8Array, text: Uint8Array) => Bytes

function both(cipher: Cipher, { nonceBytes, name, tag }: { nonceBytes: number; name: string; tag: string }) {
  const keyed = (key: Uint8Array, nonce: Uint8Array, aad: Uint8Array) => {
    if (key.length !== KEY_BYTES || nonce.length !== nonceBytes) {
      throw new RangeError(`${name} requires ${KEY_BYTES}B key and ${nonceBytes}B nonce`)
    }
    return cipher(key, nonce, aad)
  }
  const seal: Aead = (key, nonce, aad, plain) => keyed(key, nonce, aad).encrypt(plain)
  const open: Aead = (key, nonce, aad, sealed) => {
    const opener = keyed(key, nonce, aad)
    if (sealed.length < TAG_BYTES) {
      throw new Error('AEAD authentication failed: ciphertext shorter than 16-byte tag')
    }
    try {
      return opener.decrypt(sealed)
    } catch {
      throw new Error(`AEAD authentication failed: invalid ${tag} tag`)
    }
  }
  return [seal, open] as const
}
