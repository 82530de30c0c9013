/*
 * Creates the epochs of an account: each has a fresh secret key, a directory of devices signed
 * with the account identity key, and one sealed copy of the secret key for each device or slot
 * that may open it. The first epoch and a rotation check their input differently, then both go
 * through makeEpoch, which signs the directory and has the copies made. A rotation also seals the
 * older keys under the new one, so that holding the latest key is enough to read the past. Revoked
 * devices add up from epoch to epoch through the previous record.
 */
import { base64Decode, base64Encode } from '#shared/text/base64.ts'
import { DEFAULT_SUITE } from '../envelope/common.ts'
import type { SigKeyPair, Vx3eCryptoProvider } from '../primitives/provider.ts'
import { randomBytes } from '../primitives/secret-bytes.ts'
import {
  directoryBody,
  type EpochDirectory,
  type EpochDirectoryDevice,
  type EpochRecord,
  epochHashOf,
  normalizeDirectoryDevices,
  parseEpochDirectory,
  sortUniqueIds,
} from './epoch-directory.ts'
import { ASK_BYTES, assertAsk, sealDeviceEpochKeyEnvelope } from './epoch-keys.ts'
import { type EpochKeys, sealEpochHistoryBox } from './history-box.ts'
import { signE2eeHybrid } from './hybrid-signature.ts'
import { deviceTarget, type KeyBundle, passkeyTarget, RECOVERY_KIT } from './key-bundle.ts'
import { type RecoveryKey, sealPasskeyPrfSlot, sealRecoveryKitSlot } from './key-slots.ts'

export interface PasskeySlot {
  readonly credentialId: string
  readonly prfOutput32: Uint8Array
}

export interface RecoverySlot {
  readonly recoveryKey: RecoveryKey
  /**
   * Defaults to RECOVERY_KIT, so several kits in one epoch need ids of their own to be told apart.
   */
  readonly targetId?: string
}

/** What opens an epoch besides the account's devices. */
export interface Slots {
  readonly passkeyPrfSlots?: readonly PasskeySlot[]
  readonly recoveryKitSlots?: readonly RecoverySlot[]
}

/**
 * The outcome of creating or rotating. The key is in the clear in ask32, whereas the bundles hold
 * it sealed.
 */
export interface AccountEpoch {
  readonly epochRecord: EpochRecord
  readonly directory: EpochDirectory
  readonly ask32: Uint8Array<ArrayBuffer>
  readonly bundles: readonly KeyBundle[]
}

interface Common extends Slots {
  readonly accountId: string
  readonly aikKeyPair: SigKeyPair
  readonly suiteId?: number
  readonly provider?: Vx3eCryptoProvider
}

/** The first epoch of an account. */
export function createInitialAccountEpoch(
  options: Common & { readonly foundingDevices: readonly EpochDirectoryDevice[]; readonly ask1?: Uint8Array },
): AccountEpoch {
  const accountId = options.accountId.trim()
  if (!accountId) throw new Error('accountId must be non-empty')
  // Normalizing trims and sorts the ids and throws on duplicates, so " phone" and "phone" can't
  // both be listed.
  const devices = normalizeDirectoryDevices(options.foundingDevices)
  if (devices.length === 0) throw new Error('createInitialAccountEpoch requires at least one founding device')
  // A given key is copied, so the returned ask32 is separate from the caller's array. The length
  // check below covers both origins.
  const ask32 = options.ask1?.slice() ?? randomBytes(ASK_BYTES)
  assertAsk('ASK_1', ask32)
  // There is no earlier record to point to, so the hash is empty and nothing is revoked.
  return makeEpoch(options, { accountId, epoch: 1, prevEpochHash: '', devices, revokedDeviceIds: [], ask32 })
}

/** The next one, with a new key that revoked devices don't get. */
export function rotateAccountEpoch(
  options: Common & {
    readonly prevEpochRecord: EpochRecord
    readonly priorEpochKeys: EpochKeys
    readonly activeDevices: readonly EpochDirectoryDevice[]
    readonly revokedDeviceIds: readonly string[]
    readonly nextAsk?: Uint8Array
  },
): AccountEpoch {
  const accountId = options.accountId.trim()
  const previous = options.prevEpochRecord
  // The number of the next epoch is derived from this one, so a fraction or anything below 1 must
  // not get through.
  if (!Number.isInteger(previous.epoch) || previous.epoch < 1) {
    throw new RangeError(`Invalid previous epoch: ${previous.epoch}`)
  }
  const epoch = previous.epoch + 1
  const before = parseEpochDirectory(previous.epochDirectoryJson).revokedDeviceIds
  // The list only grows. If the previous directory names the tablet and the phone is revoked now,
  // both are in the new one.
  const revokedDeviceIds = sortUniqueIds([...before, ...options.revokedDeviceIds])
  const devices = normalizeDirectoryDevices(options.activeDevices)
  if (devices.length === 0) throw new Error('rotateAccountEpoch requires at least one remaining active device')
  // Looks at earlier revocations too, so a device can't come back under an id that was revoked
  // before.
  const back = devices.find(({ deviceId }) => revokedDeviceIds.includes(deviceId))
  if (back) throw new Error(`Revoked device ${back.deviceId} cannot remain in activeDevices`)
  const ask32 = options.nextAsk?.slice() ?? randomBytes(ASK_BYTES)
  assertAsk(`ASK_${epoch}`, ask32)
  const { priorEpochKeys, suiteId } = options
  // The new key locks the box and the older keys are its content, so a device that joins now can
  // still read earlier epochs.
  const box = { accountId, targetEpoch: epoch, askCurrent32: ask32, priorEpochKeys, suiteId }
  const epochHistoryBoxEnc = sealEpochHistoryBox(box)
  const prevEpochHash = epochHashOf(previous)
  const made = makeEpoch(options, { accountId, epoch, prevEpochHash, devices, revokedDeviceIds, ask32 })
  // The box joins the record after makeEpoch has signed, so it is not part of the body that
  // directorySig covers.
  return { ...made, epochRecord: { ...made.epochRecord, epochHistoryBoxEnc } }
}

type EpochFields = Pick<EpochDirectory, 'accountId' | 'epoch' | 'prevEpochHash' | 'devices' | 'revokedDeviceIds'>

/**
 * Expects ids that are already trimmed and lists that are already checked, as both callers provide
 * them.
 */
function makeEpoch(
  common: Common,
  { ask32, ...fields }: EpochFields & { ask32: Uint8Array<ArrayBuffer> },
): AccountEpoch {
  const { aikKeyPair, suiteId = DEFAULT_SUITE, provider } = common
  const { accountId, epoch, prevEpochHash, devices, revokedDeviceIds } = fields
  // Each new epoch raises the lowest epoch for writing to itself: after a rotation to 2 it is 2.
  const minWriteEpoch = epoch
  const directory: EpochDirectory = {
    v: 1,
    accountId,
    epoch,
    minWriteEpoch,
    suiteId,
    prevEpochHash,
    aikPublicKeyB64: base64Encode(aikKeyPair.publicKey),
    devices,
    revokedDeviceIds,
  }
  // The directory becomes text once, and this very string is signed and stored. Parsing and
  // writing it again could change its bytes and break the signature.
  const unsigned = { accountId, epoch, minWriteEpoch, prevEpochHash, epochDirectoryJson: JSON.stringify(directory) }
  const directorySig = signE2eeHybrid(aikKeyPair, 'epoch-directory', directoryBody(unsigned), provider)
  // The explicit fields come after the spread so that the trimmed account id and the default suite
  // replace the raw options.
  const bundles = buildEpochKeyBundles({ ...common, accountId, suiteId, epoch, ask32, activeDevices: devices })
  return { epochRecord: { ...unsigned, directorySig }, directory, ask32, bundles }
}

/**
 * Returns the devices first, then passkeys, then recovery kits, each in the order given. It signs
 * nothing and leaves the directory alone.
 */
export function buildEpochKeyBundles({
  passkeyPrfSlots = [],
  recoveryKitSlots = [],
  activeDevices,
  provider,
  ...content
}: Common & {
  readonly epoch: number
  readonly ask32: Uint8Array
  readonly activeDevices: readonly EpochDirectoryDevice[]
}): readonly KeyBundle[] {
  const { accountId, epoch, ask32 } = content
  // The suite is the one listed for the device, which may differ from that of the epoch. The
  // fields are picked one by one, so the account identity key pair is not passed on here, while
  // the slots below receive it with the rest of the content.
  return [
    ...activeDevices.map(({ deviceId, suiteId, kemPublicKeyB64 }): KeyBundle => {
      const deviceKemPublicKey = base64Decode(kemPublicKeyB64)
      const device = { accountId, epoch, deviceId, deviceKemPublicKey, ask32, suiteId, provider }
      const wrappedKeyEnvelopeB64 = sealDeviceEpochKeyEnvelope(device)
      return { targetId: deviceTarget(deviceId), targetKind: 'device', wrappedKeyEnvelopeB64 }
    }),
    ...passkeyPrfSlots.map(({ credentialId, prfOutput32 }): KeyBundle => {
      const wrappedKeyEnvelopeB64 = sealPasskeyPrfSlot({ ...content, prfOutput32 })
      return { targetId: passkeyTarget(credentialId), targetKind: 'passkey_prf', wrappedKeyEnvelopeB64 }
    }),
    ...recoveryKitSlots.map(({ recoveryKey, targetId = RECOVERY_KIT }): KeyBundle => {
      const wrappedKeyEnvelopeB64 = sealRecoveryKitSlot({ ...content, recoveryKey })
      return { targetId: targetId.trim(), targetKind: 'recovery_kit', wrappedKeyEnvelopeB64 }
    }),
  ]
}
