/*
 * Plays through the life of an account's keys with the real operations and a local registry in
 * place of the cloud. Computers are imitated by swapping the device record in localStorage, and
 * program restarts by making a new SecurityOperations. The account, the registry and the page's
 * key are shared variables that are renewed before each test, so the helpers read them at the time
 * of the call. The last test takes the page's local encryption by itself.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { E2eeSecurityError } from './errors.ts'
import { LocalE2eeRegistry } from './local-registry.ts'
import type { E2eeRegistry } from './registry.ts'
import { SecurityOperations } from './security-operations.ts'
import { WebLocalCrypto, webLocalCrypto } from './web-local-crypto.ts'

/** Each test has an account of its own. */
let accountId = ''
let account = { accountId, signedIn: true, isDesktop: true }
let rpc = LocalE2eeRegistry(accountId)
/**
 * `choose` reads `accountId` and `rpc` anew on each call. That is why a test can put a failing
 * registry into `rpc` and have it take effect.
 */
const registry: E2eeRegistry = {
  choose: async () => ({ accountId, rpc, transportMode: 'convex_live' }),
  post: async () => ({}),
}
const deviceKey = () => `vx.e2ee.device_meta.v1:${accountId}`
const storedDevice = () => localStorage.getItem(deviceKey())
/** The program, started anew on the same computer or on another one. */
const start = (device = storedDevice()) => {
  if (device === null) localStorage.removeItem(deviceKey())
  else localStorage.setItem(deviceKey(), device)
  return new SecurityOperations(registry)
}
const onAnotherComputer = () => start(null)
const unlock = (program: SecurityOperations, recoveryKeyInput: string) =>
  program.unlockWithRecoveryKit({ ...account, recoveryKeyInput })
/**
 * Throws on a refusal, so that a test stops here with the reason and doesn't go on without a key.
 */
const keyMadeBy = async (program: SecurityOperations) => {
  const made = await program.generateAndUploadRecoveryKit(account)
  if (!made.ok) throw new Error(made.message)
  return made.recoveryKeyFormatted
}

beforeEach(() => {
  accountId = `acct_${crypto.randomUUID()}`
  account = { ...account, accountId }
  // The page's key lives in a module-wide object and would otherwise carry over from the test
  // before.
  webLocalCrypto.clearKey()
  rpc = LocalE2eeRegistry(accountId)
})

test('the first recovery key founds the account, and unlocks other devices until it is replaced', async () => {
  const first = start()
  expect(await first.loadSnapshot(account)).toMatchObject({ e2eeEnabled: false, devices: [], registryError: null })
  const key = await keyMadeBy(first)
  // Kept because the second computer is about to overwrite the record; `start(ownDevice)` returns
  // to the first one later.
  const ownDevice = storedDevice()
  // Looks for a stretch from the middle of the key in everything stored.
  expect(JSON.stringify(localStorage)).not.toContain(key.slice(3, 20))

  const second = onAnotherComputer()
  // Changes the eighth character from the end and keeps the length. An A becomes B and anything
  // else becomes A, so the key differs in every case.
  const typo = key.slice(0, -8) + (key.at(-8) === 'A' ? 'B' : 'A') + key.slice(-7)
  expect(await unlock(second, typo)).toEqual({ ok: false, message: expect.stringContaining('check for typos') })
  // Small letters, and spaces in place of hyphens, must still be accepted.
  expect(await unlock(second, key.toLowerCase().replaceAll('-', ' '))).toMatchObject({ ok: true, epoch: 1 })
  const { devices, isUnlocked } = await second.loadSnapshot(account)
  expect([isUnlocked, devices.map(({ status }) => status)]).toEqual([true, ['active', 'active']])
  expect(devices[0]).toMatchObject({ isCurrentDevice: true, activeEpoch: 1 })

  // The computer is known again, but its record alone doesn't unlock the account.
  const restarted = start(ownDevice)
  expect(await restarted.loadSnapshot(account)).toMatchObject({ isUnlocked: false, e2eeEnabled: true })
  const locked = { ok: false, message: expect.stringContaining('has a recovery key already') }
  // A locked device mustn't replace the key that the person still needs to unlock it.
  expect(await restarted.generateAndUploadRecoveryKit(account)).toEqual(locked)
  expect(await unlock(restarted, key)).toMatchObject({ ok: true })
  const newer = await keyMadeBy(restarted)
  const third = onAnotherComputer()
  const localKey = webLocalCrypto.getActiveKey()
  expect(await unlock(third, key)).toEqual({ ok: false, message: expect.stringContaining('does not open') })
  // The same object as before, so a failed unlock hasn't touched the page's key.
  expect(webLocalCrypto.getActiveKey()).toBe(localKey)
  expect(await unlock(third, newer)).toMatchObject({ ok: true })
})

test('no key is shown while the cloud is away', async () => {
  const program = start()
  rpc = { ...rpc, registerE2eeDevice: async () => Promise.reject(new Error('Away.')) }
  expect(await program.generateAndUploadRecoveryKit(account)).toEqual({ ok: false, message: 'Away.' })
  rpc = LocalE2eeRegistry(accountId)
  const reachable = start()
  await keyMadeBy(reachable)
  // The upload fails, but the registry can still be asked and holds another envelope. It is
  // certain then that nothing changed, and the upload's own error is shown, with the text taken
  // out of its JSON.
  const uploaded = vi.spyOn(rpc, 'uploadDeviceKeyBundle').mockRejectedValue(new Error('{"error":"Busy."}'))
  expect(await reachable.generateAndUploadRecoveryKit(account)).toEqual({ ok: false, message: 'Busy.' })
  // Now the question fails as well, so nobody can say which key is in force, and the message has
  // to warn of that.
  const asked = vi.spyOn(rpc, 'getDeviceKeyBundle').mockRejectedValue(new Error('Away.'))
  const unsure = { ok: false, message: expect.stringContaining('may not open the account any more') }
  expect(await reachable.generateAndUploadRecoveryKit(account)).toEqual(unsure)
  asked.mockRestore()
  uploaded.mockRestore()

  vi.spyOn(rpc, 'getEpochChain').mockRejectedValue(new Error('Away.'))
  // An unreachable registry is reported beside the state and doesn't lock a page that is already
  // unlocked.
  expect(await reachable.loadSnapshot(account)).toMatchObject({ registryError: 'Away.', isUnlocked: true })
  const away = new E2eeSecurityError({ operation: 'o', reason: 'r', message: 'No cloud.' })
  vi.spyOn(registry, 'choose').mockRejectedValueOnce(away)
  // When no registry can be chosen, the call rejects with that very error instead of giving a
  // refusal.
  await expect(reachable.generateAndUploadRecoveryKit(account)).rejects.toBe(away)
})

test('two windows that begin at once are one device', async () => {
  // Both programs exist before either loads its snapshot, so they compete to make the first device
  // record and must end up with the same id.
  const snapshots = await Promise.all([start(), start()].map((program) => program.loadSnapshot(account)))
  expect(snapshots[0]!.currentDeviceId).toMatch(/^dev_[0-9a-f]{16}$/)
  expect(snapshots[1]!.currentDeviceId).toBe(snapshots[0]!.currentDeviceId)
})

test('a device is let in by its code and shut out again, and signing out leaves no key', async () => {
  const trusted = start()
  const key = await keyMadeBy(trusted)
  const added = onAnotherComputer()
  const asked = await added.requestSasApproval(account)
  if (!asked.ok) throw new Error(asked.message)
  const { sasCode: expectedSasCode, qrString, snapshot } = asked
  const targetDeviceId = snapshot.currentDeviceId
  const wrong = await trusted.approvePendingDevice({ ...account, targetDeviceId, expectedSasCode: '1' })
  expect(wrong).toEqual({ ok: false, message: `SAS code mismatch: expected ${expectedSasCode}, entered 1.` })
  // The QR code belongs to the new device while the call names another one, so the correct digits
  // don't help.
  const other = { ...account, targetDeviceId: 'dev_x', expectedSasCode, qrString }
  expect(await trusted.approvePendingDevice(other)).toMatchObject({ message: expect.stringContaining('not dev_x') })
  // The digits alone could be those of a stranger's device.
  const byDigits = await trusted.approvePendingDevice({ ...account, targetDeviceId, expectedSasCode })
  expect(byDigits).toEqual({ ok: false, message: "Scan the new device's QR code." })
  const scanned = { ...account, targetDeviceId, expectedSasCode, qrString }
  expect(await trusted.approvePendingDevice(scanned)).toMatchObject({ ok: true })
  // The approval alone isn't the end: the new device has to finish the process itself.
  expect(await added.completeSasApproval(account)).toMatchObject({ ok: true, epoch: 1 })

  const own = (await trusted.loadSnapshot(account)).currentDeviceId
  // A device can't shut itself out.
  const refused = await trusted.removeDeviceAndRotateEpoch({ ...account, targetDeviceId: own })
  expect(refused).toMatchObject({ ok: false, message: expect.stringContaining('another trusted device') })
  const removed = await trusted.removeDeviceAndRotateEpoch({ ...account, targetDeviceId })
  // No new recovery key is made, because the one remembered from founding the account still opens
  // epoch 1 and is sealed into epoch 2.
  expect(removed).toMatchObject({ ok: true, newEpoch: 2, newRecoveryKey: null })
  // Whoever has the key may come back, as another device.
  const back = await unlock(added, key)
  expect(back).toMatchObject({ ok: true, epoch: 2, snapshot: { isRevoked: false } })
  // The removed id stays revoked, so the device returns under a new one. `back.ok` is there for
  // the type; the line above has already shown that it is true.
  expect(back.ok && back.snapshot.currentDeviceId).not.toBe(targetDeviceId)

  expect(await trusted.isAnyAccountUnlocked()).toBe(true)
  trusted.forget()
  expect(await trusted.isAnyAccountUnlocked()).toBe(false)
  expect(await trusted.loadSnapshot(account)).toMatchObject({ isUnlocked: false })
})

test('a key of a native program is taken once, and opens only what it has sealed', async () => {
  const crypto = new WebLocalCrypto()
  const holder = { __VX_LOCAL_STORAGE_KEY_B64__: btoa('k'.repeat(31)) }
  await expect(crypto.consumeNativeBridgeKey(holder)).rejects.toThrow('expected 32 bytes, got 31')
  // The holder is emptied even though its key was refused for being one byte short, and no key
  // became active.
  expect([holder, crypto.hasActiveKey]).toEqual([{}, false])
  expect(await crypto.consumeNativeBridgeKey({ __VX_LOCAL_STORAGE_KEY_B64__: btoa('k'.repeat(32)) })).toBe(true)
  const sealed = await crypto.encryptJson('cache', 'a', { text: 'Hi' })
  expect(await crypto.decryptJson('cache', 'a', sealed)).toEqual({ text: 'Hi' })
  // A value that was never sealed comes back as it is.
  expect(await crypto.decryptJson('cache', 'a', { plain: 1 })).toEqual({ plain: 1 })
  // What was sealed under one name can't be opened under another.
  await expect(crypto.decryptJson('cache', 'b', sealed)).rejects.toThrow()
  // The text has two segments, so it is refused for its form before decryption.
  await expect(crypto.decryptJson('cache', 'a', 'vx_web1:x')).rejects.toThrow('expected 3 colon-separated segments')
  // One byte below the least length.
  await expect(crypto.initFromSessionSecret(new Uint8Array(15), accountId)).rejects.toThrow('at least 16 bytes')
  crypto.clearKey()
  await expect(crypto.decryptJson('cache', 'a', sealed)).rejects.toThrow('requires an active CryptoKey')
})
