const DATABASE = 'vantrel_device_keys'
const STORE = 'keys'
const NAME = 'device-storage'

/**
 * The key that seals what this browser keeps of the person's secrets. It is made on first use and never leaves the
 * browser, which only lends it. Rejects when it can't be had.
 */
export async function deviceStorageKey(): Promise<CryptoKey> {
  const database = await openDatabase()
  try {
    const known = await inStore(database, (store) => store.get(NAME))
    if (known) return known
    const made = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt'])
    // Another window may have made one meanwhile: the first stays.
    await inStore(database, (store) => store.add(made, NAME)).catch(() => {})
    return await inStore(database, (store) => store.get(NAME))
  } finally {
    database.close()
  }
}

function openDatabase(): Promise<IDBDatabase> {
  const request = indexedDB.open(DATABASE, 1)
  request.onupgradeneeded = () => request.result.createObjectStore(STORE)
  return settled(request)
}

const inStore = <Result>(database: IDBDatabase, ask: (store: IDBObjectStore) => IDBRequest<Result>) =>
  settled(ask(database.transaction(STORE, 'readwrite').objectStore(STORE)))

function settled<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })
}
