/*
 * Turns a text into a finished envelope. `sealVx3e` checks the options, encodes the header, gets a
 * data key, wraps it for the recipients, if there are any, and leaves the rest to `sealBody`. The
 * header has to come before the wraps, because they are bound to its bytes. With `hwPskPublicKey`
 * the work goes to `sealVx3eVxci` instead, which takes exactly one recipient and no data key from
 * outside.
 */
import { concatBytes } from '#shared/text/bytes.ts'
import type { Bytes } from '../bytes.ts'
import type { SigKeyPair, Vx3eCryptoProvider } from '../primitives/provider.ts'
import { randomBytes, zeroize } from '../primitives/secret-bytes.ts'
import { type AssociatedData, sealBody } from './body.ts'
import {
  assertSigAlgorithm,
  DEFAULT_SUITE,
  lookupVx3eSuite,
  MOST_RECIPIENTS,
  OBJECT_ID_BYTES,
  VX3E_FLAG_EPOCH_DERIVED_DEK,
  VX3E_FLAG_HASH_SENDER_SIGNATURE,
  VX3E_FLAG_OOB_PSK,
  VX3E_FLAG_PACED_STREAM,
  VX3E_FLAG_SENDER_SIGNATURE,
  VX3E_SUITE_ORTHOGONAL_XCP,
} from './common.ts'
import { encodeVx3eHeader } from './header.ts'
import { deriveEpochDek, mixOobPsk } from './key-schedule.ts'
import { wrapDek } from './recipients.ts'
import type { HashSignature } from './sender-signature.ts'
import { wipeVxciSubkeys } from './vxci-keys.ts'
import { sealVx3eVxci } from './vxci-seal.ts'

/** Exactly one of `epochBaseKey`, `directDek` and `recipientPublicKeys` says who can open the envelope. */
export interface Vx3eSealOptions {
  readonly suiteId?: number
  /**
   * Written into the header and mixed into a key derived from `epochBaseKey`; 0 when absent.
   */
  readonly epochId?: number | bigint
  /**
   * Random when absent. Under one `epochBaseKey`, the same epoch and object id give the same
   * derived key, so an id given here should belong to one object.
   */
  readonly objectId?: Uint8Array
  readonly chunkSize?: number
  readonly epochBaseKey?: Uint8Array
  readonly directDek?: Uint8Array
  readonly recipientPublicKeys?: readonly Uint8Array[]
  readonly senderSigKeyPair?: SigKeyPair
  /**
   * Its presence alone sets the flag in the header.
   */
  readonly signHashSender?: (digest: Uint8Array) => HashSignature
  /** Known to both sides already; part of the keys in the orthogonal suite. */
  readonly oobPsk32?: Uint8Array
  readonly pacedStream?: boolean
  readonly multiKemSuiteId?: number
  readonly aad?: AssociatedData
  readonly provider?: Vx3eCryptoProvider
  /** For one recipient whose hardware holds this key. */
  readonly hwPskPublicKey?: Uint8Array
  readonly ephemeralP256SecretKey?: Uint8Array
  readonly ephemeralKemSeed64?: Uint8Array
}

/**
 * 64 KiB, used when the caller names no size; the header records whichever applies.
 */
const CHUNK_BYTES = 65_536

/** Seals a text. Who opens it needs the same associated data. */
export function sealVx3e(plaintext: Uint8Array, options: Vx3eSealOptions): Bytes {
  // The hardware path has its own rules on recipients and keys, so it branches off before the
  // checks below.
  if (options.hwPskPublicKey) return sealForHardware(plaintext, options)
  const { recipientPublicKeys = [], chunkSize = CHUNK_BYTES, epochId = 0, senderSigKeyPair, signHashSender } = options
  const suite = lookupVx3eSuite(options.suiteId ?? DEFAULT_SUITE)
  // The same id goes into the header and the key derivation, as the opener derives the epoch key
  // from the id it reads there.
  const objectId = options.objectId?.slice() ?? randomBytes(OBJECT_ID_BYTES)
  assertOneSource(options)
  assertSigAlgorithm(senderSigKeyPair, suite)
  assertOobPsk(options.oobPsk32, suite.id)

  const isForRecipients = recipientPublicKeys.length > 0
  // The epoch flag means that there is no recipient table, so `directDek` sets it too. A direct
  // key with a sender key pair, for example, gives `VX3E_FLAG_SENDER_SIGNATURE |
  // VX3E_FLAG_EPOCH_DERIVED_DEK`.
  const flags =
    (senderSigKeyPair ? VX3E_FLAG_SENDER_SIGNATURE : 0) |
    (isForRecipients ? 0 : VX3E_FLAG_EPOCH_DERIVED_DEK) |
    (signHashSender ? VX3E_FLAG_HASH_SENDER_SIGNATURE : 0) |
    (options.oobPsk32 ? VX3E_FLAG_OOB_PSK : 0) |
    (options.pacedStream ? VX3E_FLAG_PACED_STREAM : 0)
  const recipientCount = recipientPublicKeys.length
  // Flags and recipient count must be final here. The wraps depend on these bytes, so a later
  // change would make each entry impossible to open.
  const headerBytes = encodeVx3eHeader({ suiteId: suite.id, epochId, objectId, chunkSize, flags, recipientCount })
  const dek = dekOf(options, epochId, objectId)
  try {
    const entries = recipientPublicKeys.map((key) => wrapDek(dek, key, { ...options, suite, headerBytes }))
    const recipientsBytes = concatBytes(...entries)
    return sealBody(plaintext, { ...options, suite, headerBytes, recipientsBytes, chunkSize, dek }).envelope
  } finally {
    zeroize(dek)
  }
}

/**
 * With recipients the key is random and the pre-shared secret isn't mixed in here; it enters each
 * wrap key through `combineMultiKem`. For an epoch or direct key it is mixed in now, as
 * `epochDekOf` does when opening.
 */
function dekOf(options: Vx3eSealOptions, epochId: number | bigint, objectId: Uint8Array): Bytes {
  const { epochBaseKey, directDek, oobPsk32 } = options
  if (!epochBaseKey && !directDek) return randomBytes(32)
  // The direct key is copied because the result is wiped later, and the caller's array has to
  // survive that.
  const dek = epochBaseKey ? deriveEpochDek(epochBaseKey, epochId, objectId) : new Uint8Array(directDek!)
  return oobPsk32 ? mixOobPsk(dek, oobPsk32) : dek
}

/**
 * An empty recipient list counts as none: `[]` beside a `directDek` passes, `[]` alone is refused.
 * The length of `epochBaseKey` is left to `deriveEpochDek`.
 */
function assertOneSource({ epochBaseKey, directDek, recipientPublicKeys = [] }: Vx3eSealOptions) {
  const count = recipientPublicKeys.length
  if (epochBaseKey && directDek) throw new Error('Specify either epochBaseKey or directDek, not both')
  if ((epochBaseKey || directDek) && count > 0) {
    throw new Error('Specify either epochBaseKey/directDek or recipientPublicKeys, not both')
  }
  if (!epochBaseKey && !directDek && count === 0) {
    throw new Error('sealVx3e requires epochBaseKey, directDek, or at least one recipientPublicKey')
  }
  if (directDek && directDek.length !== 32) throw new Error(`VX3E directDek must be 32 bytes (got ${directDek.length})`)
  if (count > MOST_RECIPIENTS) throw new Error(`Too many VX3E recipients: ${count} > ${MOST_RECIPIENTS}`)
}

/**
 * The plain wrap in `withWrapKey` has no place for this secret, so other suites refuse it rather
 * than set a flag that the wraps don't honour.
 */
function assertOobPsk(oobPsk32: Uint8Array | undefined, suiteId: number) {
  if (!oobPsk32) return
  if (suiteId !== VX3E_SUITE_ORTHOGONAL_XCP) {
    throw new Error('VX3E_FLAG_OOB_PSK is only supported on suite 0x0301 (VX3E_SUITE_ORTHOGONAL_XCP)')
  }
  if (oobPsk32.length !== 32) throw new Error(`VX3E oobPsk32 must be 32 bytes (got ${oobPsk32.length})`)
}

/**
 * The keys follow from the agreement with one recipient, so a second recipient or a ready data key
 * has no place here.
 */
function sealForHardware(plaintext: Uint8Array, options: Vx3eSealOptions): Bytes {
  const { epochBaseKey, directDek, recipientPublicKeys: [recipientPublicKey, ...others] = [], suiteId } = options
  if (!recipientPublicKey || others.length > 0) {
    throw new Error('VX3E_FLAG_HW_PSK requires exactly one recipientPublicKey')
  }
  if (epochBaseKey || directDek) {
    throw new Error('VX3E_FLAG_HW_PSK cannot be combined with epochBaseKey or directDek')
  }
  const sealed = sealVx3eVxci(plaintext, {
    ...options,
    recipientPublicKey,
    suiteId: suiteId === 0x0202 ? suiteId : DEFAULT_SUITE,
  })
  // The sealing side has no use for the subkeys once the envelope is done.
  wipeVxciSubkeys(sealed.subkeys)
  return sealed.envelope
}
