import { XChaCha20Poly1305 } from '@stablelib/xchacha20poly1305'
import { expect, test } from 'vitest'
import { concatBytes, utf8Bytes } from '#shared/text/bytes.ts'
import * as ciphers from './ciphers.ts'
import { nodeCrypto } from './node-crypto.fixture.ts'
import { randomBytes } from './secret-bytes.ts'

const key = randomBytes(32)
const aad = utf8Bytes('about')

const byNode = (name: string) => (nonce: Uint8Array, plain: Uint8Array) => {
  const cipher = nodeCrypto.createCipheriv(name, key, nonce, { authTagLength: 16 })
  cipher.setAAD(aad, { plaintextLength: plain.length })
  return concatBytes(cipher.update(plain), cipher.final(), cipher.getAuthTag())
}

test.for([
  {
    name: 'ChaCha20-Poly1305',
    nonceBytes: 12,
    tag: 'Poly1305',
    peer: byNode('chacha20-poly1305'),
    seal: ciphers.chacha20Poly1305Seal,
    open: ciphers.chacha20Poly1305Open,
  },
  {
    name: 'XChaCha20-Poly1305',
    nonceBytes: 24,
    tag: 'Poly1305',
    peer: (nonce: Uint8Array, plain: Uint8Array) => new XChaCha20Poly1305(key).seal(nonce, plain, aad),
    seal: ciphers.xchacha20Poly1305Seal,
    open: ciphers.xchacha20Poly1305Open,
  },
  {
    name: 'AES-256-GCM',
    nonceBytes: 12,
    tag: 'AES-256-GCM',
    peer: byNode('aes-256-gcm'),
    seal: ciphers.aes256GcmSeal,
    open: ciphers.aes256GcmOpen,
  },
])('$name seals as others do, and opens nothing that was changed', ({ name, nonceBytes, tag, peer, seal, open }) => {
  const nonce = randomBytes(nonceBytes)
  for (const plain of [0, 1, 64, 1000].map(randomBytes)) {
    const sealed = seal(key, nonce, aad, plain)
    expect(sealed).toEqual(new Uint8Array(peer(nonce, plain)))
    expect(open(key, nonce, aad, sealed)).toEqual(plain)

    const changed = sealed.slice()
    changed[sealed.length - 1]! ^= 1
    for (const attempt of [() => open(key, nonce, aad, changed), () => open(key, nonce, key, sealed)]) {
      expect(attempt).toThrow(`AEAD authentication failed: invalid ${tag} tag`)
    }
  }
  expect(() => open(key, nonce, aad, aad)).toThrow('ciphertext shorter than 16-byte tag')
  expect(() => seal(key.subarray(16), nonce, aad, aad)).toThrow(`${name} requires 32B key and ${nonceBytes}B nonce`)
})
