/*
 * Checks the byte and base64 helpers at their edges, with Node's `Buffer` as the measure for
 * base64.
 */
import { expect, test } from 'vitest'
import { base64Decode, base64Encode, base64UrlDecode, base64UrlEncode } from './base64.ts'
import { bytesToHex, compareUtf8, concatBytes, truncateUtf8Bytes } from './bytes.ts'

test('texts are ordered by their UTF-8 bytes', () => {
  // By UTF-16 units U+10000 would come before U+FFFD, as it starts with a surrogate; in UTF-8 it
  // starts with F0, after EF.
  expect(['\u{10000}', '\ufffd', 'ab', 'a', 'b'].sort(compareUtf8)).toEqual(['a', 'ab', 'b', '\ufffd', '\u{10000}'])
})

test('a text is cut between characters', () => {
  // Each sign takes three bytes, so three fill 9 of the 10 and a fourth would be split.
  expect(truncateUtf8Bytes('€€€€', 10)).toBe('€€€')
  expect(truncateUtf8Bytes('a😀', 4)).toBe('a')
  expect(truncateUtf8Bytes('a😀', 5)).toBe('a😀')
  expect(truncateUtf8Bytes('a', 0)).toBe('')
})

test('bytes are joined and written as hex', () => {
  expect(bytesToHex(concatBytes(new Uint8Array([0, 15]), new Uint8Array(), new Uint8Array([255])))).toBe('000fff')
})

test('base64 is that of the platform, in both forms', () => {
  // More than the 32,768 bytes of one chunk, so the fallback encoder has to join two.
  const bytes = Buffer.from(Uint8Array.from({ length: 40_000 }, (_, index) => (index * 7) % 256))
  expect(base64Encode(bytes)).toBe(bytes.toString('base64'))
  expect(base64UrlEncode(bytes)).toBe(bytes.toString('base64url'))
  expect(bytes.equals(base64Decode(bytes.toString('base64')))).toBe(true)
  expect(bytes.equals(base64UrlDecode(bytes.toString('base64url'))!)).toBe(true)
})

test('base64 that is none is refused', () => {
  expect(base64Decode(' /w\n== ')).toEqual(new Uint8Array([255]))
  expect(() => base64Decode('/w')).toThrow('Invalid base64 string length.')
  expect(() => base64Decode('__4=')).toThrow('Invalid base64 character.')
  // One character left over can't hold a byte; padding and the standard alphabet's "+" are refused
  // too.
  expect(['a', 'ab=', 'a+b'].map(base64UrlDecode)).toEqual([null, null, null])
})
