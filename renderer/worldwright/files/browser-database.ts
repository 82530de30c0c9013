import { Data } from 'effect'

/** A database of the page, and its stores with the field that is their key. */
export interface DatabaseShape {
  readonly name: string
  readonly stores: Readonly<Record<string, string>>
}

export class WorldwrightStorageError extends Data.TaggedError('WorldwrightStorageError')<{
  readonly message: string
  readonly cause: unknown
}> {}

/** One request in a transaction and a connection of its own. It has happened when the promise is fulfilled. */
export async function inStore<Result>(
  database: DatabaseShape,
  store: string,
  mode: IDBTransactionMode,
  ask: (store: IDBObjectStore) => Pick<IDBRequest<Result>, 'result'>,
): Promise<Result> {
  const connection = await open(database)
  try {
    return await new Promise<Result>((resolve, reject) => {
      const transaction = connection.transaction(store, mode)
      const request = ask(transaction.objectStore(store))
      transaction.oncomplete = () => resolve(request.result)
      transaction.onerror = () => reject(failure(transaction.error, `IndexedDB ${store} error`))
      transaction.onabort = () => reject(failure(transaction.error, 'IndexedDB transaction aborted'))
    })
  } finally {
    connection.close()
  }
}

function open({ name, stores }: DatabaseShape): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    if (!globalThis.indexedDB) return reject(failure(undefined, 'IndexedDB unavailable'))
    const request = indexedDB.open(name, 1)
    request.onupgradeneeded = () => {
      for (const [store, keyPath] of Object.entries(stores)) {
        if (!request.result.objectStoreNames.contains(store)) request.result.createObjectStore(store, { keyPath })
      }
    }
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(failure(request.error, 'IndexedDB open error'))
  })
}

const failure = (cause: unknown, step: string) =>
  new WorldwrightStorageError({ cause, message: cause instanceof Error ? cause.message : step })

/** What stands under a key of the page's simple storage, which serves where the database doesn't. */
export function readLocal(key: string): unknown {
  const text = globalThis.localStorage?.getItem(key)
  return text ? JSON.parse(text) : undefined
}

/** Nothing to write removes the key. */
export function writeLocal(key: string, value: unknown): void {
  if (value === undefined) globalThis.localStorage?.removeItem(key)
  else globalThis.localStorage?.setItem(key, JSON.stringify(value))
}

export function localKeys(prefix: string): string[] {
  return Object.keys(globalThis.localStorage ?? {}).filter((key) => key.startsWith(prefix))
}
