/*
 * Turns a root public key into a room id by hashing a label, the algorithm number and the key,
 * once the key's length is known to suit the algorithm.
 */
import { bytesToHex, concatBytes, utf8Bytes } from '#shared/text/bytes.ts'
import { hex } from '../envelope/common.ts'
import { blake3Hash } from '../primitives/hashes.ts'

/** Names what belongs to the owner of a hash-based signature key. */
export function deriveRoomId(hashSigAlg: number, rootPublicKey: Uint8Array): Uint8Array<ArrayBuffer> {
  const { length } = rootPublicKey
  if (hashSigAlg === 2) {
    if (length !== 32) throw new RangeError(`SHRINCS hash_root_pk must be 32 bytes (got ${length})`)
  } else if (hashSigAlg !== 1) {
    throw new RangeError(`Unsupported hash_sig_alg: ${hex(hashSigAlg)}`)
  } else if (![32, 48, 64].includes(length)) {
    throw new RangeError(`SLH-DSA hash_root_pk must be 32, 48, or 64 bytes (got ${length})`)
  }
  // The number is hashed as well, so the same 32 bytes give one room under algorithm 1 and another
  // under 2.
  return blake3Hash(concatBytes(utf8Bytes('vx.room.id.v1'), Uint8Array.of(hashSigAlg), rootPublicKey))
}

export const roomIdHexOf = (hashSigAlg: number, rootPublicKey: Uint8Array): string =>
  bytesToHex(deriveRoomId(hashSigAlg, rootPublicKey))
