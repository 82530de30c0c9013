/*
 * Seals random texts with three ciphers and compares the result, byte for byte, with that of Node
 * where the row has a peer. A row brings the nonce length, the tag's name in the error message and
 * the two functions, so one test body serves them all. Key and associated data are shared by the
 * rows. The last test uses fixed input and output in place of a peer.
 */
import { expect, test } from 'vitest'
import { bytesToHex, concatBytes, utf8Bytes } from '#shared/text/bytes.ts'
import * as ciphers from './ciphers.ts'
import { nodeCrypto } from './node-crypto.fixture.ts'
import { randomBytes } from './secret-bytes.ts'

const key = randomBytes(32)
const aad = utf8Bytes('about')

/**
 * Puts the tag after the ciphertext, which is the layout that `seal` has to give: 64 bytes of text
 * become 80.
 */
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
    peer: null, // Node has none: see the published example below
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
  // An empty text, a single byte, one full ChaCha20 block of 64 bytes, and a length that ends
  // within a block.
  for (const plain of [0, 1, 64, 1000].map(randomBytes)) {
    const sealed = seal(key, nonce, aad, plain)
    if (peer) expect(sealed).toEqual(new Uint8Array(peer(nonce, plain)))
    expect(open(key, nonce, aad, sealed)).toEqual(plain)

    const changed = sealed.slice()
    // The last byte belongs to the tag, which is there even when the text is empty.
    changed[sealed.length - 1]! ^= 1
    // The second attempt leaves the sealed bytes as they are and gives other associated data, for
    // which the key serves.
    for (const attempt of [() => open(key, nonce, aad, changed), () => open(key, nonce, key, sealed)]) {
      expect(attempt).toThrow(`AEAD authentication failed: invalid ${tag} tag`)
    }
  }
  // 'about' has five bytes, fewer than a tag alone.
  expect(() => open(key, nonce, aad, aad)).toThrow('ciphertext shorter than 16-byte tag')
  expect(() => seal(key.subarray(16), nonce, aad, aad)).toThrow(`${name} requires 32B key and ${nonceBytes}B nonce`)
})

test("XChaCha20-Poly1305 seals the example of the cipher's description as it does", () => {
  // Bytes that count up: `from(0x50, 4)` gives 50 51 52 53 in hex.
  const from = (first: number, length: number) => Uint8Array.from({ length }, (_, index) => first + index)
  const about = concatBytes(from(0x50, 4), from(0xc0, 8))
  const plain = utf8Bytes(
    "Ladies and Gentlemen of the class of '99: If I could offer you only one tip for the future, sunscreen would be it.",
  )
  expect(bytesToHex(ciphers.xchacha20Poly1305Seal(from(0x80, 32), from(0x40, 24), about, plain))).toBe(
    'bd6d179d3e83d43b9576579493c0e939572a1700252bfaccbed2902c21396cbb731c7f1b0b4aa6440bf3a82f4eda7e39ae64c6708c54c216' +
      'cb96b72e1213b4522f8c9ba40db5d945b11b69b982c1bb9e3f3fac2bc369488f76b2383565d3fff921f9664c97637da9768812f615c68b13' +
      'b52ec0875924c1c7987947deafd8780acf49',
  )
})
