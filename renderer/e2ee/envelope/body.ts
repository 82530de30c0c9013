/*
 * Turns a plaintext and ready keys into the bytes of an envelope, and turns the part after a
 * parsed header back into plaintext. Sealing runs from header hash to commitment to chunks to
 * signatures, because each step takes in the results of those before it. Opening finds the
 * trailers from the parsed header, splits the stream, checks signatures over the chunk tags and
 * decrypts last. Both directions must derive the same header hash, associated data hash and
 * signature message, or nothing opens.
 */
import { concatBytes, utf8Bytes } from '#shared/text/bytes.ts'
import type { Bytes } from '../bytes.ts'
import { blake3Hash } from '../primitives/hashes.ts'
import type { SigKeyPair, Vx3eCryptoProvider } from '../primitives/provider.ts'
import { openChunks, sealChunks, splitChunks, tagsOf } from './chunks.ts'
import { KEY_ID_BYTES, type Vx3eSuite } from './common.ts'
import { headerHashOf, type Vx3eHeader } from './header.ts'
import { commitTagOf, signatureMessageOf } from './key-schedule.ts'
import {
  encodeHashTrailer,
  findTrailers,
  type HashSignature,
  type SenderCheck,
  signTrailer,
  verifyTrailer,
} from './sender-signature.ts'

export type AssociatedData = string | Uint8Array
/**
 * Left out and the empty string give the same zero bytes, so a sealer that passes nothing matches
 * an opener that passes ''.
 */
export const bytesOfAad = (aad: AssociatedData = ''): Uint8Array => (typeof aad === 'string' ? utf8Bytes(aad) : aad)

export interface BodyToSeal {
  readonly suite: Vx3eSuite
  readonly headerBytes: Uint8Array
  readonly recipientsBytes: Uint8Array
  readonly chunkSize: number
  readonly dek: Uint8Array
  /** The data key, unless there is one for the commitment alone. */
  readonly commitKey?: Uint8Array
  readonly aad?: AssociatedData
  readonly senderSigKeyPair?: SigKeyPair
  readonly signHashSender?: (digest: Uint8Array) => HashSignature
  readonly provider?: Vx3eCryptoProvider
}

/** Makes the whole envelope once its header, recipients and keys stand. */
export function sealBody(plaintext: Uint8Array, body: BodyToSeal) {
  const { suite, headerBytes, recipientsBytes, chunkSize, dek, senderSigKeyPair, signHashSender } = body
  const headerHash = headerHashOf(headerBytes, recipientsBytes)
  // The chunks are sealed under dek even when the commitment is made to commitKey.
  const commitTag = commitTagOf(body.commitKey ?? dek, headerHash)
  const aadHash = blake3Hash(bytesOfAad(body.aad))
  const chunks = sealChunks(plaintext, { suite, dek, headerHash, chunkSize, aadHash })
  const parts: Uint8Array[] = [headerBytes, recipientsBytes, commitTag, ...chunks]
  if (senderSigKeyPair || signHashSender) {
    // Needs the sealed chunks, since the signatures cover their tags instead of the plaintext.
    // That lets openBody check a sender before it decrypts.
    const message = signatureMessageOf(headerHash, commitTag, tagsOf(chunks))
    if (senderSigKeyPair) parts.push(signTrailer(senderSigKeyPair, message, suite, body.provider))
    // Comes after the hybrid trailer, so with both present the hash trailer ends the envelope. The
    // callback receives the BLAKE3 digest, not the message itself.
    if (signHashSender) parts.push(encodeHashTrailer(signHashSender(blake3Hash(message))))
  }
  return { envelope: concatBytes(...parts), headerHash, commitTag }
}

export interface BodyCheck extends SenderCheck {
  readonly verifyHashSender?: (digest: Uint8Array, signature: HashSignature) => boolean
  readonly requireHashSenderSignature?: boolean
}

export interface OpenedBody {
  readonly plaintext: Bytes
  /** False also when nobody asked for a check. */
  readonly senderVerified: boolean
  /** The id of the key that the sender says they signed with. */
  readonly senderKid: Bytes | null
  readonly chunkCount: number
  /** Only of an envelope with such a signature. */
  readonly hashSenderVerified?: boolean
  readonly hashSenderSignature?: HashSignature
}

/** Checks the signatures and then opens the chunks. The commitment to the key was checked before. */
export function openBody(
  envelope: Uint8Array,
  header: Vx3eHeader,
  dek: Uint8Array,
  aad: AssociatedData | undefined,
  check: BodyCheck,
): OpenedBody {
  const { suite, headerHash, commitTag, chunkSize, streamOffset } = header
  const { streamEnd, hybrid, hash } = findTrailers(envelope, header)
  const chunks = splitChunks(envelope.subarray(streamOffset, streamEnd), chunkSize)
  // Without a trailer nothing reads the message, so an empty array will do.
  const message = hybrid || hash ? signatureMessageOf(headerHash, commitTag, tagsOf(chunks)) : new Uint8Array(0)
  const senderVerified = hybrid ? verifyTrailer(hybrid, message, suite, check) : false
  // Stays without a value when there is no hash trailer, and the spread below then adds neither
  // field to the result.
  const hashSender = hash && { hashSenderVerified: verifyHash(hash, message, check), hashSenderSignature: hash }
  const aadHash = blake3Hash(bytesOfAad(aad))
  return {
    plaintext: openChunks(chunks, { suite, dek, headerHash, chunkSize, aadHash }),
    senderVerified,
    senderKid: hybrid ? new Uint8Array(hybrid.subarray(0, KEY_ID_BYTES)) : null,
    chunkCount: chunks.length,
    ...hashSender,
  }
}

/**
 * Gives false only when there is no callback and none is required. A callback that rejects the
 * signature leads to an error, so false means unchecked, not wrong.
 */
function verifyHash(signature: HashSignature, message: Uint8Array, check: BodyCheck): boolean {
  if (!check.verifyHashSender) {
    if (!check.requireHashSenderSignature) return false
    throw new Error('VX3E requireHashSenderSignature=true requires verifyHashSender callback')
  }
  if (check.verifyHashSender(blake3Hash(message), signature)) return true
  throw new Error('VX3E hash-based sender signature verification failed')
}
