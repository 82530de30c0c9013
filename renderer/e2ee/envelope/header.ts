/*
 * Writes the fixed header of an envelope and reads it back together with the recipient table and
 * the commitment. Parsing goes from fixed fields to flag rules to recipients, since suite and
 * flags decide how long an entry is and the table's end decides where the commitment and the
 * chunks begin. It uses no keys: it checks form and lengths, and computes the hash that ties
 * header and table to keys and signatures. Whether the commitment matches is left to the code that
 * has a key.
 */
import { concatBytes, utf8Bytes } from '#shared/text/bytes.ts'
import type { Bytes } from '../bytes.ts'
import { encodeU16be, encodeU32be, encodeU64be, readU16be, readU32be, readU64be } from '../primitives/big-endian.ts'
import { TAG_BYTES } from '../primitives/ciphers.ts'
import { blake3Hash } from '../primitives/hashes.ts'
import { isValidP256Point } from '../primitives/p256.ts'
import {
  CHUNK_RANGE,
  COMMIT_BYTES,
  HEADER_BYTES,
  hex,
  isChunkSize,
  KEY_ID_BYTES,
  lookupVx3eSuite,
  MOST_RECIPIENTS,
  OBJECT_ID_BYTES,
  P256_POINT_BYTES,
  VX3E_FLAG_EPOCH_DERIVED_DEK,
  VX3E_FLAG_HASH_SENDER_SIGNATURE,
  VX3E_FLAG_HW_PSK,
  VX3E_FLAG_OOB_PSK,
  VX3E_FLAG_PACED_STREAM,
  VX3E_FLAG_SENDER_SIGNATURE,
  VX3E_KNOWN_FLAGS,
  VX3E_SUITE_ORTHOGONAL_XCP,
  type Vx3eSuite,
  WRAPPED_DEK_BYTES,
} from './common.ts'

/**
 * An envelope is its header (39 bytes), a table of recipients, a commitment to the key, the text in sealed chunks, and the
 * sender's signatures, if any.
 */
export interface Vx3eHeader {
  readonly version: 3
  readonly suiteId: number
  readonly suite: Vx3eSuite
  readonly epochId: bigint
  readonly objectId: Bytes
  /** Of the plain text. */
  readonly chunkSize: number
  readonly flags: number
  readonly hasSenderSignature: boolean
  readonly isEpochDerivedDek: boolean
  readonly hasHwPsk: boolean
  readonly hasHashSenderSignature: boolean
  readonly hasOobPsk: boolean
  readonly hasPacedStream: boolean
  /**
   * Zero exactly when the data key is epoch-derived, otherwise 1 to 64.
   */
  readonly recipientCount: number
  readonly recipients: readonly Vx3eRecipient[]
  readonly headerBytes: Bytes
  readonly recipientsBytes: Bytes
  /** Binds all of the above into keys and signatures. */
  readonly headerHash: Bytes
  readonly commitTag: Bytes
  /** Where the chunks begin. */
  readonly streamOffset: number
}

export interface Vx3eRecipient {
  readonly recipientKid: Bytes
  readonly kemCapsule: Bytes
  /** Empty for a recipient with a key in hardware. */
  readonly wrappedDek: Bytes
  /** How the secrets are combined, in the orthogonal suite. */
  readonly mkSuiteId?: number
  /** The sender's half of the hardware's agreement. */
  readonly ephP256Pk?: Bytes
}

const MAGIC = 'VX3E'
const VERSION = 3

export interface HeaderFields {
  readonly suiteId: number
  readonly epochId: number | bigint
  readonly objectId: Uint8Array
  readonly chunkSize: number
  readonly flags: number
  readonly recipientCount: number
}

export function encodeVx3eHeader(fields: HeaderFields): Bytes {
  const { suiteId, epochId, objectId, chunkSize, flags, recipientCount } = fields
  // Called only for its error on an unknown suite.
  lookupVx3eSuite(suiteId)
  if (objectId.length !== OBJECT_ID_BYTES) throw new Error(`VX3E objectId must be 16 bytes (got ${objectId.length})`)
  if (!isChunkSize(chunkSize)) throw new Error(`VX3E chunkSize must be an integer in ${CHUNK_RANGE}`)
  // The fields start at 0, 4, 5, 7, 15, 31, 35 and 37 and end at 39. parseVx3eHeader reads at
  // these same offsets, so a change of order or width has to be made in both.
  return concatBytes(
    utf8Bytes(MAGIC),
    Uint8Array.of(VERSION),
    encodeU16be(suiteId),
    encodeU64be(epochId),
    objectId,
    encodeU32be(chunkSize),
    encodeU16be(flags),
    encodeU16be(recipientCount),
  )
}

/**
 * The leading label keeps this hash apart from other uses of BLAKE3 on the same bytes. As the
 * whole table goes in, a change to one recipient's entry changes the hash for all of them.
 */
export const headerHashOf = (headerBytes: Uint8Array, recipientsBytes: Uint8Array): Bytes =>
  blake3Hash(concatBytes(utf8Bytes('vx.e2ee.v3.hdr'), headerBytes, recipientsBytes))

/** Reads and checks everything before the chunks. */
export function parseVx3eHeader(envelope: Uint8Array): Vx3eHeader {
  // The smallest envelope has no recipients and one empty chunk: 39 + 32 + 16 = 87 bytes. Past
  // this check the fixed fields can be read without looking at the length again.
  if (envelope.length < HEADER_BYTES + COMMIT_BYTES + TAG_BYTES) {
    throw new Error('VX3E envelope truncated: shorter than minimum header + commit + tag')
  }
  if (new TextDecoder().decode(envelope.subarray(0, 4)) !== MAGIC) throw new Error('Invalid VX3E magic header')
  if (envelope[4] !== VERSION) throw new Error(`Unsupported VX3E version: ${envelope[4]}`)
  const suiteId = readU16be(envelope, 5)
  const suite = lookupVx3eSuite(suiteId)
  const chunkSize = readU32be(envelope, 31)
  if (!isChunkSize(chunkSize)) throw new Error(`Invalid VX3E chunk_size ${chunkSize} (must be in ${CHUNK_RANGE})`)
  const [flags, recipientCount] = [readU16be(envelope, 35), readU16be(envelope, 37)]
  // Has to come before the table is read, because it limits the count to 64 and rules out
  // contradictory kinds of entries.
  assertFlags(flags, suiteId, recipientCount)

  const { recipients, end } = readRecipients(envelope, suite, flags, recipientCount)
  const streamOffset = end + COMMIT_BYTES
  const hasSenderSignature = (flags & VX3E_FLAG_SENDER_SIGNATURE) !== 0
  // Counts the hybrid signature but not a hash signature. In suite 0x0201 a signed envelope
  // without recipients needs at least 71 + 16 + 3381 = 3468 bytes.
  const least = streamOffset + TAG_BYTES + (hasSenderSignature ? suite.sigTrailerBytes : 0)
  if (envelope.length < least) throw new Error(TRUNCATED)
  const headerBytes = copyOf(envelope, 0, HEADER_BYTES)
  const recipientsBytes = copyOf(envelope, HEADER_BYTES, end)
  return {
    version: VERSION,
    suiteId,
    suite,
    chunkSize,
    flags,
    recipientCount,
    recipients,
    headerBytes,
    recipientsBytes,
    streamOffset,
    epochId: readU64be(envelope, 7),
    objectId: copyOf(envelope, 15, 31),
    hasSenderSignature,
    isEpochDerivedDek: (flags & VX3E_FLAG_EPOCH_DERIVED_DEK) !== 0,
    hasHwPsk: (flags & VX3E_FLAG_HW_PSK) !== 0,
    hasHashSenderSignature: (flags & VX3E_FLAG_HASH_SENDER_SIGNATURE) !== 0,
    hasOobPsk: (flags & VX3E_FLAG_OOB_PSK) !== 0,
    hasPacedStream: (flags & VX3E_FLAG_PACED_STREAM) !== 0,
    headerHash: headerHashOf(headerBytes, recipientsBytes),
    commitTag: copyOf(envelope, end, streamOffset),
  }
}

const TRUNCATED = 'VX3E envelope truncated in recipient wraps or commitment tag'

/**
 * An envelope is one of three kinds: epoch-derived without recipients, hardware-bound with exactly
 * one, or ordinary with 1 to 64. The epoch flag is tested first, so together with the hardware
 * flag it is an error whatever the count.
 */
function assertFlags(flags: number, suiteId: number, count: number) {
  const invalid = (rule: string) => new Error(`VX3E invalid header: ${rule}`)
  if (flags & ~VX3E_KNOWN_FLAGS) throw new Error(`Unknown VX3E flags bit set: ${hex(flags)}`)
  if (flags & VX3E_FLAG_OOB_PSK && suiteId !== VX3E_SUITE_ORTHOGONAL_XCP) {
    throw invalid(`VX3E_FLAG_OOB_PSK requires suite 0x0301 (got ${hex(suiteId)})`)
  }
  const isHwPsk = (flags & VX3E_FLAG_HW_PSK) !== 0
  if (flags & VX3E_FLAG_EPOCH_DERIVED_DEK) {
    if (isHwPsk || count > 0) throw invalid('epoch_derived_dek forbids HW-PSK and requires n_recipients=0')
  } else if (isHwPsk) {
    if (![0x0201, 0x0202, VX3E_SUITE_ORTHOGONAL_XCP].includes(suiteId)) {
      throw invalid(`VX3E_FLAG_HW_PSK requires suite 0x0201, 0x0202, or 0x0301 (got ${hex(suiteId)})`)
    }
    if (count !== 1) throw invalid(`VX3E_FLAG_HW_PSK requires n_recipients=1 (got ${count})`)
  } else if (count < 1 || count > MOST_RECIPIENTS) throw invalid(`n_recipients=${count} (must be 1..64)`)
}

/** Three kinds of entries; suite and flags say which. */
function readRecipients(envelope: Uint8Array, suite: Vx3eSuite, flags: number, count: number) {
  const isHwPsk = (flags & VX3E_FLAG_HW_PSK) !== 0
  // The hardware flag wins: even in suite 0x0301 such an entry has the fixed layout, without its
  // own suite id and capsule length.
  const isOrthogonal = suite.id === VX3E_SUITE_ORTHOGONAL_XCP && !isHwPsk
  const lastBytes = isHwPsk ? P256_POINT_BYTES : WRAPPED_DEK_BYTES
  // In suite 0x0201 an ordinary entry has 8 + 1120 + 48 = 1176 bytes; with a hardware key the
  // 65-byte point replaces the wrapped key, which makes 1193.
  const entryBytes = KEY_ID_BYTES + suite.kemCapsuleBytes + lastBytes
  // Entries of fixed size can be checked all at once. Orthogonal ones state their own capsule
  // length, so the loop checks each as it gets there.
  if (!isOrthogonal && HEADER_BYTES + count * entryBytes + COMMIT_BYTES + TAG_BYTES > envelope.length) {
    throw new Error(TRUNCATED)
  }
  let end = HEADER_BYTES
  // Moves the shared position forward and copies what it passed. Past the end it would return a
  // shorter array without an error, so the length checks must come before it. Entries and their
  // fields must be taken in the order in which they are stored.
  const take = (length: number) => {
    end += length
    return copyOf(envelope, end - length, end)
  }
  const recipients = Array.from({ length: count }, (): Vx3eRecipient => {
    if (isOrthogonal) {
      // The 6 bytes are the suite id (2) and the capsule length (4).
      if (end + KEY_ID_BYTES + 6 > envelope.length) {
        throw new Error('VX3E 0x0301 envelope truncated in orthogonal recipient header')
      }
      const recipientKid = take(KEY_ID_BYTES)
      const mkSuiteId = readU16be(take(2), 0)
      const capsuleBytes = readU32be(take(4), 0)
      // The length comes from the envelope itself, so it is checked against the bytes that are
      // there before anything is copied.
      if (end + capsuleBytes + WRAPPED_DEK_BYTES > envelope.length) {
        throw new Error('VX3E 0x0301 envelope truncated in orthogonal recipient capsule/wrappedDek')
      }
      return { recipientKid, mkSuiteId, kemCapsule: take(capsuleBytes), wrappedDek: take(WRAPPED_DEK_BYTES) }
    }
    const entry = { recipientKid: take(KEY_ID_BYTES), kemCapsule: take(suite.kemCapsuleBytes) }
    const last = take(lastBytes)
    if (!isHwPsk) return { ...entry, wrappedDek: last }
    // Refuses a bad point while parsing, before any key agreement could use it.
    if (!isValidP256Point(last)) {
      throw new Error('VX3E invalid header: ephemeral P-256 public key is not a valid SEC1 point on P-256')
    }
    return { ...entry, wrappedDek: new Uint8Array(0), ephP256Pk: last }
  })
  return { recipients, end }
}

/**
 * Copies, so parsed fields keep their values if the caller later changes or wipes the envelope.
 */
const copyOf = (bytes: Uint8Array, start: number, end: number): Bytes => new Uint8Array(bytes.subarray(start, end))
