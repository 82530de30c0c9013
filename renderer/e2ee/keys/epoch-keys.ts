/*
 * Derives the key of one conversation from an epoch's account secret, and wraps that secret for a
 * single device's KEM key. Sealing and opening build the same associated data from account, epoch
 * and device, so an envelope opens only for a caller who names the three values it was sealed for.
 * The secret's length is checked before sealing and again after opening.
 */
import { base64Decode, base64Encode } from '#shared/text/base64.ts'
import { utf8Bytes } from '#shared/text/bytes.ts'
import { DEFAULT_SUITE } from '../envelope/common.ts'
import { openVx3e } from '../envelope/open.ts'
import { sealVx3e } from '../envelope/seal.ts'
import { encodeU64be } from '../primitives/big-endian.ts'
import { hkdfSha256 } from '../primitives/hashes.ts'
import type { KemKeyPair, Vx3eCryptoProvider } from '../primitives/provider.ts'
import { zeroize } from '../primitives/secret-bytes.ts'

/** Each epoch has an account secret key ("ASK") of 32 bytes. What is said in a conversation is sealed with keys from it. */
export const ASK_BYTES = 32

/** The `epochBaseKey` for what one conversation says in one epoch. */
export function deriveConversationKey(ask: Uint8Array, conversationId: string, epoch: number): Uint8Array<ArrayBuffer> {
  if (ask.length !== ASK_BYTES) throw new Error(`ASK_epoch must be 32 bytes (got ${ask.length})`)
  // The epoch goes in twice, as bytes and in the text: conversation `c` in epoch 2 uses
  // `vx.conv.v3:c:2`, and its key is another in epoch 3.
  return hkdfSha256(ask, encodeU64be(epoch), utf8Bytes(`vx.conv.v3:${conversationId}:${epoch}`), 32)
}

interface DeviceEpoch {
  readonly accountId: string
  readonly epoch: number
  readonly deviceId: string
  readonly provider?: Vx3eCryptoProvider
}

/** The epoch's key for one device, as base64. */
export function sealDeviceEpochKeyEnvelope({
  deviceKemPublicKey,
  ask32,
  suiteId = DEFAULT_SUITE,
  provider,
  ...place
}: DeviceEpoch & {
  readonly deviceKemPublicKey: Uint8Array
  readonly ask32: Uint8Array
  readonly suiteId?: number
}): string {
  assertAsk('ASK', ask32)
  const recipientPublicKeys = [deviceKemPublicKey]
  const sealed = sealVx3e(ask32, { suiteId, epochId: place.epoch, recipientPublicKeys, aad: aadOf(place), provider })
  return base64Encode(sealed)
}

export function openDeviceEpochKeyEnvelope(
  envelopeB64: string,
  recipientKeyPair: KemKeyPair,
  { provider, ...place }: DeviceEpoch,
): Uint8Array<ArrayBuffer> {
  const { plaintext, header } = openVx3e(base64Decode(envelopeB64), { recipientKeyPair, aad: aadOf(place), provider })
  // The header's epoch is a bigint. Without the conversion `4n === 4` would be false and no
  // envelope would be taken.
  if (header.epochId === BigInt(place.epoch) && plaintext.length === ASK_BYTES) return plaintext
  // Wiped before the error leaves. The length can still be read below, as a typed array keeps it.
  zeroize(plaintext)
  throw new Error(
    header.epochId === BigInt(place.epoch)
      ? `Unwrapped ASK must be 32 bytes (got ${plaintext.length})`
      : `Device epoch key envelope epoch mismatch: expected ${place.epoch}, got ${header.epochId}`,
  )
}

export function assertAsk(name: string, ask: Uint8Array): void {
  if (ask.length !== ASK_BYTES) throw new RangeError(`${name} must be 32 bytes (got ${ask.length})`)
}

/**
 * Account `a`, epoch 2 and device `d` give `vx.e2ee.ask.v1:a:e2:dev:d`. With another wording,
 * envelopes sealed before no longer open.
 */
const aadOf = ({ accountId, epoch, deviceId }: DeviceEpoch) => `vx.e2ee.ask.v1:${accountId}:e${epoch}:dev:${deviceId}`
