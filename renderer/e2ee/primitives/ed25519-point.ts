/** A point of the curve in extended coordinates, modulo p. */
export interface Ed25519Point {
  readonly x: bigint
  readonly y: bigint
  readonly z: bigint
  /** x times y. */
  readonly t: bigint
}

/** The prime that the curve is computed with, 2²⁵⁵ − 19. */
const p = 2n ** 255n - 19n

const mod = (value: bigint): bigint => ((value % p) + p) % p

function power(base: bigint, exponent: bigint): bigint {
  let [result, square] = [1n, mod(base)]
  for (let rest = exponent; rest > 0n; rest >>= 1n) {
    if (rest & 1n) result = (result * square) % p
    square = (square * square) % p
  }
  return result
}

/** The curve's constant, −121665 / 121666. */
const d = mod(-121665n * power(121666n, p - 2n))
const rootOfMinusOne = power(2n, (p - 1n) / 4n)

/** Reads a public key or the first half of a signature, as RFC 8032 writes them. Null when it is no point of the curve. */
export function decodeEd25519Point(bytes: Uint8Array): Ed25519Point | null {
  if (bytes.length !== 32) return null
  const encoded = bytes.reduceRight((value, byte) => (value << 8n) | BigInt(byte), 0n)
  const isOdd = encoded >> 255n
  const y = encoded & (2n ** 255n - 1n)
  if (y >= p) return null

  // x² is u / v.
  const u = mod(y * y - 1n)
  const v = mod(d * y * y + 1n)
  const root = mod(u * v ** 3n * power(u * v ** 7n, (p - 5n) / 8n))
  const square = mod(v * root * root)
  if (square !== u && square !== mod(-u)) return null
  const x = square === u ? root : mod(root * rootOfMinusOne)
  if (x === 0n && isOdd) return null
  const signed = (x & 1n) === isOdd ? x : p - x
  return { x: signed, y, z: 1n, t: mod(signed * y) }
}

/** What signatures are computed from. Its encoding is one byte 0x58 and 31 times 0x66. */
export const ed25519BasePoint = decodeBasePoint()

/** Where even this point can't be read, no signature may be trusted, so loading fails. */
function decodeBasePoint(): Ed25519Point {
  const point = decodeEd25519Point(new Uint8Array(32).fill(0x66).fill(0x58, 0, 1))
  if (!point) throw new Error('Failed to decode Ed25519 canonical base point')
  return point
}
