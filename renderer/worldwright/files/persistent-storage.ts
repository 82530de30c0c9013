import { reportWorldwrightNonFatal } from './non-fatal.ts'

export interface StorageProtection {
  readonly supported: boolean
  /** The browser won't clear the page's storage by itself. */
  readonly persisted: boolean
  readonly quotaBytes?: number
  readonly usageBytes?: number
}

/** Asks the browser to keep the page's worlds when it needs room. */
export async function requestPersistentStorage(): Promise<StorageProtection> {
  const manager = globalThis.navigator?.storage
  if (!manager) return { supported: false, persisted: false }
  try {
    const persisted = (await manager.persisted?.()) || (await manager.persist())
    const estimate = await manager.estimate?.().catch((error: unknown) => {
      reportWorldwrightNonFatal('worldwright/backup-storage', error, 'storage-estimate')
      return undefined
    })
    return { supported: true, persisted, quotaBytes: estimate?.quota, usageBytes: estimate?.usage }
  } catch {
    return { supported: false, persisted: false }
  }
}
