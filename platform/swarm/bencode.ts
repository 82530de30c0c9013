import bencode, { type Bencoded } from 'bencode'

const MINUS = '-'.charCodeAt(0)

type Dictionary = { [key: string]: Bencoded }

/** The package reads a text of less than no length again and again, for ever, and anybody can send one. */
const readText = bencode.decode.buffer
bencode.decode.buffer = () => {
  const { data, position } = bencode.decode
  if (data[position] === MINUS) throw new Error('a bencoded text has no length')
  return readText()
}

/** Fails when the bytes hold something else. */
export function decodeDictionary(bytes: Uint8Array): Dictionary {
  const value = bencode.decode(bytes)
  if (!isDictionary(value)) throw new Error('not a bencoded dictionary')
  return value
}

export const isDictionary = (value: Bencoded | null | undefined): value is Dictionary =>
  typeof value === 'object' && value !== null && !Array.isArray(value) && !(value instanceof Uint8Array)

export const listOf = (value: Bencoded | undefined): Bencoded[] => (Array.isArray(value) ? value : [])
export const countOf = (value: Bencoded | undefined): number =>
  typeof value === 'number' && Number.isSafeInteger(value) && value > 0 ? value : 0
export const bytesOf = (value: Bencoded | undefined): Buffer | undefined =>
  value instanceof Uint8Array ? Buffer.from(value.buffer, value.byteOffset, value.length) : undefined
export const textOf = (value: Bencoded | undefined): string => bytesOf(value)?.toString() ?? ''

/**
 * An entry of a dictionary as it stands there. An info-hash is a digest of these bytes, and what is decoded and encoded
 * again may differ.
 */
export function rawEntry(bytes: Uint8Array, wanted: string): Buffer | undefined {
  for (let at = 1; at < bytes.length && bytes[at] !== END; ) {
    const key = textOf(bencode.decode(bytes.subarray(at)) ?? undefined)
    const start = at + bencode.decode.position
    bencode.decode(bytes.subarray(start))
    at = start + bencode.decode.position
    if (key === wanted) return Buffer.from(bytes.subarray(start, at))
  }
}

const END = 'e'.charCodeAt(0)
