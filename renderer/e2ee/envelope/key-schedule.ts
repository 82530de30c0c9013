import { concatBytes, utf8Bytes } from '#shared/text/bytes.ts'
import type { Bytes } from '../bytes.ts'
import { encodeU16be, encodeU64be } from '../primitives/big-endian.ts'
import { blake3DeriveKey, blake3Hash, blake3KeyedHash, sha3_256Hash } from '../primitives/hashes.ts'
import { zeroize } from '../primitives/secret-bytes.ts'
import { hex, OBJECT_ID_BYTES } from './common.ts'

/** How the keys of an envelope come from one another. The data key ("DEK") protects one object. */

/** The data key of an object, for everybody who has the key of its epoch. */
export function deriveEpochDek(epochBaseKey: Uint8Array, epochId: number | bigint, objectId: Uint8Array): Bytes {
  if (epochBaseKey.length !== 32) throw new Error(`Epoch base key must be 32 bytes (got ${epochBaseKey.length})`)
  if (objectId.length !== OBJECT_ID_BYTES) throw new Error(`object_id must be 16 bytes (got ${objectId.length})`)
  return labelled(epochBaseKey, 'vx.e2ee.v3.epoch_dek', encodeU64be(epochId), objectId)
}

/** Mixes in a secret that both sides know. Wipes the unmixed key. */
export function mixOobPsk(dek: Uint8Array, oobPsk32: Uint8Array): Bytes {
  const mixed = labelled(dek, 'vx.vx3e.oob_psk.v1', oobPsk32)
  zeroize(dek)
  return mixed
}

/** Seals the data key for one recipient. */
export const wrapKeyOf = (sharedSecret: Uint8Array, headerBytes: Uint8Array, recipientKid: Uint8Array): Bytes =>
  labelled(sharedSecret, 'vx.e2ee.v3.wrap', headerBytes, recipientKid)

/** The same in the orthogonal suite, from what `combineMultiKem` gives. */
export function orthogonalWrapKeyOf(ssCombined32: Uint8Array): Bytes {
  if (ssCombined32.length !== 32) throw new RangeError(`ssCombined32 must be 32 bytes (got ${ssCombined32.length})`)
  return blake3DeriveKey('vx.vx3e.wrap.v3', ssCombined32)
}

export const orthogonalTranscriptOf = (capsule: Uint8Array, recipientPublicKey: Uint8Array): Bytes =>
  sha3_256Hash(capsule, recipientPublicKey)

/** Says which key the envelope has, so that no second one can open it to something else. */
export const commitTagOf = (dek: Uint8Array, headerHash: Uint8Array): Bytes =>
  labelled(dek, 'vx.e2ee.v3.commit', headerHash)

/** Each chunk has a key of its own, also by whether it is the last one. */
export const chunkKeyOf = (dek: Uint8Array, headerHash: Uint8Array, place: Uint8Array): Bytes =>
  labelled(dek, 'vx.e2ee.v3.chunk', headerHash, place)

const MULTI_KEM_SUITES = [0x0101, 0x0102, 0x0103, 0x0104]
export const DEFAULT_MULTI_KEM_SUITE = 0x0102

/** One secret out of up to four, and perhaps one that both sides know. It holds as long as any of them does. */
export function combineMultiKem(
  suiteId: number,
  sharedSecrets: readonly Uint8Array[],
  psk32: Uint8Array | undefined,
  transcriptHash32: Uint8Array,
): Bytes {
  const scheme = 'vx.multikem.v1'
  if (!MULTI_KEM_SUITES.includes(suiteId)) throw new Error(`Unknown ${scheme} suite_id: ${hex(suiteId)}`)
  const count = sharedSecrets.length
  if (count < 1 || count > 4) throw new RangeError(`${scheme} ssCount must be in 1..4 (got ${count})`)
  const wrong = sharedSecrets.findIndex((secret) => secret.length !== 32)
  if (wrong >= 0) throw new RangeError(`${scheme} sharedSecret[${wrong}] must be 32 bytes`)
  if (psk32 && psk32.length !== 32) throw new RangeError(`${scheme} psk32 must be 32 bytes (got ${psk32.length})`)
  if (transcriptHash32.length !== 32) {
    throw new RangeError(`${scheme} transcriptHash32 must be 32 bytes (got ${transcriptHash32.length})`)
  }
  const joined = concatBytes(
    utf8Bytes(scheme),
    encodeU16be(suiteId),
    Uint8Array.of(count, psk32 ? 1 : 0),
    ...sharedSecrets,
    ...(psk32 ? [psk32] : []),
    transcriptHash32,
  )
  const combined = sha3_256Hash(joined)
  zeroize(joined)
  return combined
}

/** What the sender signs: the header, the key and, by their tags, all chunks. */
export const signatureMessageOf = (
  headerHash: Uint8Array,
  commitTag: Uint8Array,
  chunkTags: readonly Uint8Array[],
): Bytes => concatBytes(utf8Bytes('vx.e2ee.v3.sig'), headerHash, commitTag, tagRootOf(chunkTags))

/** The root of a Merkle tree. An odd node at the end of a level is paired with itself. */
function tagRootOf(tags: readonly Uint8Array[]): Bytes {
  let level = tags.map((tag, index) => blake3Hash(concatBytes(Uint8Array.of(0), encodeU64be(index), tag)))
  if (level.length === 0) return blake3Hash(utf8Bytes('vx.e2ee.v3.merkle.empty'))
  while (level.length > 1) {
    const nodes = level
    level = nodes
      .filter((_, index) => index % 2 === 0)
      .map((left, pair) => blake3Hash(concatBytes(Uint8Array.of(1), left, nodes[2 * pair + 1] ?? left)))
  }
  return level[0]!
}

const labelled = (key: Uint8Array, label: string, ...parts: readonly Uint8Array[]): Bytes =>
  blake3KeyedHash(key, concatBytes(utf8Bytes(label), ...parts))
