import { listOf, recordOf, textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { migrateWorldSnapshot } from '../world/migration.ts'
import type { WorldSnapshot } from '../world/model.ts'
import { inStore, localKeys, readLocal, writeLocal } from './browser-database.ts'
import { newestOnly } from './newest-only.ts'
import { reportWorldwrightNonFatal } from './non-fatal.ts'
import { getHostWorldStorage, type HostWorldStorage } from './worldwright-host.ts'

/**
 * The worlds of this device. They are files where the desktop program holds the page; else an embedding page may keep
 * them, and the browser's database does otherwise.
 */
export interface StoredWorldRecord {
  readonly worldId: string
  readonly updatedAtMs: number
  readonly snapshot: WorldSnapshot
}

const worlds = newestOnly(
  (snapshot: WorldSnapshot) => snapshot.manifest.worldId,
  (snapshot) => write({ worldId: snapshot.manifest.worldId, updatedAtMs: Date.now(), snapshot }),
)
/** Saves the world and makes it the last one. While a world is being written, only its newest state waits. */
export async function saveLocalWorld(snapshot: WorldSnapshot): Promise<void> {
  await worlds.save(snapshot)
  otherPages?.postMessage(snapshot.manifest.worldId)
}

let otherPages: BroadcastChannel | undefined
/** Tells which worlds other pages of this browser save, and tells them of this one's. */
export function onSavedElsewhere(listen: (worldId: string) => void): void {
  otherPages ??= new BroadcastChannel('worldwright/saved')
  otherPages.onmessage = ({ data }) => listen(String(data))
}

export const hurrySavingWorlds = worlds.hurry

/** Null when there is none. Rejected when it is there and can't be read. */
export async function loadLocalWorld(worldId: string): Promise<WorldSnapshot | null> {
  const unwritten = worlds.unwritten(worldId)
  if (unwritten) return unwritten
  const host = getHostWorldStorage()
  if (host) {
    try {
      const text = await host.readWorld(worldId)
      const file = text ? recordFrom(JSON.parse(text)) : null
      const isElsewhere = (await worldsRefusedByHost()).worldIds.includes(worldId)
      const other = isElsewhere ? await loadBelowHost(worldId) : null
      return newestFirst([file, other].filter((record) => record !== null))[0]?.snapshot ?? null
    } catch (error) {
      reportWorldwrightNonFatal(SCOPE, error, 'native-load-world-fallback')
    }
  }
  return (await loadBelowHost(worldId))?.snapshot ?? null
}

async function loadBelowHost(worldId: string): Promise<StoredWorldRecord | null> {
  const embedded = await embedder()?.loadWorld(worldId)
  const kept = embedded ? [embedded] : [await idbGet('worlds', worldId), readLocal(localKey('worlds', worldId))]
  return newestFirst(kept.filter(Boolean).map(recordFrom))[0] ?? null
}

/** The world that was saved last, else the newest one, else null. */
export async function loadLastLocalWorld(): Promise<WorldSnapshot | null> {
  const ids = [lastOfHost, () => embedder()?.getMeta(LAST_WORLD), () => readMeta(LAST_WORLD)]
  for (const read of ids) {
    try {
      const worldId = textOf(await read())
      const world = worldId ? await loadLocalWorld(worldId) : null
      if (world) return world
    } catch (error) {
      reportWorldwrightNonFatal(SCOPE, error, 'native-load-last-world-fallback')
    }
    if (getHostWorldStorage()) break // the others may know an older one
  }
  return (await listLocalWorlds())[0]?.snapshot ?? null
}

/** The next start opens this one. */
export async function noteLastWorld(worldId: string): Promise<void> {
  const host = getHostWorldStorage()
  if (!host) return (await embedder()?.setMeta(LAST_WORLD, worldId)) ?? writeMeta(LAST_WORLD, worldId)
  const { worldIds } = await worldsRefusedByHost()
  if (worldIds.includes(worldId)) return noteRefused((ids) => ids, worldId)
  await host.writeMeta?.(LAST_WORLD, worldId)
  if (worldIds.length > 0) await noteRefused((ids) => ids, null)
}

/** Newest first. What can't be read is left out. */
export async function listLocalWorlds(): Promise<StoredWorldRecord[]> {
  const host = getHostWorldStorage()
  const below = async () => (await embedder()?.listWorlds()) ?? (await allWorlds())
  if (!host) return newestFirst(readable(await below()))
  try {
    const { worldIds: elsewhere } = await worldsRefusedByHost()
    const files = await readFiles(host)
    const others = elsewhere.length > 0 ? readable(await below()) : []
    return newestFirst([...files, ...others.filter(({ worldId }) => elsewhere.includes(worldId))])
  } catch (error) {
    reportWorldwrightNonFatal(SCOPE, error, 'native-list-worlds-fallback')
    return newestFirst(readable(await below()))
  }
}

/** A small value of the game, such as who the player is. */
export const readMeta = async (key: string) => recordOf(await idbGet('meta', key))?.value
export const writeMeta = (key: string, value: unknown) => idbPut('meta', { key, value }, key)

/** Places where an embedding page may keep worlds. */
interface WorldStorageObject {
  saveWorld(record: StoredWorldRecord): Promise<void>
  loadWorld(worldId: string): Promise<unknown>
  listWorlds(): Promise<unknown[]>
  getMeta(key: string): Promise<unknown>
  setMeta(key: string, value: unknown): Promise<void>
}

export const embedder = () =>
  (globalThis as { __VANTREL_WORLD_STORAGE__?: WorldStorageObject }).__VANTREL_WORLD_STORAGE__ || undefined

const SCOPE = 'worldwright/storage'
const LAST_WORLD = 'last_world_id'

async function write(record: StoredWorldRecord): Promise<void> {
  const { worldId } = record
  const host = getHostWorldStorage()
  if (host) {
    try {
      await host.writeWorld(worldId, JSON.stringify(record)) // first, since the page may be closing
      await host.writeMeta?.(LAST_WORLD, worldId)
      writeLocal(localKey('worlds', worldId), undefined)
      const { worldIds } = await worldsRefusedByHost()
      if (worldIds.length > 0) await noteRefused((ids) => without(ids, worldId), null)
      return
    } catch (error) {
      reportWorldwrightNonFatal(SCOPE, error, 'native-save-world-fallback')
    }
    await writeBelowHost(record)
    return noteRefused((ids) => [...without(ids, worldId), worldId], worldId)
  }
  await writeBelowHost(record)
}

async function writeBelowHost(record: StoredWorldRecord): Promise<void> {
  const storage = embedder()
  if (storage) {
    await storage.saveWorld(record)
    return storage.setMeta(LAST_WORLD, record.worldId)
  }
  await idbPut('worlds', record, record.worldId)
  await writeMeta(LAST_WORLD, record.worldId)
}

/**
 * A world that is too large for the host, or came when the disk was full, lies in the browser. The host may still have
 * an older state of it, or again a newer one, if the page was closed just then: the newest counts. `last` is set while
 * the newest world is such a one.
 */
const REFUSED = 'refused_by_host'

async function worldsRefusedByHost(): Promise<{ worldIds: string[]; last: string | null }> {
  const { worldIds, last } = recordOf(await readMeta(REFUSED)) ?? {}
  // On a full disk the database refuses the world, and this note as well.
  const refusedByBoth = localKeys(localKey('worlds')).map((key) => key.slice(localKey('worlds').length))
  return { worldIds: [...new Set([...listOf(worldIds, textOf), ...refusedByBoth])], last: textOf(last) ?? null }
}

let noted: Promise<void> = Promise.resolve()
/** One change after the other: two worlds may be refused at once. */
function noteRefused(change: (ids: readonly string[]) => readonly string[], last: string | null): Promise<void> {
  const note = async () => writeMeta(REFUSED, { worldIds: change((await worldsRefusedByHost()).worldIds), last })
  noted = noted.then(note, note)
  return noted
}

const without = (ids: readonly string[], id: string) => ids.filter((other) => other !== id)

async function lastOfHost() {
  const host = getHostWorldStorage()
  return host && ((await worldsRefusedByHost()).last ?? host.readMeta?.(LAST_WORLD))
}

async function readFiles(host: HostWorldStorage): Promise<StoredWorldRecord[]> {
  const records: StoredWorldRecord[] = []
  for (const worldId of await host.listWorldIds()) {
    const text = await host.readWorld(worldId)
    if (text) records.push(...readable([text], (json) => recordFrom(JSON.parse(json))))
  }
  return records
}

function readable<Stored>(
  stored: readonly Stored[],
  read: (stored: Stored) => StoredWorldRecord = recordFrom,
): StoredWorldRecord[] {
  return stored.flatMap((one) => {
    try {
      return [read(one)]
    } catch (error) {
      reportWorldwrightNonFatal(SCOPE, error, 'native-list-world-parse')
      return []
    }
  })
}

/** A file may hold a bare world, too. */
function recordFrom(stored: unknown): StoredWorldRecord {
  const record = recordOf(stored)
  const { snapshot } = migrateWorldSnapshot(record?.snapshot ?? stored)
  const updatedAtMs = record?.snapshot && typeof record.updatedAtMs === 'number' ? record.updatedAtMs : Date.now()
  return { worldId: snapshot.manifest.worldId, updatedAtMs, snapshot }
}

/** Of a world that lies in two places, the newest state counts. */
function newestFirst(records: readonly StoredWorldRecord[]): StoredWorldRecord[] {
  const sorted = records.toSorted((a, b) => b.updatedAtMs - a.updatedAtMs)
  return [...Map.groupBy(sorted, ({ worldId }) => worldId).values()].flatMap(([newest]) => newest ?? [])
}

// The browser's database, and its simple storage where that fails

type Store = 'worlds' | 'meta'
const database = { name: 'vantrel_worldwright_worlds_v1', stores: { worlds: 'worldId', meta: 'key' } }
const localKey = (store: Store, key = '') => `ww:${store}:${key}`

async function orLocal<Result>(what: string, step: Promise<Result>, local: () => Result): Promise<Result> {
  try {
    return await step
  } catch (error) {
    console.warn(`[worldwright] ${what} fallback: ${messageOf(error)}`)
    return local()
  }
}

const idbGet = (store: Store, key: string): Promise<unknown> =>
  orLocal(
    `idbGet(${store}, ${key})`,
    inStore<unknown>(database, store, 'readonly', (records) => records.get(key)),
    () => readLocal(localKey(store, key)),
  )

const idbPut = (store: Store, record: object, key: string): Promise<void> =>
  orLocal(
    `idbPut(${store}, ${key})`,
    inStore(database, store, 'readwrite', (records) => records.put(record)).then(() => {}),
    () => writeLocal(localKey(store, key), record),
  )

/** With those that the database has refused to write. */
async function allWorlds(): Promise<unknown[]> {
  const refused = localKeys(localKey('worlds')).map(readLocal)
  const inDatabase = inStore<unknown[]>(database, 'worlds', 'readonly', (records) => records.getAll())
  return [...refused, ...(await orLocal('idbGetAll(worlds)', inDatabase, () => []))]
}
