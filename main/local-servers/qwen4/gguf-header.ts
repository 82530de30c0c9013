import { closeSync, openSync, readSync } from 'node:fs'

/** The keys that matter here stand before the vocabulary, which is what makes headers long. */
const headerBytes = 65_536

/** The model file can draft tokens by itself, so that a drafter of its own would be one too many. */
export function ggufFileHasNextnLayers(file: string): boolean {
  try {
    return ggufHasNextnLayers(readStart(file))
  } catch {
    return false
  }
}

export function ggufHasNextnLayers(header: Buffer): boolean {
  try {
    return nextnLayers(header) > 0
  } catch {
    // The header is longer than what was read, or it's none.
    return false
  }
}

function readStart(file: string): Buffer {
  const start = Buffer.alloc(headerBytes)
  const handle = openSync(file, 'r')
  try {
    return start.subarray(0, readSync(handle, start))
  } finally {
    closeSync(handle)
  }
}

/** Numbers in the file are little-endian; a text has its length before it. */
function nextnLayers(header: Buffer): number {
  const version = header.readUInt32LE(4)
  if (header.toString('latin1', 0, 4) !== 'GGUF' || version < 2 || version > 3) return 0
  let offset = 24
  for (let pairs = header.readBigUInt64LE(16); pairs > 0n; pairs--) {
    const keyEnd = skipValue(header, offset, text)
    const key = header.toString('utf8', offset + 8, keyEnd)
    const type = header.readUInt32LE(keyEnd)
    if (/\.(nextn_predict_layers|n_layer_nextn)$/.test(key)) return readNumber(header, keyEnd + 4, type)
    offset = skipValue(header, keyEnd + 4, type)
  }
  return 0
}

const [text, list] = [8, 9]
/** By type; the other two have no fixed size. */
const sizes = [1, 1, 2, 2, 4, 4, 4, 1, 0, 0, 8, 8, 8]

function skipValue(header: Buffer, offset: number, type: number): number {
  if (type === text) return offset + 8 + Number(header.readBigUInt64LE(offset))
  if (type !== list) return offset + sizeOf(type)
  const itemType = header.readUInt32LE(offset)
  const count = Number(header.readBigUInt64LE(offset + 4))
  let end = offset + 12
  if (itemType !== text && itemType !== list) return end + count * sizeOf(itemType)
  for (let item = 0; item < count; item++) end = skipValue(header, end, itemType)
  return end
}

function sizeOf(type: number): number {
  const size = sizes[type]
  if (!size) throw new RangeError(`The header holds a value of the unknown type ${type}.`)
  return size
}

/** Of a whole number's type; 0 for any other. */
function readNumber(header: Buffer, offset: number, type: number): number {
  if (type > 5 && type !== 10 && type !== 11) return 0
  const isSigned = type % 2 === 1
  const size = sizeOf(type)
  if (size === 8) return Number(type === 11 ? header.readBigInt64LE(offset) : header.readBigUInt64LE(offset))
  return isSigned ? header.readIntLE(offset, size) : header.readUIntLE(offset, size)
}
