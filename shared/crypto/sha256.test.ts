/*
 * Holds the hash against Node's own for sizes around the edges of a block, and checks that a
 * finished instance refuses further calls.
 */
import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { Sha256, sha256Hex } from './sha256.ts'

const reference = (data: string | Uint8Array) => createHash('sha256').update(data).digest('hex')

// 55 bytes are the most whose padding fits one block: 55 + 1 + 8 = 64.
test.each([0, 1, 55, 56, 63, 64, 65, 1000])(
  'agrees with the platform on %i bytes, in one piece and in many',
  (size) => {
    const bytes = Uint8Array.from({ length: size }, (_, index) => index % 251)
    const pieces = new Sha256()
    // Pieces of 0, 1, 2, 3 bytes and so on start at changing places in a block.
    for (let at = 0, length = 0; at < size; at += length, length = (length % 70) + 1) {
      pieces.update(bytes.subarray(at, at + length))
    }
    expect(sha256Hex(bytes)).toBe(reference(bytes))
    expect(pieces.digestHex()).toBe(reference(bytes))
  },
)

test('a text counts as its UTF-8 bytes', () => {
  expect(sha256Hex('Grüße 😀')).toBe(reference('Grüße 😀'))
})

test('a finished hash takes nothing more', () => {
  const hash = new Sha256()
  hash.digest()
  expect(() => hash.update('a')).toThrow('Sha256 instance already finalized.')
  expect(() => hash.digestHex()).toThrow('Sha256 instance already finalized.')
})
