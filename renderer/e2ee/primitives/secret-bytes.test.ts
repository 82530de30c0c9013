/*
 * Checks the small byte helpers at their edges: how randomness is split into requests, where
 * compared texts differ, and the order of bytes in numbers.
 */
import { expect, test, vi } from 'vitest'
import { encodeU16be, encodeU32be, encodeU64be, readU16be, readU32be, readU64be } from './big-endian.ts'
import { constantTimeEqual, randomBytes } from './secret-bytes.ts'

test('random bytes come in as many requests as the platform wants', () => {
  const asked = vi.spyOn(crypto, 'getRandomValues')
  expect(randomBytes(0)).toHaveLength(0)
  expect(asked).not.toHaveBeenCalled()
  // 70,000 is 65,536 + 4,464, so the tail is filled only if a second request is made.
  expect(randomBytes(70_000).subarray(65_536).some(Boolean)).toBe(true)
  expect(asked.mock.calls.map(([slice]) => slice!.byteLength)).toEqual([65_536, 4464])
  for (const length of [-1, 1.5]) expect(() => randomBytes(length)).toThrow(`Invalid random byte length: ${length}`)
})

test('texts are equal when all their bytes are', () => {
  const bytes = Uint8Array.of(1, 2, 3)
  expect(constantTimeEqual(bytes, bytes.slice())).toBe(true)
  // One is shorter, one differs at the end and one at the start.
  for (const other of [
    [1, 2],
    [1, 2, 4],
    [0, 2, 3],
  ])
    expect(constantTimeEqual(bytes, Uint8Array.from(other))).toBe(false)
})

test('numbers are written with their largest byte first, and read at any place', () => {
  const written = [...encodeU16be(258), ...encodeU32be(0xfffefdfc), ...encodeU64be(2n ** 64n - 2n)]
  expect(written).toEqual([1, 2, 255, 254, 253, 252, ...Array(7).fill(255), 254])
  // The view starts one byte into its buffer, which catches readers that ignore the offset of a
  // view.
  const bytes = Uint8Array.from([0, ...written]).subarray(1)
  expect([readU16be(bytes, 0), readU32be(bytes, 2), readU64be(bytes, 6)]).toEqual([258, 0xfffefdfc, 2n ** 64n - 2n])
  expect(() => encodeU64be(2n ** 64n)).toThrow('u64 out of range')
})
