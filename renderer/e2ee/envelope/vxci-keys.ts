/*
 * Derives the keys of a one-recipient envelope in three steps: hash the transcript, combine the
 * shared secrets under that hash, split the result into subkeys. As the hash is the key of the
 * second step, a difference in the header, the associated data or a public key gives different
 * subkeys. The first two steps both insist that the hardware values are there when the envelope
 * calls for them and absent when it doesn't. The caller wipes the combined secret and the subkeys.
 */
import { concatBytes, utf8Bytes } from '#shared/text/bytes.ts'
import type { Bytes } from '../bytes.ts'
import { encodeU64be, readU16be } from '../primitives/big-endian.ts'
import { blake3DeriveKey, blake3KeyedHash, sha3_256Hash } from '../primitives/hashes.ts'
import { isValidP256Point } from '../primitives/p256.ts'
import { zeroize } from '../primitives/secret-bytes.ts'
import { HEADER_BYTES, hex, lookupVx3eSuite, VX3E_FLAG_HW_PSK, VX3E_KNOWN_FLAGS } from './common.ts'

/**
 * Keys of an envelope for one recipient. Nothing is wrapped: both sides get the same keys from what they agree on, which
 * may include a secret that never leaves the recipient's hardware.
 */
export interface VxciSubkeys {
  /**
   * Takes the place of the data key when the body is opened.
   */
  readonly kReq: Bytes
  /** With the prefix of its nonces, for an answer. */
  readonly kResp: Bytes
  /**
   * Used for the commit tag alone, apart from the key of the body.
   */
  readonly kCommit: Bytes
  readonly nRespPrefix: Bytes
}

export interface VxciTranscript {
  readonly headerBytes: Uint8Array
  readonly aad: Uint8Array
  readonly recipientPublicKey: Uint8Array
  readonly ephemeralX25519Pub: Uint8Array
  readonly mlkemCiphertext: Uint8Array
  /**
   * This and `ephemeralP256Pub` are both required when the header has the hardware flag, and must
   * be absent or empty otherwise.
   */
  readonly hwPskPublicKey?: Uint8Array
  readonly ephemeralP256Pub?: Uint8Array
}

/** The hash of all that both sides see. */
export function vxciTranscriptHash(transcript: VxciTranscript): Bytes {
  const { headerBytes, aad, recipientPublicKey, ephemeralX25519Pub, mlkemCiphertext } = transcript
  if (headerBytes.length !== HEADER_BYTES) throw new RangeError('VX3E header must be 39 bytes')
  // Suite and flags are read out of the very bytes that get hashed, so the checks can't go by
  // other values than the transcript holds.
  const suite = lookupVx3eSuite(readU16be(headerBytes, 5))
  const flags = readU16be(headerBytes, 35)
  if (flags & ~VX3E_KNOWN_FLAGS) throw new Error(`Unknown VX3E flags bit set: ${hex(flags)}`)
  const hwPskPublicKey = transcript.hwPskPublicKey ?? new Uint8Array(0)
  const ephemeralP256Pub = transcript.ephemeralP256Pub ?? new Uint8Array(0)
  if (flags & VX3E_FLAG_HW_PSK) {
    assertPoint('hw_psk_pk', hwPskPublicKey)
    assertPoint('eph_p256_pk', ephemeralP256Pub)
  } else if (hwPskPublicKey.length + ephemeralP256Pub.length > 0) {
    throw new Error('Non-HW-PSK VXCI transcript forbids non-empty hw_psk_pk or eph_p256_pk')
  }
  assertLength('rx_vx3e_pk', recipientPublicKey, suite.kemPublicKeyBytes)
  assertLength('eph_x25519', ephemeralX25519Pub, 32)
  // The capsule is an X25519 key of 32 bytes and then the ML-KEM ciphertext. With ML-KEM-768 that
  // is 32 + 1088 = 1120 bytes, which leaves 1088 here.
  assertLength('mlkem_ct', mlkemCiphertext, suite.kemCapsuleBytes - 32)
  // Only the associated data needs its length in front: suite and flags fix the other lengths, so
  // the joined bytes can be read in one way only. The order is part of the format.
  return sha3_256Hash(
    utf8Bytes('vantrel.vxci.th.v1\0'),
    headerBytes,
    encodeU64be(aad.length),
    aad,
    recipientPublicKey,
    hwPskPublicKey,
    ephemeralX25519Pub,
    mlkemCiphertext,
    ephemeralP256Pub,
  )
}

export interface VxciSecrets {
  readonly transcriptHash: Uint8Array
  readonly mlkemSharedSecret: Uint8Array
  readonly x25519SharedSecret: Uint8Array
  readonly hwPskSharedSecret?: Uint8Array
  /**
   * Has to agree with the header's flag; it decides whether `hwPskSharedSecret` is needed or
   * forbidden.
   */
  readonly requireHwPsk: boolean
}

/** The one secret that all keys come from. */
export function vxciCombineSecrets(secrets: VxciSecrets): Bytes {
  const { transcriptHash, mlkemSharedSecret, x25519SharedSecret, requireHwPsk } = secrets
  const hwPsk = secrets.hwPskSharedSecret ?? new Uint8Array(0)
  if (transcriptHash.length !== 32) throw new RangeError('transcript_hash must be 32 bytes')
  if (mlkemSharedSecret.length !== 32 || x25519SharedSecret.length !== 32) {
    throw new RangeError('pq_ss and x_ss must each be 32 bytes')
  }
  if (requireHwPsk) {
    // The length comes first because `every` is also true of an empty array.
    if (hwPsk.length !== 32) throw new RangeError(`VX3E_FLAG_HW_PSK requires 32-byte z_hw (got ${hwPsk.length})`)
    if (hwPsk.every((byte) => byte === 0)) throw new Error('VX3E_FLAG_HW_PSK refuses all-zero z_hw')
  } else if (hwPsk.length > 0) throw new Error('Non-HW-PSK VXCI combiner forbids non-empty z_hw')
  // The label has 20 bytes and each secret 32, so the input is 84 bytes without hardware and 116
  // with it. It holds the secrets in the clear, hence the wipe after hashing.
  const joined = concatBytes(utf8Bytes('vantrel.vxci.comb.v1'), mlkemSharedSecret, x25519SharedSecret, hwPsk)
  const master = blake3KeyedHash(transcriptHash, joined)
  zeroize(joined)
  return master
}

/**
 * Each subkey has its own context string, which keeps them independent though they share one
 * source. The nonce prefix is cut to 16 bytes. `master` isn't wiped here.
 */
export function deriveVxciSubkeys(master: Uint8Array): VxciSubkeys {
  if (master.length !== 32) throw new RangeError(`ss_master must be 32 bytes (got ${master.length})`)
  return {
    kReq: blake3DeriveKey('vantrel.vxci.req.v1', master),
    kResp: blake3DeriveKey('vantrel.vxci.resp.v1', master),
    kCommit: blake3DeriveKey('vantrel.vxci.commit.v1', master),
    nRespPrefix: blake3DeriveKey('vantrel.vxci.resp-nonce.v1', master, 16),
  }
}

export const wipeVxciSubkeys = ({ kReq, kResp, kCommit, nRespPrefix }: VxciSubkeys): void =>
  zeroize(kReq, kResp, kCommit, nRespPrefix)

function assertPoint(name: string, point: Uint8Array) {
  if (isValidP256Point(point)) return
  throw new Error(`VX3E_FLAG_HW_PSK requires a valid 65-byte uncompressed SEC1 ${name} on P-256`)
}

function assertLength(name: string, bytes: Uint8Array, expected: number) {
  if (bytes.length === expected) return
  throw new RangeError(`Invalid ${name} length: expected ${expected}, got ${bytes.length}`)
}
