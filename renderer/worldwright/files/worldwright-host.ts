/** What the desktop program gives the game's page. In a browser there is nothing of it. */
export interface WorldwrightHost {
  readonly shareInvite?: (invite: { title?: string; text?: string; url?: string }) => Promise<unknown>
  readonly exportWorldZip?: (filename: string, bytes: Uint8Array) => Promise<unknown>
  /** Null when nothing was chosen. */
  readonly importWorldZip?: () => Promise<{ filename: string; bytes: Uint8Array<ArrayBuffer> } | null>
  readonly storage?: Partial<HostWorldStorage>
}

/** Worlds as files. Each request may be refused. */
export interface HostWorldStorage {
  readonly readWorld: (worldId: string) => Promise<string | null>
  readonly writeWorld: (worldId: string, json: string) => Promise<void>
  readonly listWorldIds: () => Promise<string[]>
  readonly deleteWorld: (worldId: string) => Promise<boolean>
  readonly readMeta?: (key: string) => Promise<string | null>
  readonly writeMeta?: (key: string, value: string) => Promise<void>
}

export function getWorldwrightHost(): WorldwrightHost | undefined {
  const { __VANTREL_WORLDWRIGHT_HOST__: host } = globalThis as { __VANTREL_WORLDWRIGHT_HOST__?: WorldwrightHost }
  return typeof host === 'object' && host !== null ? host : undefined
}

export function getHostWorldStorage(): HostWorldStorage | undefined {
  const { readWorld, writeWorld, listWorldIds, deleteWorld, ...more } = getWorldwrightHost()?.storage ?? {}
  if (!readWorld || !writeWorld || !listWorldIds || !deleteWorld) return undefined
  return { ...more, readWorld, writeWorld, listWorldIds, deleteWorld }
}

/** An archive that the person chooses; null when they don't, and without a host. */
export async function importWorldZipViaHost() {
  const chosen = await getWorldwrightHost()?.importWorldZip?.()
  return chosen ? { bytes: chosen.bytes, filename: chosen.filename || 'world.gxworld.zip' } : null
}
