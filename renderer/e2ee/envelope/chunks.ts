import { concatBytes } from '#shared/text/bytes.ts'
import type { Bytes } from '../bytes.ts'
import { encodeU64be } from '../primitives/big-endian.ts'
import {
  type Aead,
  aes256GcmOpen,
  aes256GcmSeal,
  TAG_BYTES,
  xchacha20Poly1305Open,
  xchacha20Poly1305Seal,
} from '../primitives/ciphers.ts'
import { zeroize } from '../primitives/secret-bytes.ts'
import type { Vx3eSuite } from './common.ts'
import { chunkKeyOf } from './key-schedule.ts'

/** What the chunks of an envelope have in common. */
export interface ChunkContext {
  readonly suite: Vx3eSuite
  readonly dek: Uint8Array
  readonly headerHash: Uint8Array
  readonly chunkSize: number
  /** Of the caller's associated data, which must be the same when the envelope is opened. */
  readonly aadHash: Uint8Array
}

/** Cuts a text into chunks and seals each. An empty text is one empty chunk. */
export function sealChunks(plaintext: Uint8Array, context: ChunkContext): readonly Bytes[] {
  const { chunkSize, suite } = context
  const count = Math.max(1, Math.ceil(plaintext.length / chunkSize))
  const seal = suite.aead === 'aes-256-gcm' ? aes256GcmSeal : xchacha20Poly1305Seal
  return Array.from({ length: count }, (_, index) => {
    const piece = plaintext.subarray(index * chunkSize, (index + 1) * chunkSize)
    return withChunk(seal, context, index, count, piece)
  })
}

/** The sealed chunks between the header and the signatures. */
export function splitChunks(stream: Uint8Array, chunkSize: number): readonly Uint8Array[] {
  if (stream.length < TAG_BYTES) throw new Error('VX3E envelope truncated in chunk stream')
  const step = chunkSize + TAG_BYTES
  const count = Math.ceil(stream.length / step)
  const chunks = Array.from({ length: count }, (_, index) => stream.subarray(index * step, (index + 1) * step))
  if (chunks.at(-1)!.length < TAG_BYTES) {
    throw new Error('VX3E final chunk shorter than 16-byte AEAD authentication tag')
  }
  return chunks
}

/** Gives the text only when every chunk is in its place and unchanged. */
export function openChunks(chunks: readonly Uint8Array[], context: ChunkContext): Bytes {
  const open = context.suite.aead === 'aes-256-gcm' ? aes256GcmOpen : xchacha20Poly1305Open
  return concatBytes(...chunks.map((chunk, index) => withChunk(open, context, index, chunks.length, chunk)))
}

export const tagsOf = (chunks: readonly Uint8Array[]): readonly Uint8Array[] =>
  chunks.map((chunk) => chunk.subarray(-TAG_BYTES))

function withChunk(cipher: Aead, context: ChunkContext, index: number, count: number, text: Uint8Array): Bytes {
  const { suite, dek, headerHash, aadHash } = context
  const number = encodeU64be(index)
  const place = concatBytes(number, Uint8Array.of(index === count - 1 ? 1 : 0))
  const key = chunkKeyOf(dek, headerHash, place)
  const nonce = concatBytes(new Uint8Array(suite.aead === 'aes-256-gcm' ? 4 : 16), number)
  try {
    return cipher(key, nonce, concatBytes(headerHash, place, aadHash), text)
  } finally {
    zeroize(key)
  }
}
