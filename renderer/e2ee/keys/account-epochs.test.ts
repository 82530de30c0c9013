/*
 * Follows one account through two epochs and checks who can read their keys and which changes to
 * the records are noticed. The founding epoch and its rotation are built once at the top, and the
 * tests share them without changing them. The second epoch revokes the tablet, and both the
 * narrower set of bundles and the attempts to bring the device back rest on that.
 */
import { expect, test } from 'vitest'
import { createPurePqcProvider } from '../primitives/pure-pqc-provider.ts'
import { randomBytes } from '../primitives/secret-bytes.ts'
import { createInitialAccountEpoch, rotateAccountEpoch } from './account-epochs.ts'
import { generateAikKeyPair, generateDeviceKeyPair, toDirectoryDevice } from './device-keys.ts'
import { type EpochRecord, epochHashOf } from './epoch-directory.ts'
import { deriveConversationKey, openDeviceEpochKeyEnvelope } from './epoch-keys.ts'
import { openEpochHistoryBox } from './history-box.ts'
import { openRecoveryKitSlot } from './key-slots.ts'
import { generateRecoveryKey } from './recovery-key.ts'
import { verifyEpochDirectoryChain } from './verify-epoch-chain.ts'

const provider = createPurePqcProvider()
const aikKeyPair = generateAikKeyPair(undefined, provider)
const [laptop, phone, tablet] = ['laptop', 'phone', 'tablet'].map((id) =>
  generateDeviceKeyPair(id, undefined, provider),
)
const [onLaptop, onPhone, onTablet] = [laptop!, phone!, tablet!].map(toDirectoryDevice)
const account = { accountId: 'acct_1', aikKeyPair, provider }
const { formatted: recoveryKey } = generateRecoveryKey()

/**
 * The devices come unsorted and one id has spaces around it, so the bundles below also show that
 * ids are trimmed and put in order.
 */
const first = createInitialAccountEpoch({
  ...account,
  foundingDevices: [onPhone!, { ...onLaptop!, deviceId: ' laptop ' }, onTablet!],
  recoveryKitSlots: [{ recoveryKey }],
})
/**
 * Rotation needs the record before it and the older keys by epoch number, here just that of epoch
 * 1.
 */
const rotated = { ...account, prevEpochRecord: first.epochRecord, priorEpochKeys: new Map([[1, first.ask32]]) }
const second = rotateAccountEpoch({ ...rotated, activeDevices: [onLaptop!, onPhone!], revokedDeviceIds: ['tablet'] })
const chain = [first.epochRecord, second.epochRecord]
/**
 * The options come last in the spread, so a test can add an anchor or replace the expected
 * account.
 */
const verify = (records: readonly EpochRecord[], options = {}) =>
  verifyEpochDirectoryChain(records, aikKeyPair.publicKey, { expectedAccountId: 'acct_1', provider, ...options })

test('the key of an epoch reaches the devices of the account and its slots, and with it all older keys', () => {
  expect(first.bundles.map(({ targetId }) => targetId)).toEqual([
    'dev:laptop',
    'dev:phone',
    'dev:tablet',
    'recovery_kit',
  ])
  // Takes the first and the fourth bundle, which belong to the laptop and the recovery kit.
  const [forLaptop, , , forKey] = first.bundles.map(({ wrappedKeyEnvelopeB64 }) => wrappedKeyEnvelopeB64)
  const place = { accountId: 'acct_1', deviceId: 'laptop', provider }
  expect(openDeviceEpochKeyEnvelope(forLaptop!, laptop!.kem, { ...place, epoch: 1 })).toEqual(first.ask32)
  // The envelope is bound to its epoch: the right device with the right key still fails when it
  // asks for epoch 2.
  expect(() => openDeviceEpochKeyEnvelope(forLaptop!, laptop!.kem, { ...place, epoch: 2 })).toThrow('AEAD')
  const slot = openRecoveryKitSlot({ envelopeB64: forKey!, recoveryKey, accountId: 'acct_1', expectedEpoch: 1 })
  // The recovery kit gives back the account identity key pair along with the epoch's key.
  expect(slot).toEqual({ accountId: 'acct_1', epoch: 1, ask32: first.ask32, aikKeyPair })

  // The tablet is gone because it was revoked, and the recovery kit because the rotation was given
  // no slots. Slots don't carry over from one epoch to the next.
  expect(second.bundles.map(({ targetId }) => targetId)).toEqual(['dev:laptop', 'dev:phone'])
  const box = second.epochRecord.epochHistoryBoxEnc!
  // The new key opens the box with the older keys, while the old key can't open the box of its
  // successor.
  expect(openEpochHistoryBox(box, second.ask32, 'acct_1', 2)).toEqual(new Map([[1, first.ask32]]))
  expect(() => openEpochHistoryBox(box, first.ask32, 'acct_1', 2)).toThrow('key commitment verification failed')
  expect(deriveConversationKey(first.ask32, 'a', 1)).not.toEqual(deriveConversationKey(first.ask32, 'b', 1))
})

test('a chain of epochs is verified from its beginning, or from where a device knows it', () => {
  expect(verify(chain)).toMatchObject({ latestEpoch: 2, latestDirectory: second.directory, hops: [{}, {}] })
  // An anchor stands for what a device has verified before, so the chain may begin at epoch 2.
  // Without it the same record is refused, because a chain has to start at epoch 1.
  const anchor = { epoch: 1, epochHash: epochHashOf(first.epochRecord), minWriteEpoch: 1, revokedDeviceIds: [] }
  expect(verify(chain.slice(1), { anchor }).latestEpochHash).toBe(epochHashOf(second.epochRecord))
  expect(() => verify(chain.slice(1))).toThrow('expected epoch 1, got 2')
  expect(() => verify([])).toThrow('EpochDirectory chain is empty')
})

test('a registry can change nothing in a chain, nor bring a device back', () => {
  // The same directory with other whitespace. Its content is equal, but the signature covers the
  // exact text.
  const spaced = JSON.stringify(JSON.parse(second.epochRecord.epochDirectoryJson), null, 1)
  // Returns a function that verifies the chain with its second record altered, as toThrow needs
  // something to call.
  const by = (change: Partial<EpochRecord>) => () => verify([first.epochRecord, { ...second.epochRecord, ...change }])
  expect(by({ epochDirectoryJson: spaced })).toThrow('signature verification failed at epoch 2')
  expect(by({ epochDirectoryJson: '{}' })).toThrow('Malformed epochDirectoryJson at epoch 2')
  expect(by({ prevEpochHash: 'x' })).toThrow('prevEpochHash mismatch at epoch 2: expected "')
  expect(by({ minWriteEpoch: 0 })).toThrow('invalid minWriteEpoch 0 at epoch 2')
  expect(by({ accountId: 'acct_2' })).toThrow('expected acct_1, got acct_2')
  // A valid first epoch for the same account id, but signed with a different identity key.
  const ofAnother = createInitialAccountEpoch({
    ...account,
    aikKeyPair: generateAikKeyPair(undefined, provider),
    foundingDevices: [onTablet!],
  })
  expect(() => verify([ofAnother.epochRecord])).toThrow('AIK public key mismatch at epoch 1')

  // What only the holder of the account identity key could try.
  const next = { ...account, prevEpochRecord: second.epochRecord, priorEpochKeys: new Map() }
  // An epoch 2 record that carries the directory of epoch 1, in which nothing is revoked yet.
  // Rotation reads the revoked devices from there, so it lets the tablet in and signs epoch 3.
  const forgetful = { ...second.epochRecord, epochDirectoryJson: first.epochRecord.epochDirectoryJson }
  const forged = rotateAccountEpoch({
    ...next,
    prevEpochRecord: forgetful,
    activeDevices: [onTablet!],
    revokedDeviceIds: [],
  }).epochRecord
  // The anchor takes its hash from the altered record, so the link to epoch 3 fits and
  // verification gets as far as the revoked devices. The anchor's own list still names the tablet.
  const anchor = { epoch: 2, epochHash: epochHashOf(forgetful), minWriteEpoch: 2, revokedDeviceIds: ['tablet'] }
  expect(() => verify([forged], { anchor })).toThrow('dropped permanently revoked device tablet at epoch 3')
  // With the true record of epoch 2, rotation finds the tablet among the revoked and refuses by
  // itself.
  const kept = { ...next, activeDevices: [onTablet!], revokedDeviceIds: [] }
  expect(() => rotateAccountEpoch(kept)).toThrow('Revoked device tablet cannot remain')
  expect(() => rotateAccountEpoch({ ...kept, activeDevices: [] })).toThrow('at least one remaining active device')
  // The two ids differ only by a space and become duplicates once trimmed.
  const twice = { ...account, foundingDevices: [onPhone!, { ...onPhone!, deviceId: ' phone' }] }
  expect(() => createInitialAccountEpoch(twice)).toThrow('Duplicate deviceId in EpochDirectory: phone')
  expect(() => createInitialAccountEpoch({ ...twice, foundingDevices: [onPhone!], ask1: randomBytes(31) })).toThrow(
    'ASK_1 must be 32 bytes (got 31)',
  )
})
