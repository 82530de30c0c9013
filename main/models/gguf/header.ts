/** What a GGUF file tells of itself before its tensors. */
export interface GgufHeader {
  readonly tensorCount: number
  /**
   * A key that occurs twice counts twice here, but `metadata` keeps only its last value.
   */
  readonly entryCount: number
  /** Where the entries end. */
  readonly bytes: number
  readonly metadata: GgufMetadata
}

export type GgufMetadata = ReadonlyMap<string, GgufValue>
/**
 * 64-bit whole numbers become plain numbers too, so beyond 2^53 they are rounded.
 */
export type GgufValue = number | boolean | string | readonly GgufValue[] | SampledArray

/** The beginning of a list that is too long to be kept, such as a vocabulary. */
export interface SampledArray {
  readonly kind: 'sampled_array'
  readonly elemType: number
  readonly totalLength: number
  readonly sample: readonly GgufValue[]
}

export type GgufErrorCode =
  | 'too_small'
  | 'invalid_magic'
  | 'unsupported_version'
  | 'truncated_header'
  | 'corrupt_header'
  | 'invalid_value_type'
  | 'array_depth_exceeded'

export class GgufError extends Error {
  readonly code: GgufErrorCode

  constructor(code: GgufErrorCode, message: string) {
    super(message)
    this.code = code
  }
}

/**
 * Four bytes of magic, four of version, and two counts of eight.
 */
const HEADER_BYTES = 24
const VERSION = 3
/** No sound file has more. Whatever a header claims, nothing is allocated for it before its bytes were seen. */
const MOST = {
  tensor_count: 10_000_000,
  metadata_kv_count: 1_000_000,
  kv_key_length: 65_536,
  string_length: 67_108_864,
  array_count: 16_777_216,
} as const
/**
 * Lists are read by recursion, so this also bounds the call stack.
 */
const MOST_DEPTH = 64
const SAMPLE = 64
/**
 * Lists of fixed-width items up to this length are kept whole; for texts and lists within lists
 * the bound is `SAMPLE`.
 */
const WHOLE_NUMBERS = 256

const [BOOL, STRING, ARRAY] = [7, 8, 9]
/** Bytes by type. Texts and lists have no fixed size. */
const WIDTHS: readonly (number | undefined)[] = [1, 1, 2, 2, 4, 4, 4, 1, undefined, undefined, 8, 8, 8]

/** Throws a `GgufError` when the bytes hold no header, or not all of it. `name` is the file's, for messages. */
export function readGgufHeader(bytes: Buffer, name: string): GgufHeader {
  // Comes first, so that the magic, the version and both counts can be read without running past
  // the end.
  if (bytes.length < HEADER_BYTES) {
    const expected = `expected at least ${HEADER_BYTES}-byte GGUF v3 header`
    throw new GgufError('too_small', `${name} is too small (${bytes.length} bytes; ${expected}).`)
  }
  if (bytes.toString('latin1', 0, 4) !== 'GGUF') {
    throw new GgufError('invalid_magic', `${name} is no model file (GGUF).`)
  }
  const version = bytes.readUInt32LE(4)
  if (version !== VERSION) {
    throw new GgufError('unsupported_version', `${name} uses unsupported GGUF version v${version} (expected GGUF v3).`)
  }
  return new Reader(bytes).header()
}

/**
 * Walks the bytes once, from front to back. `#at` is the next unread byte and each read moves it,
 * so the order of the calls is the format itself: one read left out or swapped shifts all that
 * follows.
 */
class Reader {
  readonly #bytes: Buffer
  #at = 8

  constructor(bytes: Buffer) {
    this.#bytes = bytes
  }

  header(): GgufHeader {
    const tensorCount = this.#count('tensor_count')
    const entryCount = this.#count('metadata_kv_count')
    const metadata = new Map<string, GgufValue>()
    for (let entry = 0; entry < entryCount; entry++) {
      const length = this.#count('kv_key_length')
      // The 4 is for the type number behind the key. This covers both reads below, which don't
      // check for themselves.
      if (this.#left < length + 4) throw truncated(`KV entry ${entry}/${entryCount} truncated at byte ${this.#at}`)
      const key = this.#text(length)
      metadata.set(key, this.#value(this.#type(), 0))
    }
    return { tensorCount, entryCount, bytes: this.#at, metadata }
  }

  get #left(): number {
    return this.#bytes.length - this.#at
  }

  #count(label: keyof typeof MOST): number {
    if (this.#left < 8) throw truncated(`unexpected end of buffer reading ${label} at byte ${this.#at}`)
    const value = this.#bytes.readBigUInt64LE(this.#at)
    // Compared as a bigint, before the conversion, so a huge claim can't be rounded first. What
    // gets through is small enough to be exact.
    if (value > MOST[label]) {
      const message = `Corrupt GGUF header: ${label} (${value}) exceeds safety bound ${MOST[label]}.`
      throw new GgufError('corrupt_header', message)
    }
    this.#at += 8
    return Number(value)
  }

  /**
   * Checks nothing: the caller has to make sure that four bytes are left.
   */
  #type(): number {
    this.#at += 4
    return this.#bytes.readUInt32LE(this.#at - 4)
  }

  #text(length: number): string {
    this.#at += length
    return this.#bytes.toString('utf8', this.#at - length, this.#at)
  }

  /**
   * `depth` is the number of lists around the value, 0 for an entry of the header.
   */
  #value(type: number, depth: number): GgufValue {
    if (type === STRING) return this.#text(this.#stringLength())
    return type === ARRAY ? this.#array(depth + 1) : this.#scalar(type)
  }

  /**
   * Moves on without decoding, so a long vocabulary costs no strings.
   */
  #skipText() {
    const length = this.#stringLength()
    this.#at += length
  }

  #stringLength(): number {
    const length = this.#count('string_length')
    if (this.#left >= length) return length
    throw truncated(`string of ${length} bytes truncated at byte ${this.#at} (buffer ${this.#bytes.length})`)
  }

  #scalar(type: number): number | boolean {
    const at = this.#at
    const width = WIDTHS[type]
    if (!width) throw new GgufError('invalid_value_type', `Unsupported GGUF metadata value_type ${type} at byte ${at}.`)
    if (this.#left < width) throw truncated(`unexpected end of buffer reading scalar type ${type} at byte ${at}`)
    this.#at += width
    const bytes = this.#bytes
    if (type === BOOL) {
      const value = bytes[at]!
      if (value > 1) throw new GgufError('corrupt_header', `Invalid GGUF bool byte ${value} at byte ${at}.`)
      return value === 1
    }
    if (type === 6) return bytes.readFloatLE(at)
    if (type === 12) return bytes.readDoubleLE(at)
    // Types 10 and 11 are the 64-bit ones, without and with a sign.
    if (width === 8) return Number(type === 11 ? bytes.readBigInt64LE(at) : bytes.readBigUInt64LE(at))
    // Left are types 0 to 5, of which the odd ones have a sign.
    return type % 2 === 1 ? bytes.readIntLE(at, width) : bytes.readUIntLE(at, width)
  }

  #array(depth: number): GgufValue {
    if (depth > MOST_DEPTH) {
      const message = `GGUF array nesting depth exceeded MAX_ARRAY_DEPTH (${MOST_DEPTH}).`
      throw new GgufError('array_depth_exceeded', message)
    }
    // Four bytes for the type of the items and eight for their number.
    if (this.#left < 12) throw truncated(`truncated array header at byte ${this.#at}`)
    const elemType = this.#type()
    const totalLength = this.#count('array_count')
    const width = WIDTHS[elemType]
    if (!width && elemType !== STRING && elemType !== ARRAY) {
      const message = `Unsupported GGUF array element type ${elemType} at byte ${this.#at}.`
      throw new GgufError('invalid_value_type', message)
    }
    // Checked before any item is read: 16,000,000 items of 4 bytes need 64,000,000 bytes to be
    // there.
    if (width && totalLength * width > this.#left) {
      const claim = `fixed-width array (${totalLength} x ${width}B)`
      throw truncated(`${claim} exceeds header buffer at byte ${this.#at}`)
    }
    const end = this.#at + totalLength * (width ?? 0)
    const isWhole = totalLength <= (width ? WHOLE_NUMBERS : SAMPLE)
    const sample: GgufValue[] = []
    // A list of 300 numbers gives its first 64; one of 256 is kept whole.
    while (sample.length < (isWhole ? totalLength : SAMPLE)) sample.push(this.#value(elemType, depth))
    if (isWhole) return sample
    // The cursor stands behind the sample, and the next entry begins behind the list. For 300
    // numbers of 4 bytes it jumps from byte 256 of the items to byte 1200.
    if (width) this.#at = end
    // Without a fixed width, an item's end is known only from its own length, so the rest is
    // walked: of 100 texts, 64 are kept and 36 skipped.
    for (let rest = totalLength - SAMPLE; !width && rest > 0; rest--) {
      if (elemType === STRING) this.#skipText()
      else this.#array(depth + 1)
    }
    return { kind: 'sampled_array', elemType, totalLength, sample }
  }
}

/**
 * `inspectGgufFile` reads more of a file on this code, so running out of bytes has to end here and
 * not in a RangeError from the buffer.
 */
const truncated = (what: string) => new GgufError('truncated_header', `GGUF_TRUNCATED_HEADER: ${what}.`)
