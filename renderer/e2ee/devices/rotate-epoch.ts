/*
 * Replaces account secrets from a device that holds the account identity key: a whole epoch when a
 * device is shut out, or just the recovery slot of the current epoch. Both operations catch up
 * with the registry first, make the new secrets locally, send them, and change the manager's
 * remembered keys only once the registry has taken them. When an answer is lost, `unlessDone` asks
 * the registry whether it holds exactly what was sent.
 */
import { rotateAccountEpoch, type Slots } from '../keys/account-epochs.ts'
import { RECOVERY_KIT } from '../keys/key-bundle.ts'
import { sealRecoveryKitSlot } from '../keys/key-slots.ts'
import { generateRecoveryKey } from '../keys/recovery-key.ts'
import type { SigKeyPair } from '../primitives/provider.ts'
import { zeroize } from '../primitives/secret-bytes.ts'
import { type E2eeDeviceManager, tryRecoveryKey } from './device-manager.ts'
import { E2eeEpochError, E2eeKeyError } from './errors.ts'
import { unlessDone } from './lost-answer.ts'
import { trustedDevices } from './trusted-devices.ts'

/** What only a device with the account identity key can do. */

export interface Rotation extends Slots {
  readonly targetDeviceId: string
  readonly reason?: string
  /** Sign-in sessions that end with the device. */
  readonly revokedSids?: readonly string[]
}

export interface RotationResult {
  readonly newEpoch: number
  readonly uploadedBundles: number
  readonly revokedSessionCount: number
  /** For the person to write down; null when the one that they have still opens the account. */
  readonly newRecoveryKey: string | null
}

/**
 * Shuts a device out: the account goes over to a new epoch whose key it doesn't get. What unlocked this page opens that one,
 * too. If no recovery key is known that would, a new one is made.
 */
export async function revokeDeviceAndRotateEpoch(
  manager: E2eeDeviceManager,
  { targetDeviceId, reason, revokedSids, ...given }: Rotation,
): Promise<RotationResult> {
  // Has to come before `keys` is read: the new epoch is chained to the latest one, and the
  // registry refuses a revocation when there is a newer one.
  await manager.catchUp()
  const { accountId, provider, suiteId, deviceId: revokedByDeviceId, keys, rpc } = manager
  const aikKeyPair = identityKeyOf(manager, 'Epoch rotation requires Account Identity Key (AIK)')
  if (!keys.latest) {
    const message = 'Cannot rotate epoch before syncing initial EpochDirectory'
    throw new E2eeEpochError({ currentEpoch: 0, reason: 'MISSING_EPOCH_DIRECTORY', message })
  }
  const deviceId = targetDeviceId.trim()
  const listed = await rpc.listE2eeDevices({ includeRevoked: false })
  // This is only the registry's word. `trustedDevices` checks the remaining ones against the
  // directory and the identity key, and only those that pass can get the new epoch's key.
  const active = listed.filter(({ status, revokedAtMs }) => status === 'active' && revokedAtMs === undefined)
  const { directory, record: prevEpochRecord } = keys.latest
  const trusted = trustedDevices(active, { directory, aik: aikKeyPair, suiteId, provider })

  // `newRecoveryKey` is taken out here because it is for the person; the rotation gets the slots
  // alone.
  const { newRecoveryKey, ...slots } = await slotsForNextEpoch(manager, given)
  const made = rotateAccountEpoch({
    ...slots,
    accountId,
    aikKeyPair,
    suiteId,
    provider,
    prevEpochRecord,
    priorEpochKeys: keys.asks,
    revokedDeviceIds: [deviceId],
    activeDevices: trusted.filter((device) => device.deviceId !== deviceId),
  })
  const { prevEpochHash, epochDirectoryJson, directorySig, epochHistoryBoxEnc } = made.epochRecord
  const revocation = rpc.revokeE2eeDevice({
    deviceId,
    revokedByDeviceId,
    prevEpochHash,
    epochDirectoryJson,
    directorySig,
    epochHistoryBoxEnc,
    replacementBundles: made.bundles,
    ...(revokedSids && { revokedSids }),
    ...(reason && { reason }),
  })
  // If the latest epoch was 1, this asks for what follows it and compares the first record's
  // signature with ours. A match means that the revocation went through. No record, or one made by
  // another device, lets the original error out.
  const told = await unlessDone(revocation, async () => {
    const [next] = await rpc.getEpochChain({ afterEpoch: prevEpochRecord.epoch })
    return next?.directorySig === directorySig
  })
  // Reached only when the registry has the epoch; a refused rotation leaves this page on its old
  // keys.
  keys.adoptMade(made)
  keys.rememberSlots(slots)
  // After a lost answer the counts come from what was sent: the bundles made here and the sessions
  // named in `revokedSids`, or 0 without any.
  return {
    newEpoch: made.epochRecord.epoch,
    uploadedBundles: told?.uploadedBundles ?? made.bundles.length,
    revokedSessionCount: told?.revokedSessionCount ?? revokedSids?.length ?? 0,
    newRecoveryKey,
  }
}

const UNCONFIRMED =
  'Vantrel Cloud stopped answering. Generate a key again as soon as it can be reached: ' +
  'the last one may not open the account any more.'

/** Makes a recovery key in place of the last one. It opens the account by the time it is given back. */
export async function replaceRecoveryKey(
  manager: E2eeDeviceManager,
): Promise<{ readonly recoveryKey: string; readonly epoch: number }> {
  await manager.catchUp()
  const aikKeyPair = identityKeyOf(
    manager,
    'Another device let this one in, so it cannot make a recovery key. Unlock it with the current key first.',
  )
  const { accountId, suiteId, deviceId: createdByDeviceId, keys, rpc } = manager
  const { epoch } = keys
  // The recovery slot wraps this epoch's key, so without it there is nothing to seal.
  const ask32 = keys.asks.get(epoch)
  if (!ask32) {
    const [operation, message] = ['replaceRecoveryKey', `This device has no key for epoch ${epoch}`]
    throw new E2eeKeyError({ operation, reason: 'MISSING_EPOCH_ASK', message })
  }
  const { rawKey32, formatted } = generateRecoveryKey()
  try {
    const slot = { recoveryKey: rawKey32, accountId, epoch, ask32, aikKeyPair, suiteId }
    const wrappedKeyEnvelopeB64 = sealRecoveryKitSlot(slot)
    const [targetId, targetKind] = [RECOVERY_KIT, RECOVERY_KIT] as const
    const bundle = { epoch, targetId, targetKind, wrappedKeyEnvelopeB64, createdByDeviceId }
    // An upload replaces the bundle with the same epoch and target, so finding some bundle proves
    // nothing. Only the identical envelope shows that this key is in place.
    const isStored = async () => {
      const stored = await rpc.getDeviceKeyBundle({ epoch, targetId })
      return stored?.wrappedKeyEnvelopeB64 === wrappedKeyEnvelopeB64
    }
    // Thrown only when the upload failed and the question about it failed too. If the registry
    // answers that it holds another envelope, the upload's own error is thrown and the old key
    // still stands.
    const unsure = new E2eeKeyError({ operation: 'replaceRecoveryKey', reason: 'UNCONFIRMED', message: UNCONFIRMED })
    await unlessDone(rpc.uploadDeviceKeyBundle(bundle), isStored, unsure)
    // Not before the upload is confirmed, or a later rotation might build on a key that the
    // registry never got.
    keys.rememberRecoveryKey(rawKey32)
    return { recoveryKey: formatted, epoch }
  } finally {
    // Wipes the raw bytes on success, too; the caller gets the formatted text.
    zeroize(rawKey32)
  }
}

/**
 * A device that another one let in doesn't hold this key until it is unlocked with the recovery
 * key.
 */
function identityKeyOf({ keys }: E2eeDeviceManager, message: string): SigKeyPair {
  if (keys.aik) return keys.aik
  throw new E2eeKeyError({ operation: 'revokeDeviceAndRotateEpoch', reason: 'MISSING_AIK', message })
}

/**
 * Slots that the caller names come first, then what this page was unlocked with, and a new
 * recovery key last. An empty `passkeyPrfSlots` counts as named and means no passkey slot.
 */
async function slotsForNextEpoch(manager: E2eeDeviceManager, given: Slots) {
  const { passkey, recoveryKey } = manager.keys
  const passkeyPrfSlots = given.passkeyPrfSlots ?? (passkey ? [passkey] : [])
  if (given.recoveryKitSlots) return { ...given, passkeyPrfSlots, newRecoveryKey: null }
  // Sealing the new epoch with a replaced key would leave the person with a current key that no
  // longer works, so the remembered one is tried first.
  if (recoveryKey && (await opensAccount(manager, recoveryKey))) {
    return { passkeyPrfSlots, recoveryKitSlots: [{ recoveryKey }], newRecoveryKey: null }
  }
  const { formatted } = generateRecoveryKey()
  return { passkeyPrfSlots, recoveryKitSlots: [{ recoveryKey: formatted }], newRecoveryKey: formatted }
}

/** Another device may have replaced the recovery key meanwhile. */
async function opensAccount({ keys, rpc, accountId }: E2eeDeviceManager, recoveryKey: Uint8Array): Promise<boolean> {
  const { epoch } = keys
  const bundle = await rpc.getDeviceKeyBundle({ epoch, targetId: RECOVERY_KIT })
  const slot = bundle && tryRecoveryKey(bundle.wrappedKeyEnvelopeB64, recoveryKey, accountId, epoch)
  // Only the yes or no is wanted, so the secrets that the trial opened are wiped at once.
  zeroize(slot?.ask32, slot?.aikKeyPair.secretKey)
  return Boolean(slot)
}
