import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { deviceStorageKey } from '../../e2ee/devices/device-storage-key.ts'
import { openWebLocalRecord, sealWebLocalRecord } from '../../e2ee/devices/web-local-record.ts'

const DATABASE = 'vantrel_sync_cache_v1'
const STORE = 'kv'
const BY_ACCOUNT = 'by_account'

export interface StoredRecord {
  readonly key: string
  readonly accountId: string
  readonly kind: string
  readonly value: unknown
  readonly updatedAtMs: number
}

/**
 * Records of this browser, each sealed under the key that never leaves it. Where there is no database or no key, they are in
 * memory only. Nothing here fails.
 */
export class SealedStore {
  /** What isn't stored, or not yet. */
  readonly #memory = new Map<string, StoredRecord>()
  #opening: Promise<Place | null> | null = null

  /** Of those of a kind that can't be stored, the newest stay. */
  async put(record: StoredRecord, { mostUnstored = Number.POSITIVE_INFINITY } = {}): Promise<void> {
    this.#memory.set(record.key, record)
    await this.#attempt(async ({ database, key }) => {
      const value = await sealWebLocalRecord(key, DATABASE, record.key, JSON.stringify(record.value))
      await changed(database, (store) => store.put({ ...record, value }))
      // A newer one may have come meanwhile.
      if (this.#memory.get(record.key) === record) this.#memory.delete(record.key)
    })
    const unstored = [...this.#memory.values()].filter(({ kind }) => kind === record.kind)
    for (const { key } of unstored.slice(0, Math.max(0, unstored.length - mostUnstored))) this.#memory.delete(key)
  }

  /** Several at once: on the disk is all of it or nothing. */
  async change(come: readonly StoredRecord[], gone: readonly string[]): Promise<void> {
    for (const key of gone) this.#memory.delete(key)
    for (const record of come) this.#memory.set(record.key, record)
    await this.#attempt(async ({ database, key }) => {
      const sealed = await Promise.all(
        come.map(async (record) => ({
          ...record,
          value: await sealWebLocalRecord(key, DATABASE, record.key, JSON.stringify(record.value)),
        })),
      )
      await changed(database, (store) => {
        for (const key of gone) store.delete(key)
        for (const record of sealed) store.put(record)
      })
      for (const record of come) if (this.#memory.get(record.key) === record) this.#memory.delete(record.key)
    })
  }

  /** Those that begin so, without opening anything. */
  async keys(prefix: string): Promise<readonly string[]> {
    const stored = await this.#attempt(({ database }) =>
      asked(database, (store) => store.getAllKeys(startingWith(prefix))),
    )
    const unstored = [...this.#memory.keys()].filter((key) => key.startsWith(prefix))
    return [...new Set([...(stored ?? []).map(String), ...unstored])]
  }

  /** Undefined when there is none that can be read. */
  async get(key: string): Promise<unknown> {
    const known = this.#memory.get(key)
    if (known) return known.value
    return this.#attempt(async (place) => {
      const stored: StoredRecord | undefined = await asked(place.database, (store) => store.get(key))
      return stored && (await opened(place.key, stored))
    })
  }

  /** True also when nobody can say. */
  async has(key: string): Promise<boolean> {
    if (this.#memory.has(key)) return true
    const count = await this.#attempt(({ database }) => asked(database, (store) => store.count(key)))
    return count !== 0
  }

  /** Those whose keys begin so, in their order. */
  async list(prefix: string): Promise<readonly unknown[]> {
    const stored = await this.#attempt(async ({ database, key }) => {
      const found: StoredRecord[] = await asked(database, (store) => store.getAll(startingWith(prefix)))
      return Promise.all(found.filter((record) => !this.#memory.has(record.key)).map((record) => opened(key, record)))
    })
    const unstored = [...this.#memory.values()].filter(({ key }) => key.startsWith(prefix)).map(({ value }) => value)
    return [...(stored ?? []), ...unstored].filter((value) => value !== undefined)
  }

  async delete(key: string): Promise<void> {
    this.#memory.delete(key)
    await this.#attempt(({ database }) => changed(database, (store) => store.delete(key)))
  }

  /** Deletes an account's records whose keys begin in one of these ways. */
  async deleteAll(accountId: string, prefixes: readonly string[]): Promise<void> {
    const isGone = (key: string) => prefixes.some((prefix) => key.startsWith(prefix))
    for (const key of this.#memory.keys()) if (isGone(key)) this.#memory.delete(key)
    await this.#attempt(({ database }) =>
      changed(database, (store) => {
        const walk = store.index(BY_ACCOUNT).openKeyCursor(accountId)
        walk.onsuccess = () => {
          const cursor = walk.result
          if (!cursor) return
          if (isGone(String(cursor.primaryKey))) store.delete(cursor.primaryKey)
          cursor.continue()
        }
      }),
    )
  }

  /** Undefined when it can't be done on the disk. */
  async #attempt<Result>(work: (place: Place) => Promise<Result>): Promise<Result | undefined> {
    this.#opening ??= openPlace()
    const place = await this.#opening
    if (!place) {
      // The next one tries again.
      this.#opening = null
      return undefined
    }
    try {
      return await work(place)
    } catch (error) {
      logNonFatalError('page/cloud', error, 'local-cache')
      return undefined
    }
  }
}

const startingWith = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`)

interface Place {
  readonly database: IDBDatabase
  readonly key: CryptoKey
}

async function openPlace(): Promise<Place | null> {
  if (!globalThis.indexedDB) return null
  try {
    const [database, key] = await Promise.all([openDatabase(), deviceStorageKey()])
    return { database, key }
  } catch (error) {
    logNonFatalError('page/cloud', error, 'open-local-cache')
    return null
  }
}

function openDatabase(): Promise<IDBDatabase> {
  const request = indexedDB.open(DATABASE, 1)
  request.onupgradeneeded = () =>
    request.result.createObjectStore(STORE, { keyPath: 'key' }).createIndex(BY_ACCOUNT, 'accountId')
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
    request.onblocked = () => reject(new Error('The database is in use.'))
  })
}

/** Undefined when it doesn't open: it was sealed under a key that is gone. */
async function opened(key: CryptoKey, { key: name, value }: StoredRecord): Promise<unknown> {
  try {
    return JSON.parse(await openWebLocalRecord(key, DATABASE, name, String(value)))
  } catch {
    return undefined
  }
}

function asked<Result>(database: IDBDatabase, ask: (store: IDBObjectStore) => IDBRequest<Result>): Promise<Result> {
  const request = ask(database.transaction(STORE).objectStore(STORE))
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })
}

/** Done when the change is on the disk. */
function changed(database: IDBDatabase, change: (store: IDBObjectStore) => void): Promise<void> {
  const transaction = database.transaction(STORE, 'readwrite')
  change(transaction.objectStore(STORE))
  return new Promise((resolve, reject) => {
    transaction.oncomplete = () => resolve()
    transaction.onerror = () => reject(transaction.error)
    transaction.onabort = () => reject(transaction.error)
  })
}
