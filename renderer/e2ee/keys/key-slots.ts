/*
 * Seals an epoch's secret and the account identity key pair under a key derived from a passkey's
 * PRF output or a recovery key, and opens such envelopes again. The exported seal and open
 * functions derive that key from the secret and the account id, then hand it to `sealSlot` or
 * `openSlot`, which work alike for both kinds. The kind's label, the account and the epoch form
 * the associated data, so a slot of one kind doesn't open as the other.
 */
import { Schema } from 'effect'
import { base64Decode, base64Encode } from '#shared/text/base64.ts'
import { utf8Bytes } from '#shared/text/bytes.ts'
import type { Bytes } from '../bytes.ts'
import { DEFAULT_SUITE } from '../envelope/common.ts'
import { parseVx3eHeader } from '../envelope/header.ts'
import { openVx3e } from '../envelope/open.ts'
import { sealVx3e } from '../envelope/seal.ts'
import { hkdfSha256 } from '../primitives/hashes.ts'
import type { SigKeyPair } from '../primitives/provider.ts'
import { zeroize } from '../primitives/secret-bytes.ts'
import { ASK_BYTES, assertAsk } from './epoch-keys.ts'
import { assertRecoveryKey, decodeRecoveryKey } from './recovery-key.ts'

/**
 * A slot holds what a new device needs to join by itself: the epoch's key and the account identity key. It opens with a
 * passkey's secret or with the recovery key.
 */
export interface OpenedSlot {
  readonly accountId: string
  readonly epoch: number
  readonly ask32: Bytes
  readonly aikKeyPair: SigKeyPair
}

/**
 * The buffers stay the caller's: sealing wipes the derived key and its own JSON bytes, but not
 * these.
 */
export interface SlotContent {
  readonly accountId: string
  readonly epoch: number
  readonly ask32: Uint8Array
  readonly aikKeyPair: SigKeyPair
  readonly suiteId?: number
}

interface SlotPlace {
  readonly envelopeB64: string
  /**
   * Goes into both the key and the associated data, trimmed, so a slot of another account doesn't
   * open.
   */
  readonly accountId: string
  /** When left out, what the envelope says. */
  readonly expectedEpoch?: number
}

export const sealPasskeyPrfSlot = ({ prfOutput32, ...content }: SlotContent & { prfOutput32: Uint8Array }): string =>
  sealSlot(passkeySlot, derivePasskeyPrfKek(prfOutput32, content.accountId), content)

export const openPasskeyPrfSlot = ({ prfOutput32, ...place }: SlotPlace & { prfOutput32: Uint8Array }): OpenedSlot =>
  openSlot(passkeySlot, derivePasskeyPrfKek(prfOutput32, place.accountId), place)

/** The recovery key as people write it, or its 32 bytes. */
export type RecoveryKey = string | Uint8Array

export const sealRecoveryKitSlot = ({ recoveryKey, ...content }: SlotContent & { recoveryKey: RecoveryKey }): string =>
  sealSlot(recoverySlot, kekOfRecoveryKey(recoveryKey, content.accountId), content)

export const openRecoveryKitSlot = ({ recoveryKey, ...place }: SlotPlace & { recoveryKey: RecoveryKey }): OpenedSlot =>
  openSlot(recoverySlot, kekOfRecoveryKey(recoveryKey, place.accountId), place)

/**
 * Uses the whole output, however long: 64 bytes and their first 32 give different keys.
 */
export function derivePasskeyPrfKek(prfOutput: Uint8Array, accountId: string): Bytes {
  if (prfOutput.length < 32) {
    throw new RangeError(`Passkey PRF output must be at least 32 bytes (got ${prfOutput.length})`)
  }
  // An id of nothing but spaces is refused too. Trimming here and below makes `a` and ` a ` give
  // the same key.
  if (!accountId.trim()) throw new Error('accountId must be non-empty for Passkey PRF KEK derivation')
  return deriveKek(prfOutput, `vx.e2ee.prf.v1:${accountId.trim()}`)
}

/**
 * Takes the raw bytes. The written form has to go through `kekOfRecoveryKey`, which decodes it
 * first.
 */
export function deriveRecoveryKek(recoveryKey: Uint8Array, accountId: string): Bytes {
  assertRecoveryKey(recoveryKey)
  return deriveKek(recoveryKey, `vx.e2ee.recovery.v1:${accountId.trim()}`)
}

/**
 * The name is only for error messages, but the label is part of the associated data: when it
 * changes, slots sealed before no longer open.
 */
interface SlotKind {
  readonly name: string
  readonly label: string
}
const passkeySlot: SlotKind = { name: 'Passkey PRF', label: 'vx.e2ee.prf.slot.v1' }
const recoverySlot: SlotKind = { name: 'Recovery Kit', label: 'vx.e2ee.recovery.slot.v1' }

/**
 * Another version or algorithm fails to decode, and `payloadOf` turns that into null.
 */
const SlotPayload = Schema.Struct({
  v: Schema.Literal(1),
  accountId: Schema.String,
  epoch: Schema.Number,
  askB64: Schema.String,
  aikAlgorithm: Schema.Literals(['ed25519-ml-dsa-65', 'ed25519-ml-dsa-87']),
  aikPublicKeyB64: Schema.String,
  aikSecretKeyB64: Schema.String,
})
const readPayload = Schema.decodeUnknownSync(Schema.fromJsonString(SlotPayload))

/** Both this and `openSlot` wipe the key that they are given. */
function sealSlot(kind: SlotKind, kek: Uint8Array, { epoch, ask32, aikKeyPair, ...content }: SlotContent): string {
  try {
    // Within the `try`, so that the derived key is wiped even when the secret has the wrong
    // length.
    assertAsk('ASK', ask32)
    const accountId = content.accountId.trim()
    const payload: typeof SlotPayload.Type = {
      v: 1,
      accountId,
      epoch,
      askB64: base64Encode(ask32),
      aikAlgorithm: aikKeyPair.algorithm,
      aikPublicKeyB64: base64Encode(aikKeyPair.publicKey),
      aikSecretKeyB64: base64Encode(aikKeyPair.secretKey),
    }
    const plaintext = utf8Bytes(JSON.stringify(payload))
    // The slot's key takes the place that an epoch's base key has in other envelopes. `openSlot`
    // can read the epoch back from the header.
    const options = { suiteId: content.suiteId ?? DEFAULT_SUITE, epochId: epoch, epochBaseKey: kek }
    const sealed = sealVx3e(plaintext, { ...options, aad: aadOf(kind, accountId, epoch) })
    zeroize(plaintext)
    return base64Encode(sealed)
  } finally {
    zeroize(kek)
  }
}

function openSlot(kind: SlotKind, kek: Uint8Array, { envelopeB64, expectedEpoch, ...place }: SlotPlace): OpenedSlot {
  try {
    const accountId = place.accountId.trim()
    const envelope = base64Decode(envelopeB64)
    // Without an expected epoch, the number comes from the header before anything is
    // authenticated. It must still give the text used for sealing, or `openVx3e` fails. A slot of
    // epoch 4 opened with 3 expected has `:e3` here where `:e4` was sealed, and fails as well.
    const aad = aadOf(kind, accountId, expectedEpoch ?? parseVx3eHeader(envelope).epochId)
    const { plaintext } = openVx3e(envelope, { epochBaseKey: kek, aad })
    const payload = payloadOf(plaintext)
    // A null payload gives undefined, which equals no account id, so unreadable text ends here as
    // well.
    if (payload?.accountId !== accountId) throw new Error(`Malformed ${kind.name} key slot payload`)
    const { epoch } = payload
    // Compares the epoch that was sealed inside the payload, not the one in the header.
    if (expectedEpoch !== undefined && epoch !== expectedEpoch) {
      throw new Error(`${kind.name} slot epoch mismatch: expected ${expectedEpoch}, got ${epoch}`)
    }
    const ask32 = base64Decode(payload.askB64)
    if (ask32.length !== ASK_BYTES) throw new Error(`${kind.name} slot unwrapped invalid ASK length`)
    const publicKey = base64Decode(payload.aikPublicKeyB64)
    const secretKey = base64Decode(payload.aikSecretKeyB64)
    return { accountId, epoch, ask32, aikKeyPair: { algorithm: payload.aikAlgorithm, publicKey, secretKey } }
  } finally {
    zeroize(kek)
  }
}

/** Null when the text is no payload. Wipes it. */
function payloadOf(plaintext: Uint8Array) {
  try {
    return readPayload(new TextDecoder().decode(plaintext))
  } catch {
    return null
  } finally {
    zeroize(plaintext)
  }
}

/**
 * A number and a bigint print alike: 4 and 4n both give `e4`. So the header's epoch leads to the
 * same text as the number given when sealing.
 */
const aadOf = ({ label }: SlotKind, accountId: string, epoch: number | bigint) => `${label}:${accountId}:e${epoch}`

/**
 * Passkeys and recovery keys both come through here. The info text alone keeps them apart: the
 * same 32 bytes give another key for each kind and account.
 */
const deriveKek = (secret: Uint8Array, info: string) => hkdfSha256(secret, new Uint8Array(0), utf8Bytes(info), 32)

/**
 * Decoding the written form makes a buffer that nobody else needs, so it is wiped once the key is
 * derived. Bytes that are handed in belong to the caller and are left alone.
 */
function kekOfRecoveryKey(recoveryKey: RecoveryKey, accountId: string): Bytes {
  if (typeof recoveryKey !== 'string') return deriveRecoveryKek(recoveryKey, accountId)
  const key = decodeRecoveryKey(recoveryKey)
  const kek = deriveRecoveryKek(key, accountId)
  zeroize(key)
  return kek
}
