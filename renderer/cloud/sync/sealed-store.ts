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

/** A record that is to go. */
type Gone = Pick<StoredRecord, 'key' | 'updatedAtMs'>
type Change = StoredRecord | Gone

const isRecord = (change: Change): change is StoredRecord => 'value' in change

/** Sealing a large file again and again would hold the page up. */
const TRY_AGAIN_MS = 10_000

/**
 * Records of this browser, each sealed under the key that never leaves it. Where there is no database, no key or no room, they
 * are in memory only, until something can be stored again. Nothing here fails.
 */
export class SealedStore {
  /** What isn't on the disk, or not yet. */
  readonly #unstored = new Map<string, Change>()
  /** Of these, what has found no room. */
  readonly #left = new WeakSet<Change>()
  #triesLeftAt = 0
  #opening: Promise<Place | null> | null = null

  /** Of those of a kind that can't be stored, the newest stay. */
  async put(record: StoredRecord, { mostUnstored = Number.POSITIVE_INFINITY } = {}): Promise<void> {
    await this.change([record], [])
    const unstored = this.#unstoredRecords('').filter(({ kind }) => kind === record.kind)
    for (const { key } of unstored.slice(0, Math.max(0, unstored.length - mostUnstored))) this.#unstored.delete(key)
  }

  /** Several at once: on the disk is all of it or nothing. */
  async change(come: readonly StoredRecord[], gone: readonly string[]): Promise<void> {
    const updatedAtMs = Date.now()
    const changes = [...gone.map((key) => ({ key, updatedAtMs })), ...come]
    for (const change of changes) this.#unstored.set(change.key, change)
    if (await this.#store(changes, apply)) await this.#storeLeft()
  }

  delete(key: string): Promise<void> {
    return this.change([], [key])
  }

  /** There is room again. Each goes by itself: one that is too large doesn't hold up the others. */
  async #storeLeft() {
    if (Date.now() < this.#triesLeftAt) return
    const left = [...this.#unstored.values()].filter((change) => this.#left.has(change))
    for (const change of left) {
      const isNewest = this.#unstored.get(change.key) === change
      if (isNewest && !(await this.#store([change], applyUnlessOlder))) this.#triesLeftAt = Date.now() + TRY_AGAIN_MS
    }
  }

  async #store(changes: readonly Change[], write: typeof apply): Promise<boolean> {
    const isStored = await this.#attempt(async ({ database, key }) => {
      const sealed = await Promise.all(changes.map((change) => (isRecord(change) ? seal(key, change) : change)))
      await changed(database, (store) => {
        for (const change of sealed) write(store, change)
      })
      return true
    })
    for (const change of changes) {
      // A newer one may have come meanwhile.
      if (this.#unstored.get(change.key) !== change) continue
      if (isStored) this.#unstored.delete(change.key)
      else this.#left.add(change)
    }
    return isStored === true
  }

  /** Those that begin so, without opening anything. */
  async keys(prefix: string): Promise<readonly string[]> {
    const stored = await this.#attempt(({ database }) =>
      asked(database, (store) => store.getAllKeys(startingWith(prefix))),
    )
    const isStored = (key: string) => !this.#unstored.has(key)
    return [...(stored ?? []).map(String).filter(isStored), ...this.#unstoredRecords(prefix).map(({ key }) => key)]
  }

  /** Undefined when there is none that can be read. */
  async get(key: string): Promise<unknown> {
    const known = this.#unstored.get(key)
    if (known) return isRecord(known) ? known.value : undefined
    return this.#attempt(async (place) => {
      const stored: StoredRecord | undefined = await asked(place.database, (store) => store.get(key))
      return stored && (await opened(place.key, stored))
    })
  }

  /** True also when nobody can say. */
  async has(key: string): Promise<boolean> {
    const known = this.#unstored.get(key)
    if (known) return isRecord(known)
    const count = await this.#attempt(({ database }) => asked(database, (store) => store.count(key)))
    return count !== 0
  }

  /** Those whose keys begin so, in their order. */
  async list(prefix: string): Promise<readonly unknown[]> {
    const stored = await this.#attempt(async ({ database, key }) => {
      const found: StoredRecord[] = await asked(database, (store) => store.getAll(startingWith(prefix)))
      return Promise.all(found.filter((record) => !this.#unstored.has(record.key)).map((record) => opened(key, record)))
    })
    const unstored = this.#unstoredRecords(prefix).map(({ value }) => value)
    return [...(stored ?? []), ...unstored].filter((value) => value !== undefined)
  }

  #unstoredRecords(prefix: string): readonly StoredRecord[] {
    return [...this.#unstored.values()].filter(isRecord).filter(({ key }) => key.startsWith(prefix))
  }

  /** Deletes an account's records whose keys begin in one of these ways. */
  async deleteAll(accountId: string, prefixes: readonly string[]): Promise<void> {
    const isGone = (key: string) => prefixes.some((prefix) => key.startsWith(prefix))
    for (const key of this.#unstored.keys()) if (isGone(key)) this.#unstored.delete(key)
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
    this.#opening ??= openPlace(() => {
      this.#opening = null
    })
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

/** A full disk makes the browser close the database by itself. */
async function openPlace(onClose: () => void): Promise<Place | null> {
  if (!globalThis.indexedDB) return null
  try {
    const [database, key] = await Promise.all([openDatabase(), deviceStorageKey()])
    database.onclose = onClose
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

const seal = async (key: CryptoKey, record: StoredRecord): Promise<StoredRecord> => ({
  ...record,
  value: await sealWebLocalRecord(key, DATABASE, record.key, JSON.stringify(record.value)),
})

/** Undefined when it doesn't open: it was sealed under a key that is gone. */
async function opened(key: CryptoKey, { key: name, value }: StoredRecord): Promise<unknown> {
  try {
    return JSON.parse(await openWebLocalRecord(key, DATABASE, name, String(value)))
  } catch {
    return undefined
  }
}

function apply(store: IDBObjectStore, change: Change): void {
  if (isRecord(change)) store.put(change)
  else store.delete(change.key)
}

/** Another window may have stored a newer one. */
function applyUnlessOlder(store: IDBObjectStore, change: Change): void {
  const stored: IDBRequest<StoredRecord | undefined> = store.get(change.key)
  stored.onsuccess = () => {
    if (!stored.result || stored.result.updatedAtMs <= change.updatedAtMs) apply(store, change)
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
