/*
 * Computes SHA-256 piece by piece. `update` passes whole blocks straight to `#compress` and keeps
 * a remainder in `#block`; `digest` pads that remainder, adds the length and reads out the eight
 * state words. An instance serves one message, since `digest` closes it. The functions at the end
 * wrap that sequence for data already at hand.
 */
import { bytesToHex, utf8Bytes } from '../text/bytes.ts'

const BLOCK_BYTES = 64
/** Where the length of the message begins in the last block. */
const LENGTH_AT = 56

const INITIAL_WORDS = [0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a, 0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19]

// biome-ignore format: eight words a line, as in the standard
const ROUND_WORDS = new Uint32Array([
  0x428a2f98, 0x71374491, 0xb5c0fbcf, 0xe9b5dba5, 0x3956c25b, 0x59f111f1, 0x923f82a4, 0xab1c5ed5,
  0xd807aa98, 0x12835b01, 0x243185be, 0x550c7dc3, 0x72be5d74, 0x80deb1fe, 0x9bdc06a7, 0xc19bf174,
  0xe49b69c1, 0xefbe4786, 0x0fc19dc6, 0x240ca1cc, 0x2de92c6f, 0x4a7484aa, 0x5cb0a9dc, 0x76f988da,
  0x983e5152, 0xa831c66d, 0xb00327c8, 0xbf597fc7, 0xc6e00bf3, 0xd5a79147, 0x06ca6351, 0x14292967,
  0x27b70a85, 0x2e1b2138, 0x4d2c6dfc, 0x53380d13, 0x650a7354, 0x766a0abb, 0x81c2c92e, 0x92722c85,
  0xa2bfe8a1, 0xa81a664b, 0xc24b8b70, 0xc76c51a3, 0xd192e819, 0xd6990624, 0xf40e3585, 0x106aa070,
  0x19a4c116, 0x1e376c08, 0x2748774c, 0x34b0bcb5, 0x391c0cb3, 0x4ed8aa4a, 0x5b9cca4f, 0x682e6ff3,
  0x748f82ee, 0x78a5636f, 0x84c87814, 0x8cc70208, 0x90befffa, 0xa4506ceb, 0xbef9a3f7, 0xc67178f2,
])

/** SHA-256 (FIPS 180-4) without waiting: the platform's own digest only comes as a promise. */
export class Sha256 {
  readonly #words = new Uint32Array(INITIAL_WORDS)
  readonly #schedule = new Uint32Array(64)
  readonly #block = new Uint8Array(BLOCK_BYTES)
  /**
   * Bytes waiting in `#block`, fewer than 64 between calls. `#total` counts bytes, not bits.
   */
  #filled = 0
  #total = 0
  #finalized = false

  update(data: string | Uint8Array): this {
    this.#assertOpen()
    const bytes = typeof data === 'string' ? utf8Bytes(data) : data
    this.#total += bytes.length
    let read = 0
    while (read < bytes.length) {
      // Input may skip the buffer only when nothing waits there, or blocks would be hashed out of
      // order. With 10 bytes waiting and 100 given, 54 complete the block and 46 wait.
      if (this.#filled === 0 && bytes.length - read >= BLOCK_BYTES) {
        this.#compress(bytes, read)
        read += BLOCK_BYTES
        continue
      }
      const part = bytes.subarray(read, read + BLOCK_BYTES - this.#filled)
      this.#block.set(part, this.#filled)
      this.#filled += part.length
      read += part.length
      if (this.#filled === BLOCK_BYTES) this.#compressBlock()
    }
    return this
  }

  /** The 32 bytes. Nothing can be added afterwards. */
  digest(): Uint8Array<ArrayBuffer> {
    this.#assertOpen()
    this.#finalized = true
    // There is room for this byte, because `update` never leaves a full block behind.
    this.#block[this.#filled++] = 0x80
    this.#block.fill(0, this.#filled)
    // After 55 bytes the marker brings this to 56 and the length still fits. After 56 it is 57, so
    // the length needs another block.
    if (this.#filled > LENGTH_AT) this.#compressBlock()
    const block = new DataView(this.#block.buffer)
    // The length in bits, as two words. Division is used because shifts would cut the total to 32
    // bits: 2 ** 29 bytes give 1 and 0.
    block.setUint32(LENGTH_AT, Math.floor(this.#total / 2 ** 29))
    block.setUint32(LENGTH_AT + 4, (this.#total * 8) % 2 ** 32)
    this.#compressBlock()

    const digest = new DataView(new ArrayBuffer(32))
    this.#words.forEach((word, index) => {
      digest.setUint32(index * 4, word)
    })
    return new Uint8Array(digest.buffer)
  }

  digestHex(): string {
    return bytesToHex(this.digest())
  }

  #assertOpen() {
    if (this.#finalized) throw new Error('Sha256 instance already finalized.')
  }

  #compressBlock() {
    this.#compress(this.#block, 0)
    // The zeros serve as padding when `digest` needs a second block.
    this.#block.fill(0)
    this.#filled = 0
  }

  #compress(bytes: Uint8Array, start: number) {
    const schedule = this.#schedule
    for (let i = 0, at = start; i < 16; i++, at += 4) {
      schedule[i] = (bytes[at]! << 24) | (bytes[at + 1]! << 16) | (bytes[at + 2]! << 8) | bytes[at + 3]!
    }
    for (let i = 16; i < 64; i++) {
      const w15 = schedule[i - 15]!
      const w2 = schedule[i - 2]!
      const s0 = rotated(w15, 7) ^ rotated(w15, 18) ^ (w15 >>> 3)
      const s1 = rotated(w2, 17) ^ rotated(w2, 19) ^ (w2 >>> 10)
      // The sum can exceed 32 bits; storing it in a Uint32Array keeps the lower 32.
      schedule[i] = schedule[i - 16]! + s0 + schedule[i - 7]! + s1
    }

    const words = this.#words
    let a = words[0]!
    let b = words[1]!
    let c = words[2]!
    let d = words[3]!
    let e = words[4]!
    let f = words[5]!
    let g = words[6]!
    let h = words[7]!
    for (let i = 0; i < 64; i++) {
      const sum1 = rotated(e, 6) ^ rotated(e, 11) ^ rotated(e, 25)
      const choice = (e & f) ^ (~e & g)
      const t1 = (h + sum1 + choice + ROUND_WORDS[i]! + schedule[i]!) | 0
      const sum0 = rotated(a, 2) ^ rotated(a, 13) ^ rotated(a, 22)
      const majority = (a & b) ^ (a & c) ^ (b & c)
      // The order matters: each variable takes its neighbour's value before that one is
      // overwritten.
      h = g
      g = f
      f = e
      e = (d + t1) | 0
      d = c
      c = b
      b = a
      a = (t1 + sum0 + majority) | 0
    }
    // Additions wrap at 32 bits because the state is a Uint32Array.
    words[0]! += a
    words[1]! += b
    words[2]! += c
    words[3]! += d
    words[4]! += e
    words[5]! += f
    words[6]! += g
    words[7]! += h
  }
}

/** The digest of all parts, one after the other. */
export function sha256Bytes(...parts: readonly (string | Uint8Array)[]): Uint8Array<ArrayBuffer> {
  // Parts are joined without a separator: 'ab', 'c' and 'a', 'bc' give the same digest.
  return parts.reduce((hash: Sha256, part) => hash.update(part), new Sha256()).digest()
}

export function sha256Hex(data: string | Uint8Array): string {
  return new Sha256().update(data).digestHex()
}

/**
 * Bits pushed out on the right return on the left: 1 rotated by 7 becomes 2 ** 25.
 */
const rotated = (word: number, bits: number) => (word >>> bits) | (word << (32 - bits))
