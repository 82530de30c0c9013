/*
 * Runs against a real IndexedDB to show when records reach the disk and when they wait in memory.
 * A new SealedStore holds nothing in memory, so what it reads is what another one has stored.
 */
import { expect, test, vi } from 'vitest'
import { cdp } from 'vitest/browser'
import { SealedStore } from './sealed-store.ts'

const browser = cdp() as unknown as { send(method: string, params: object): Promise<unknown> }

/** Call the result to make room again. */
function fillDisk() {
  const full = () => {
    throw new DOMException('The disk is full.', 'QuotaExceededError')
  }
  // Only writes fail, so what was stored before can still be read.
  const writes = (['put', 'delete'] as const).map((name) =>
    vi.spyOn(IDBObjectStore.prototype, name).mockImplementation(full),
  )
  return () => writes.forEach((write) => void write.mockRestore())
}

const put = (store: SealedStore, key: string, value: string, updatedAtMs = Date.now()) =>
  store.put({ key: `room:${key}`, accountId: 'ada', kind: 'draft', value, updatedAtMs })

test('what has found no room is stored once there is some, unless something newer is there', async () => {
  const store = new SealedStore()
  await put(store, 'sent', 'Sent meanwhile')
  await put(store, 'other', 'Mine')
  const makeRoom = fillDisk()
  await put(store, 'typed', 'Half')
  await put(store, 'typed', 'Half a thought')
  // Time 1 is older than the stored record, so the later retry leaves `Mine` in place.
  await put(store, 'other', 'Mine, changed', 1)
  await put(store, 'brief', 'Deleted again')
  await store.delete('room:brief')
  await store.delete('room:sent')
  expect((await store.keys('room:')).toSorted()).toEqual(['room:other', 'room:typed'])
  expect(await new SealedStore().list('room:')).toEqual(['Mine', 'Sent meanwhile'])

  makeRoom()
  // Only a write that succeeds sets off the retry, which also carries out the waiting deletion of
  // `sent`.
  await put(store, 'next', 'On')
  expect(await new SealedStore().list('room:')).toEqual(['On', 'Mine', 'Half a thought'])
})

test('a database that the browser has closed is opened again', async () => {
  const store = new SealedStore()
  await put(store, 'a', 'One')
  await browser.send('Storage.clearDataForOrigin', { origin: location.origin, storageTypes: 'indexeddb' })
  // Puts made before the close is noticed may fail, hence the repeated tries.
  await expect
    .poll(async () => {
      await put(store, 'b', 'Two')
      return new SealedStore().get('room:b')
    })
    .toBe('Two')
})
