/*
 * Drives the world store by saving, loading and listing, against the browser's database, its
 * simple storage and a small host made of two maps. Before a test the database is deleted, and
 * afterwards globals, spies and simple storage are put back, so no world passes from one test to
 * the next. Tests with a host change its limit or its files between calls, to make it refuse a
 * world or hold another state than the page knows.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createWorldState } from '../world/create-world.ts'
import type { WorldSnapshot } from '../world/model.ts'
import { worldStateToSnapshot } from '../world/snapshot.ts'
import { loadOrCreateGuestIdentity } from './guest-identity.ts'
import {
  hurrySavingWorlds,
  listLocalWorlds,
  loadLastLocalWorld,
  loadLocalWorld,
  saveLocalWorld,
} from './world-store.ts'

/**
 * The tests start empty only as long as the store opens its database under this same name.
 */
const DATABASE = 'vantrel_worldwright_worlds_v1'
const deleted = () =>
  new Promise((resolve) => {
    // This succeeds even if there is no such database, but waits while a connection to it is open.
    indexedDB.deleteDatabase(DATABASE).onsuccess = resolve
  })

beforeEach(async () => {
  // Some tests cause failures on purpose, and their warnings would fill the output.
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  await deleted()
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  localStorage.clear()
})

function world(worldId: string, name = worldId): WorldSnapshot {
  const owner = { ownerActorId: 'ada', ownerName: 'Ada', inviteCode: 'CODE' }
  return worldStateToSnapshot(createWorldState({ worldId, name, seed: 'MARS-42', ...owner }))
}
const names = async () => (await listLocalWorlds()).map(({ snapshot }) => snapshot.manifest.name)

/** The desktop program's folder of worlds. */
function startHost(limit = Number.POSITIVE_INFINITY) {
  const [files, meta] = [new Map<string, string>(), new Map<string, string>()]
  // Tests get this very object: a new limit holds from the next check on, and asked also lists the
  // writes that were refused.
  const host = { files, limit, asked: [] as string[] }
  const storage = {
    readWorld: async (worldId: string) => files.get(worldId) ?? null,
    async writeWorld(worldId: string, json: string) {
      host.asked.push(json)
      // The pause keeps a write running long enough for later saves to arrive behind it. The
      // request is noted before it, so a test can see it without waiting.
      await new Promise((resolve) => setTimeout(resolve, 5))
      if (json.length > host.limit) throw new Error('World exceeds the size limit.')
      files.set(worldId, json)
    },
    listWorldIds: async () => [...files.keys()],
    deleteWorld: async (worldId: string) => files.delete(worldId),
    readMeta: async (key: string) => meta.get(key) ?? null,
    writeMeta: async (key: string, value: string) => void meta.set(key, value),
  }
  vi.stubGlobal('__VANTREL_WORLDWRIGHT_HOST__', { storage })
  return host
}

it.each(['database', 'simple storage', 'host'])("keeps worlds in the browser's %s", async (place) => {
  if (place === 'host') startHost()
  if (place === 'simple storage') vi.stubGlobal('indexedDB', undefined)
  expect([await loadLastLocalWorld(), await listLocalWorlds(), await loadLocalWorld('a')]).toEqual([null, [], null])
  // The clock is set by hand, because real saves could fall in the same millisecond and leave the
  // order open. The worlds are saved at 0, 1 and 2, then "a" again at 9, so the newest first gives
  // a, c, b.
  const now = vi.spyOn(Date, 'now')
  for (const [time, worldId] of ['a', 'b', 'c'].entries()) {
    now.mockReturnValue(time)
    await saveLocalWorld(world(worldId))
  }
  now.mockReturnValue(9)
  await saveLocalWorld(world('a', 'A again'))
  expect(await names()).toEqual(['A again', 'c', 'b'])
  expect((await loadLastLocalWorld())?.manifest.name).toBe('A again')
  expect(await loadLocalWorld('b')).toEqual(world('b'))
})

it('writes only the newest state while a key is held down', async () => {
  const host = startHost()
  // State 0 is written at once, and the 29 others replace one another while they wait. The host is
  // therefore asked twice, for state 0 and state 29.
  await Promise.all(Array.from({ length: 30 }, (_, index) => saveLocalWorld(world('a', `state ${index}`))))
  expect([host.asked.length, await names()]).toEqual([2, ['state 29']])
})

// Nothing is awaited here: a closing page may get no further turn, so both writes have to reach
// the host within these calls. "two" is missing because "three" took its place in waiting.
it('hands over the newest state while the page closes', () => {
  const host = startHost()
  for (const name of ['one', 'two', 'three']) void saveLocalWorld(world('a', name))
  hurrySavingWorlds()
  expect(host.asked.map((json) => JSON.parse(json).snapshot.manifest.name)).toEqual(['one', 'three'])
})

it('keeps a world that the host refuses, and never shows its older file', async () => {
  const host = startHost()
  await saveLocalWorld(world('a', 'old'))
  await saveLocalWorld(world('b'))
  // Any world is longer than 10 characters, so the host refuses the next save while its file still
  // says "old".
  host.limit = 10
  // This promise has to be fulfilled although the host throws; a rejection would fail the test.
  await saveLocalWorld(world('a', 'new'))
  expect((await names()).toSorted()).toEqual(['b', 'new'])
  expect([(await loadLocalWorld('a'))?.manifest.name, (await loadLastLocalWorld())?.manifest.name]).toEqual([
    'new',
    'new',
  ])

  // Once the host takes the world again, its file must be enough by itself. Deleting the database
  // proves that the answer doesn't come from there.
  host.limit = Number.POSITIVE_INFINITY
  await saveLocalWorld(world('a', 'newest'))
  await deleted() // nothing is left there
  expect((await loadLocalWorld('a'))?.manifest.name).toBe('newest')
})

it('keeps what is built in two worlds at once while the disk is full, and the newest state afterwards', async () => {
  const host = startHost()
  for (const worldId of ['a', 'b']) await saveLocalWorld(world(worldId, 'old'))
  host.limit = 10
  // Now the database fails as well as the host, and both worlds must still be found in their new
  // state.
  const full = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('The disk is full.', 'QuotaExceededError')
  })
  await Promise.all(['a', 'b'].map((worldId) => saveLocalWorld(world(worldId, `new ${worldId}`))))
  expect((await names()).toSorted()).toEqual(['new a', 'new b'])

  // There is room again, and the page closes before it has heard that the host took the world.
  full.mockRestore()
  // The time lies one millisecond ahead, so this record is newer than the state kept for "a" and
  // has to win. For "b" the host has nothing but the old file, so the kept state stays.
  const record = { worldId: 'a', updatedAtMs: Date.now() + 1, snapshot: world('a', 'newest') }
  host.files.set('a', JSON.stringify(record))
  expect([(await loadLocalWorld('a'))?.manifest.name, await names()]).toEqual(['newest', ['newest', 'new b']])
})

it('opens a world as it was left, though its last states are still being written', async () => {
  startHost()
  await saveLocalWorld(world('a', 'old'))
  const saved = Promise.all(['one', 'two', 'three'].map((name) => saveLocalWorld(world('a', name))))
  // "three" is still waiting behind the write of "one", so storage can't have it yet; the answer
  // has to come from what is unwritten.
  expect((await loadLocalWorld('a'))?.manifest.name).toBe('three')
  // Otherwise the writes would run on into the next test.
  await saved
})

it('passes over worlds that cannot be read', async () => {
  const { files } = startHost()
  await saveLocalWorld(world('a'))
  await saveLocalWorld(world('b'))
  // "b" is a record with an empty world and "c" no JSON at all. "d" is a bare snapshot without the
  // record around it, and it still counts as a world.
  files
    .set('b', '{"snapshot":{}}')
    .set('c', 'no JSON')
    .set('d', JSON.stringify(world('d')))
  expect(await names()).toEqual(['d', 'a'])
  expect((await loadLastLocalWorld())?.manifest.name).toBe('d')
})

it('remembers who the player is', async () => {
  const ada = await loadOrCreateGuestIdentity(' Ada ')
  expect(ada.pubKey).toMatch(/^ed25519:[0-9a-f]{64}$/)
  // The first 8 characters are "ed25519:", so 8 to 20 are the first 12 digits of the key.
  expect(ada).toMatchObject({ actorId: `guest_${ada.pubKey.slice(8, 20)}`, displayName: 'Ada' })
  // Without a name the stored identity comes back unchanged, key and time included.
  expect(await loadOrCreateGuestIdentity()).toEqual(ada)
  expect((await loadOrCreateGuestIdentity('x'.repeat(40))).displayName).toHaveLength(28)
})
