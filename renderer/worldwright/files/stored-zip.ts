/** Reads and writes zip files whose entries aren't compressed. */
export interface ZipEntry {
  readonly name: string
  /**
   * After reading, this is a view into the archive's own buffer, so a change to one shows in the
   * other.
   */
  readonly data: Uint8Array
}

const LOCAL_HEADER = 0x04034b50
const DIRECTORY_ENTRY = 0x02014b50
const END_RECORD = 0x06054b50
const END_RECORD_BYTES = 22
/**
 * The record gives the comment's length in two bytes.
 */
const LONGEST_COMMENT = 0xffff
const ZIP_VERSION = 20
/**
 * Bit 11 of the flags. Without it, other programs may read the name in an older character set.
 */
const NAME_IS_UTF8 = 0x0800
/** The same for all files, so that the same world always gives the same archive. */
const DATE_2024_12_03 = 0x5983

/**
 * The directory is gathered beside the files because it stands after them, and its entries need
 * the offsets of headers already laid down.
 */
export function writeStoredZip(entries: readonly ZipEntry[]): Uint8Array<ArrayBuffer> {
  const files: Uint8Array[] = []
  const directory: Uint8Array[] = []
  let offset = 0
  for (const { name, data } of entries) {
    const nameBytes = new TextEncoder().encode(name)
    // Time and date, checksum, both sizes, and the length of the name: the same in both places.
    const facts: Field[] = [
      ...[two(NAME_IS_UTF8), two(0), two(0), two(DATE_2024_12_03), four(crc32(data))],
      ...[four(data.length), four(data.length), two(nameBytes.length), two(0)],
    ]
    // Signature and version take 6 bytes and the facts 24: the 30 that readStoredZip steps over.
    const local = [fields(four(LOCAL_HEADER), two(ZIP_VERSION), ...facts), nameBytes, data]
    // 8 bytes, the 24 shared ones and 14 more make 46. The offset of the local header comes last,
    // at 42.
    const entry = fields(
      ...[four(DIRECTORY_ENTRY), two(ZIP_VERSION), two(ZIP_VERSION), ...facts],
      ...[two(0), two(0), two(0), four(0), four(offset)],
    )
    files.push(...local)
    directory.push(entry, nameBytes)
    // With 13 bytes of name and 100 of data, the next header lies 30 + 13 + 100 = 143 bytes
    // further on.
    offset += lengthOf(local)
  }
  const counts = [two(0), two(0), two(entries.length), two(entries.length)]
  const end = fields(four(END_RECORD), ...counts, four(lengthOf(directory)), four(offset), two(0))
  return joined([...files, ...directory, end])
}

/** The entries by their names. Throws when the archive is damaged or compressed. */
export function readStoredZip(bytes: Uint8Array): Map<string, Uint8Array> {
  // The bytes may be a part of a larger buffer, so the view has to begin where they do.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const entries = new Map<string, Uint8Array>()
  const end = findEndRecord(view)
  const count = view.getUint16(end + 10, true)
  let at = view.getUint32(end + 16, true)
  for (let index = 0; index < count; index++) {
    // The signature is undefined past the end, so a wild offset ends in this error and not in a
    // RangeError. The second test makes sure that the fixed fields can be read.
    if (signatureAt(view, at) !== DIRECTORY_ENTRY || at + 46 > view.byteLength) {
      throw new Error('Corrupt central directory entry in .gxworld.zip')
    }
    const [nameLength, extraLength] = [view.getUint16(at + 28, true), view.getUint16(at + 30, true)]
    const name = new TextDecoder().decode(bytes.subarray(at + 46, at + 46 + nameLength))
    const method = view.getUint16(at + 10, true)
    if (method !== 0) throw new Error(`Unsupported zip compression method ${method} for ${name}`)

    const local = view.getUint32(at + 42, true)
    if (signatureAt(view, local) !== LOCAL_HEADER || local + 30 > view.byteLength) {
      throw new Error(`Invalid local header for ${name}`)
    }
    // The lengths are taken from the local header, whose extra field may differ from the
    // directory's. The size below comes from the directory, as some programs leave it 0 in the
    // local header.
    const start = local + 30 + view.getUint16(local + 26, true) + view.getUint16(local + 28, true)
    // A size that runs past the end gives a shorter view, not an error; the checksum has to tell.
    const data = bytes.subarray(start, start + view.getUint32(at + 20, true))
    if (crc32(data) !== view.getUint32(at + 16, true)) throw new Error(`CRC-32 mismatch for ${name}`)
    entries.set(name, data)
    // Name, extra field and comment follow the 46 fixed bytes.
    at += 46 + nameLength + extraLength + view.getUint16(at + 32, true)
  }
  return entries
}

export function crc32(bytes: Uint8Array): number {
  crcTable ??= makeCrcTable()
  let crc = 0xffffffff
  for (const byte of bytes) crc = (crcTable[(crc ^ byte) & 0xff] ?? 0) ^ (crc >>> 8)
  // The operator ^ gives a signed number. Without >>> 0, a checksum from 2^31 up would be negative
  // and never equal what getUint32 reads.
  return (crc ^ 0xffffffff) >>> 0
}

let crcTable: Uint32Array | undefined

function makeCrcTable(): Uint32Array {
  return Uint32Array.from({ length: 256 }, (_, value) => {
    // Eight single-bit steps are worked out ahead for each byte value. 128 is shifted seven times
    // to 1, and the eighth step makes it 0xedb88320.
    for (let bit = 0; bit < 8; bit++) value = value & 1 ? 0xedb88320 ^ (value >>> 1) : value >>> 1
    return value
  })
}

/** It stands last, before a comment of any length. */
function findEndRecord(view: DataView): number {
  const last = view.byteLength - END_RECORD_BYTES
  // Searches from the end, since the comment's length isn't known beforehand: a comment of 9 bytes
  // is passed on the tenth try. Fewer than 22 bytes make last negative, and the loop doesn't run.
  for (let at = last; at >= Math.max(0, last - LONGEST_COMMENT - 1); at--) {
    if (signatureAt(view, at) === END_RECORD) return at
  }
  throw new Error('Invalid .gxworld.zip archive: missing End-of-Central-Directory record')
}

const signatureAt = (view: DataView, at: number) => (at + 4 <= view.byteLength ? view.getUint32(at, true) : undefined)

/** A number in so many bytes, the lowest first. */
type Field = readonly [bytes: 2 | 4, value: number]
const two = (value: number): Field => [2, value]
const four = (value: number): Field => [4, value]

function fields(...list: readonly Field[]): Uint8Array {
  const view = new DataView(new ArrayBuffer(list.reduce((sum, [bytes]) => sum + bytes, 0)))
  let at = 0
  for (const [bytes, value] of list) {
    if (bytes === 2) view.setUint16(at, value, true)
    else view.setUint32(at, value, true)
    at += bytes
  }
  return new Uint8Array(view.buffer)
}

const lengthOf = (parts: readonly Uint8Array[]) => parts.reduce((sum, part) => sum + part.length, 0)

function joined(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const whole = new Uint8Array(lengthOf(parts))
  let at = 0
  for (const part of parts) {
    whole.set(part, at)
    at += part.length
  }
  return whole
}
