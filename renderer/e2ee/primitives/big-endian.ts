/** The numbers inside keys and envelopes: unsigned, the most significant byte first. */

const LARGEST_U64 = 2n ** 64n - 1n

/**
 * `DataView` writes the most significant byte first unless told otherwise: 258 becomes 1, 2.
 * Values past 16 bits wrap, so 65_537 becomes 0, 1.
 */
export function encodeU16be(value: number): Uint8Array<ArrayBuffer> {
  const bytes = new DataView(new ArrayBuffer(2))
  bytes.setUint16(0, value)
  return new Uint8Array(bytes.buffer)
}

export function encodeU32be(value: number): Uint8Array<ArrayBuffer> {
  const bytes = new DataView(new ArrayBuffer(4))
  bytes.setUint32(0, value)
  return new Uint8Array(bytes.buffer)
}

export function encodeU64be(value: number | bigint): Uint8Array<ArrayBuffer> {
  const whole = BigInt(value)
  // Checked here because `setBigUint64` would wrap such a value without an error.
  if (whole < 0n || whole > LARGEST_U64) throw new RangeError(`u64 out of range: ${value}`)
  const bytes = new DataView(new ArrayBuffer(8))
  bytes.setBigUint64(0, whole)
  return new Uint8Array(bytes.buffer)
}

export const readU16be = (bytes: Uint8Array, offset: number): number => viewOf(bytes).getUint16(offset)
export const readU32be = (bytes: Uint8Array, offset: number): number => viewOf(bytes).getUint32(offset)
export const readU64be = (bytes: Uint8Array, offset: number): bigint => viewOf(bytes).getBigUint64(offset)

/**
 * Offset and length go along because a `Uint8Array` may show just a part of its buffer. Without
 * them, a `subarray(4)` would be read from the buffer's start.
 */
const viewOf = ({ buffer, byteOffset, byteLength }: Uint8Array) => new DataView(buffer, byteOffset, byteLength)
