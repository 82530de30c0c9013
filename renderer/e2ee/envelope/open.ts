/*
 * Opens an envelope in a fixed order: parse the header, apply the caller's policy, recover the
 * data key, check the commitment, decrypt the body. The header picks the path. An envelope with a
 * hardware secret goes to `openVx3eVxci`; any other gets its data key from the epoch or direct
 * key, or out of the recipient table. On both paths the commit tag is compared before the body is
 * opened.
 */
import type { KemKeyPair } from '../primitives/provider.ts'
import { constantTimeEqual, zeroize } from '../primitives/secret-bytes.ts'
import { admitVx3eSuite } from './admission.ts'
import { type AssociatedData, type BodyCheck, type OpenedBody, openBody } from './body.ts'
import { parseVx3eHeader, type Vx3eHeader } from './header.ts'
import { commitTagOf, deriveEpochDek, mixOobPsk } from './key-schedule.ts'
import { unwrapDek } from './recipients.ts'
import { wipeVxciSubkeys } from './vxci-keys.ts'
import { openVx3eVxci } from './vxci-open.ts'

export interface Vx3eOpenOptions extends BodyCheck {
  readonly aad?: AssociatedData
  readonly epochBaseKey?: Uint8Array
  readonly directDek?: Uint8Array
  readonly recipientKeyPair?: KemKeyPair
  readonly oobPsk32?: Uint8Array
  /** What the caller's policy wants of the algorithms; see `admitVx3eSuite`. */
  readonly bannedFamilyMask?: number
  readonly requireOrthogonal?: boolean
  /** For an envelope whose recipient has a key in hardware. */
  readonly recipientSecretKeyRaw?: Uint8Array
  readonly hwPskPublicKey?: Uint8Array
  readonly hwPskSharedSecret?: Uint8Array
  readonly hwPskSecretKey?: Uint8Array
}

export interface Vx3eOpenResult extends OpenedBody {
  readonly header: Vx3eHeader
}

/** Opens an envelope. Fails, without any of the text, when something in it isn't as the sender made it. */
export function openVx3e(envelope: Uint8Array, options: Vx3eOpenOptions): Vx3eOpenResult {
  const header = parseVx3eHeader(envelope)
  assertAdmitted(header, options)
  if (header.hasHwPsk) {
    // The subkeys come back with the result and are the caller's to wipe. That happens here, and
    // neither they nor the transcript hash are passed on.
    const { subkeys, transcriptHash: _, ...opened } = openVx3eVxci(envelope, options)
    wipeVxciSubkeys(subkeys)
    return opened
  }
  if (options.requireSenderSignature && !header.hasSenderSignature) {
    throw new Error('VX3E envelope missing required PQ sender signature')
  }
  // A missing secret has the length `undefined`, which isn't 32 either, so one test covers absence
  // and wrong size. `epochDekOf` relies on it, as `mixOobPsk` doesn't look at the length.
  if (header.hasOobPsk && options.oobPsk32?.length !== 32) {
    throw new Error('VX3E envelope requires 32-byte oobPsk32 (VX3E_FLAG_OOB_PSK set)')
  }
  const dek = header.isEpochDerivedDek
    ? epochDekOf(header, options)
    : unwrapDek(header, options.recipientKeyPair, options)
  try {
    // The tag is computed again from the recovered key. A wrong key or pre-shared secret gives
    // another tag and stops here, before any chunk is decrypted.
    if (!constantTimeEqual(commitTagOf(dek, header.headerHash), header.commitTag)) {
      throw new Error('VX3E key commitment verification failed')
    }
    return { header, ...openBody(envelope, header, dek, options.aad, options) }
  } finally {
    zeroize(dek)
  }
}

function assertAdmitted({ suiteId, flags }: Vx3eHeader, options: Vx3eOpenOptions) {
  const { bannedFamilyMask, requireOrthogonal = false, requireHashSenderSignature: requireHashSig = false } = options
  // Without a policy nothing is asked. A mask of 0 counts as a policy and still goes to
  // `admitVx3eSuite`.
  if (bannedFamilyMask === undefined && !requireOrthogonal && !requireHashSig) return
  const policy = { bannedFamilyMask: bannedFamilyMask ?? 0, requireOrthogonal, requireHashSig }
  const code = admitVx3eSuite({ suiteId, flags, ...policy })
  if (code > 0) throw new Error(`VX3E suite admission refused by RFC-003 policy (code=${code})`)
}

function epochDekOf({ epochId, objectId, hasOobPsk }: Vx3eHeader, options: Vx3eOpenOptions) {
  const { epochBaseKey, directDek, oobPsk32 } = options
  if (epochBaseKey && directDek) throw new Error('Specify either epochBaseKey or directDek, not both')
  if (directDek && directDek.length !== 32) {
    throw new RangeError(`VX3E directDek must be 32 bytes (got ${directDek.length})`)
  }
  // Both `mixOobPsk` and `openVx3e` wipe the key they get, so the caller's `directDek` is copied
  // first.
  const dek = directDek?.slice() ?? (epochBaseKey && deriveEpochDek(epochBaseKey, epochId, objectId))
  if (!dek) {
    throw new Error('VX3E envelope uses epoch_derived_dek; epochBaseKey or directDek is required to open')
  }
  return hasOobPsk && oobPsk32 ? mixOobPsk(dek, oobPsk32) : dek
}
