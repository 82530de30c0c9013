/*
 * Checks how a device's identity and an account's key ledger survive in browser storage. The
 * identity tests write through the module and then look at or tamper with the raw localStorage
 * entry, to see that secrets are sealed, bound to their account and not overwritten when the
 * sealing key is out of reach. The last test covers the ledger and its fallback in memory.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type E2eeDeviceIdentity, readDeviceMeta, writeDeviceMeta } from './device-meta.ts'
import { loadLocalKeyLedger, saveLocalKeyLedger } from './local-key-ledger.ts'

const identity: E2eeDeviceIdentity = {
  deviceId: 'dev_1',
  deviceName: 'Vantrel Desktop (Linux)',
  platform: 'desktop-linux',
  kemPubB64: 'a2Vt',
  kemSecB64: 'c2VjcmV0',
  sigPubB64: 'c2ln',
  sigSecB64: 'aGlkZGVu',
  passkeyCredentialId: null,
  e2eeEnabled: true,
}
/**
 * Has to match the namespace in device-meta.ts.
 */
const metaKey = (accountId: string) => `vx.e2ee.device_meta.v1:${accountId}`

beforeEach(() => localStorage.clear())
afterEach(() => vi.restoreAllMocks())

test('a device keeps its secret keys sealed, each account its own', async () => {
  await writeDeviceMeta('ada', identity)
  const stored = localStorage.getItem(metaKey('ada'))!
  expect(stored).toContain('dev_1')
  expect(stored).not.toMatch(/c2VjcmV0|aGlkZGVu/)
  expect(await readDeviceMeta('ada')).toEqual(identity)

  // The record is whole but was sealed under another account id, so its secrets don't open and
  // reading gives null.
  localStorage.setItem(metaKey('eve'), stored)
  expect(await readDeviceMeta('eve')).toBeNull()
  expect(await readDeviceMeta('nobody')).toBeNull()
})

test('what an earlier version stored in the clear is sealed when it is read', async () => {
  localStorage.setItem(metaKey('ada'), JSON.stringify(identity))
  expect(await readDeviceMeta('ada')).toEqual(identity)
  expect(localStorage.getItem(metaKey('ada'))).not.toContain('c2VjcmV0')
})

test('a device is not taken for a new one because its key cannot be read now', async () => {
  await writeDeviceMeta('ada', identity)
  const stored = localStorage.getItem(metaKey('ada'))
  // Without the database there is no sealing key, which must reject instead of looking like an
  // absent device.
  vi.spyOn(indexedDB, 'open').mockImplementation(() => {
    throw new DOMException('Blocked.', 'UnknownError')
  })
  await expect(readDeviceMeta('ada')).rejects.toThrow('Blocked.')
  // The key is fetched before localStorage is touched, so the old entry stays.
  await expect(writeDeviceMeta('ada', { ...identity, deviceId: 'dev_2' })).rejects.toThrow('Blocked.')
  expect(localStorage.getItem(metaKey('ada'))).toBe(stored)
})

test('a ledger outlives the page, or at least lasts as long where nothing is stored', () => {
  const { accountId, ...keys } = { accountId: 'ada', kemPublicKeyB64: 'a2Vt', sigPublicKeyB64: 'c2ln' }
  const device = { accountId, deviceId: 'dev_1', name: 'Mine', platform: 'web', status: 'active', ...keys } as const
  const ledger = { ...loadLocalKeyLedger('ada'), devices: [device] }
  saveLocalKeyLedger('ada', ledger)
  expect(loadLocalKeyLedger('ada')).toEqual(ledger)
  expect(loadLocalKeyLedger('eve').devices).toEqual([])
  // Lacks epochs and bundles, so it doesn't decode and the copy in memory is used.
  localStorage.setItem('vx.e2ee.local_ledger.v1:ada', '{"devices":[]}')
  expect(loadLocalKeyLedger('ada')).toEqual(ledger)
})
