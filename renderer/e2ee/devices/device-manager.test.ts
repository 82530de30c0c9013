/*
 * Plays whole account histories with several devices in one process. Each test opens an account of
 * its own, whose devices share one registry object, and takes them through founding, joining,
 * rotation and revocation. Tests may replace single registry calls, to forge records, lose answers
 * or dictate replies, and then look at which devices hold which keys. The steps within a test
 * build on each other: a rotation sets the epoch that the later lines count on.
 */
import { expect, test, vi } from 'vitest'
import { generateDeviceKeyPair } from '../keys/device-keys.ts'
import { deviceTarget, RECOVERY_KIT } from '../keys/key-bundle.ts'
import type { E2eeSendResult } from '../keys/offline-outbox.ts'
import { generateRecoveryKey } from '../keys/recovery-key.ts'
import { createPurePqcProvider } from '../primitives/pure-pqc-provider.ts'
import { randomBytes } from '../primitives/secret-bytes.ts'
import { E2eeConversationWrites } from './conversation-writes.ts'
import { E2eeDeviceManager } from './device-manager.ts'
import { LocalE2eeRegistry } from './local-registry.ts'
import type { E2eeDeviceRecord, E2eeRpcTransport } from './registry.ts'
import { replaceRecoveryKey, revokeDeviceAndRotateEpoch } from './rotate-epoch.ts'

const provider = createPurePqcProvider()
/**
 * Counted up for each account, so that no two tests share an account id.
 */
let accounts = 0
/** An account of its own, whose registry the devices share. */
function account(change: (rpc: E2eeRpcTransport) => Partial<E2eeRpcTransport> = () => ({})) {
  const accountId = `acct_${++accounts}`
  const registry = LocalE2eeRegistry(accountId)
  // The changes come last and win, yet they are handed the untouched registry and can still pass
  // calls on to it. All devices hold this same object, so a spy set on it later reaches them too.
  const rpc = { ...registry, ...change(registry) }
  const device = (deviceId: string) => {
    const deviceKeyPair = generateDeviceKeyPair(deviceId, undefined, provider)
    return new E2eeDeviceManager({ accountId, deviceKeyPair, deviceName: deviceId, platform: 'web', rpc, provider })
  }
  return { rpc, device }
}

async function founded(change?: Parameters<typeof account>[0]) {
  const { rpc, device } = account(change)
  const laptop = device('laptop')
  const { formatted: recoveryKey } = generateRecoveryKey()
  await laptop.bootstrapFoundingDevice({ recoveryKitSlots: [{ recoveryKey }] })
  return { rpc, device, laptop, recoveryKey }
}
/**
 * Tells, in the order of the ids, which targets have a key bundle at that epoch.
 */
const targetsAt = async (rpc: E2eeRpcTransport, epoch: number, ids: readonly string[]) => {
  const bundles = await Promise.all(ids.map((targetId) => rpc.getDeviceKeyBundle({ epoch, targetId })))
  return bundles.map(Boolean)
}

test('devices join with the recovery key or by approval, and one that is shut out reads nothing new', async () => {
  const { rpc, device, laptop, recoveryKey } = await founded()
  const phone = device('phone')
  await phone.enrollWithRecoveryKey(recoveryKey)
  const tablet = device('tablet')
  const { qrString, sasCode } = await tablet.registerPendingForSasApproval()
  expect(sasCode).toBe(tablet.getSasCode())
  // A wrong code must not use up the request: the same one is approved right after.
  await expect(phone.approvePendingDeviceBySas(qrString, '000-00')).rejects.toThrow('SAS code verification failed')
  await phone.approvePendingDeviceBySas(qrString, sasCode)
  await tablet.completeEnrollmentAfterApproval(laptop.getRootAikPublicKey()!)
  expect(tablet.getEpochKey(1)).toEqual(laptop.getEpochKey(1))

  // The tablet came in by approval and so has no account identity key, which both of these
  // operations need.
  await expect(revokeDeviceAndRotateEpoch(tablet, { targetDeviceId: 'phone' })).rejects.toThrow('requires Account Id')
  await expect(replaceRecoveryKey(tablet)).rejects.toThrow('cannot make a recovery key')
  // The spaces show that the id is trimmed. Three bundles go up: for the laptop, the tablet and
  // the recovery key.
  const rotated = await revokeDeviceAndRotateEpoch(laptop, { targetDeviceId: ' phone ' })
  // The recovery key goes on to open the account.
  expect(rotated).toMatchObject({ newEpoch: 2, uploadedBundles: 3, newRecoveryKey: null })
  expect(await targetsAt(rpc, 2, ['dev:tablet', 'dev:phone'])).toEqual([true, false])

  expect(await tablet.followAccount(2)).toBe(true)
  expect([1, 2].map((epoch) => tablet.getEpochKey(epoch))).toEqual([1, 2].map((epoch) => laptop.getEpochKey(epoch)))
  // The phone learns of its revocation by trying to follow, and loses even the key of epoch 1 that
  // it held.
  expect(await phone.followAccount(2)).toBe(false)
  expect([phone.isRevoked(), phone.getEpochKey(1)]).toEqual([true, null])
  // Joins when the account is at epoch 2 already, so it has to get the key of epoch 1 from the
  // history.
  const reader = device('reader')
  await reader.enrollWithRecoveryKey(recoveryKey)
  expect(reader.getEpochKey(1)).toEqual(laptop.getEpochKey(1))
})

test('a registry can let nobody in: who was not approved gets no key at the next rotation', async () => {
  const intruders: E2eeDeviceRecord[] = []
  // The array is read anew at each listing, so records pushed later show up in the next one.
  const { rpc, device, laptop, recoveryKey } = await founded((registry) => ({
    listE2eeDevices: async (options) => [...(await registry.listE2eeDevices(options)), ...intruders],
  }))
  for (const id of ['phone', 'old']) await device(id).enrollWithRecoveryKey(recoveryKey)
  // The founder is listed first, so the second record is the phone's.
  const [, phone] = await rpc.listE2eeDevices()
  const mine = await device('mine').registerPendingForSasApproval()
  const { approvalSig, approvedByDeviceId } = phone!
  // Both claim to be active. One has no approval of its own, the other carries the phone's real
  // signature, which was not made for this device.
  intruders.push(
    { ...mine.device, deviceId: 'unsigned', status: 'active' },
    { ...mine.device, deviceId: 'borrowed', status: 'active', approvalSig, approvedByDeviceId },
  )
  await revokeDeviceAndRotateEpoch(laptop, { targetDeviceId: 'old' })
  const targets = ['laptop', 'phone', 'old', 'unsigned', 'borrowed'].map(deviceTarget)
  expect(await targetsAt(rpc, 2, targets)).toEqual([true, true, false, false, false])

  // Nor can it put its own keys in the place of a device's that is in already.
  const listed = vi.spyOn(rpc, 'listE2eeDevices')
  const { kemPublicKeyB64 } = mine.device
  // The inner call still gets the true list, since the argument is worked out before the mock is
  // set. Then every device, the laptop included, appears with a foreign key, and the rotation
  // finds nobody left to seal for.
  listed.mockResolvedValueOnce((await rpc.listE2eeDevices()).map((known) => ({ ...known, kemPublicKeyB64 })))
  await expect(revokeDeviceAndRotateEpoch(laptop, { targetDeviceId: 'old' })).rejects.toThrow('at least one remaining')
})

test('a recovery key that was replaced opens nothing, and no rotation leaves the account without one', async () => {
  const { rpc, device, laptop, recoveryKey } = await founded()
  const phone = device('phone')
  await phone.enrollWithRecoveryKey(recoveryKey)
  // Replaced on the phone, so the laptop's keyring still holds the first key.
  const { recoveryKey: newer } = await replaceRecoveryKey(phone)
  const late = device('late')
  await expect(late.enrollWithRecoveryKey(recoveryKey)).rejects.toThrow('does not open the account')
  await late.enrollWithRecoveryKey(newer)

  // The laptop only knows the first one.
  const { newRecoveryKey } = await revokeDeviceAndRotateEpoch(laptop, { targetDeviceId: 'late' })
  // The laptop's remembered key no longer opens the account, so the rotation has to make another
  // and hand it out.
  expect(newRecoveryKey).toMatch(/^VX-/)
  await device('next').enrollWithRecoveryKey(newRecoveryKey!)
  // A key that is made on a device of an older epoch is made for the newest.
  const { recoveryKey: newest, epoch } = await replaceRecoveryKey(phone)
  expect(epoch).toBe(2)
  await device('last').enrollWithRecoveryKey(newest)

  // The upload fails before it reaches the registry, so the key made before must stay in force.
  vi.spyOn(rpc, 'uploadDeviceKeyBundle').mockRejectedValueOnce(new Error('Away.'))
  await expect(replaceRecoveryKey(phone)).rejects.toThrow('Away.')
  await device('again').enrollWithRecoveryKey(newest)
})

test('keys that are in force are not lost with the answer that says so', async () => {
  let isAway = false
  /** The registry does what it is asked, but nobody hears of it. */
  const unheard = vi.fn(async () => Promise.reject(new Error('Timeout.')))
  // Each of these three changes takes effect in the registry first, and then the caller gets a
  // rejection.
  const { rpc, device } = account((registry) => ({
    registerE2eeDevice: (told) => registry.registerE2eeDevice(told).then(unheard),
    revokeE2eeDevice: (told) => registry.revokeE2eeDevice(told).then(unheard),
    uploadDeviceKeyBundle: (told) => registry.uploadDeviceKeyBundle(told).then(unheard),
    getEpochChain: async (options) => (isAway ? unheard() : registry.getEpochChain(options)),
  }))
  // Now the chain can't be read either, so the laptop has no way to find out whether its founding
  // went through.
  isAway = true
  const laptop = device('laptop')
  await expect(laptop.bootstrapFoundingDevice()).rejects.toThrow('Timeout.')
  isAway = false
  // The chain is there, but a device that didn't found it must not take it for its own; the laptop
  // can.
  expect(device('other').resumeFounding(await rpc.getEpochChain())).toBe(false)
  expect(laptop.resumeFounding(await rpc.getEpochChain())).toBe(true)

  // With the chain readable again, this succeeds although the answer to the upload is lost.
  const { recoveryKey } = await replaceRecoveryKey(laptop)
  const phone = device('phone')
  // The caller sees a failure, yet the phone is registered and can be revoked in the next step.
  await expect(phone.enrollWithRecoveryKey(recoveryKey)).rejects.toThrow('Timeout.')
  const { newEpoch, newRecoveryKey } = await revokeDeviceAndRotateEpoch(laptop, { targetDeviceId: 'phone' })
  expect([newEpoch, newRecoveryKey, laptop.getCurrentEpoch()]).toEqual([2, null, 2])
})

test('a passkey opens the account, also after a rotation', async () => {
  const { rpc, device } = account()
  const laptop = device('laptop')
  const passkey = { credentialId: 'cred', prfOutput32: randomBytes(32) }
  await laptop.bootstrapFoundingDevice({ passkeyPrfSlots: [passkey] })
  const phone = device('phone')
  // The spaces around the credential id are trimmed. The last argument is the identity key that
  // the account is expected to have.
  await phone.enrollWithPasskeyPrf(' cred ', passkey.prfOutput32, laptop.getRootAikPublicKey()!)
  await expect(device('x').enrollWithPasskeyPrf('other', randomBytes(32))).rejects.toThrow(
    'prf:other not found at epoch 1',
  )
  const tablet = device('tablet')
  // The passkey is right, but the expected identity key is random, so joining must fail rather
  // than accept the account's own.
  const enrolled = tablet.enrollWithPasskeyPrf('cred', passkey.prfOutput32, randomBytes(1984))
  await expect(enrolled).rejects.toThrow('another identity key')

  // The account was founded without a recovery key and the phone knows just the passkey, so this
  // rotation makes the first one.
  const { newRecoveryKey } = await revokeDeviceAndRotateEpoch(phone, { targetDeviceId: 'laptop' })
  expect(newRecoveryKey).toMatch(/^VX-/)
  expect(await targetsAt(rpc, 2, ['prf:cred', RECOVERY_KIT])).toEqual([true, true])
  // The same tablet that was refused above, now without an expected identity key and at epoch 2.
  await tablet.enrollWithPasskeyPrf('cred', passkey.prfOutput32)
  // A recovery key is of no use in a fresh account, which has no epochs to open.
  await expect(account().device('x').enrollWithRecoveryKey(newRecoveryKey!)).rejects.toThrow(
    'no accountKeyEpochs exist',
  )
})

test('what is said while the account moves on is sealed anew, and read by all its devices', async () => {
  const answers: E2eeSendResult[] = []
  // Gives the queued answers in turn, and a plain success once the queue is empty.
  const applyEncryptedSync = vi.fn<E2eeRpcTransport['applyEncryptedSync']>(
    async () => answers.shift() ?? { kind: 'ok', replayed: false },
  )
  const { device, laptop, recoveryKey } = await founded(() => ({ applyEncryptedSync }))
  const phone = device('phone')
  await phone.enrollWithRecoveryKey(recoveryKey)
  const writes = new E2eeConversationWrites(phone)
  await writes.enqueueConversationOp({ opId: 'a', conversationId: 'c', plaintext: 'Hi' })
  // This device joins just to be shut out, which moves the account to epoch 2 while the message
  // waits at epoch 1.
  await device('old').enrollWithRecoveryKey(recoveryKey)
  await revokeDeviceAndRotateEpoch(laptop, { targetDeviceId: 'old' })

  // Refuses the first try. The phone then follows to epoch 2, seals the message again, and the
  // second try finds the queue empty and succeeds.
  answers.push({ kind: 'epoch_stale', minWriteEpoch: 2, currentEpoch: 2 })
  expect(await writes.flushOutbox()).toMatchObject({ flushed: 1, remaining: 0 })
  // Skips the refused call and takes the input of the second.
  const [, [sent]] = applyEncryptedSync.mock.calls as [unknown, [Parameters<typeof applyEncryptedSync>[0]]]
  expect(sent).toMatchObject({ operation: 'a', keyEpoch: 2, deviceOpSeq: 1, events: [{ kind: 'user_message' }] })
  // The associated data has moved to epoch 2, while the operation keeps its number 1.
  const said = { keyEpoch: 2, conversationId: 'c', ciphertextEnvelopeB64: sent.ciphertextEnvelope, aad: 'c::2:phone:1' }
  expect(new E2eeConversationWrites(laptop).decryptConversationEnvelope(said)).toBe('Hi')
  expect(() => new E2eeConversationWrites(device('x')).decryptConversationEnvelope(said)).toThrow(
    'does not possess ASK',
  )

  await writes.enqueueConversationOp({ opId: 'b', conversationId: 'c', plaintext: 'Ho' })
  await revokeDeviceAndRotateEpoch(laptop, { targetDeviceId: 'phone' })
  answers.push({ kind: 'epoch_stale', minWriteEpoch: 3, currentEpoch: 3 })
  // Following to epoch 3 shows the phone that it is shut out, so nothing is sealed again and the
  // entry stays.
  expect(await writes.flushOutbox()).toMatchObject({ flushed: 0, remaining: 1, lastError: 'EPOCH_STALE:3' })
  expect(phone.isRevoked()).toBe(true)
  // Now the outbox is told of the revocation before it sends; the entry is still kept.
  expect(await writes.flushOutbox()).toMatchObject({ deviceRevoked: true, remaining: 1 })
  const late = writes.enqueueConversationOp({ opId: 'c', conversationId: 'c', plaintext: '' })
  await expect(late).rejects.toThrow('Device phone is revoked')
})
