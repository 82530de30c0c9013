/*
 * Gives the world builder's page its requests to the main process, each over a channel of its own.
 * Worlds and their metadata pass as text, and zip files as base64 within plain objects. Bytes are
 * therefore encoded on export and decoded on import, and the page itself deals in `Uint8Array` on
 * export.
 */
import { DesktopIpcChannels as channels } from '#shared/ipc/channels.ts'
import { base64Decode, base64Encode } from '#shared/text/base64.ts'
import type { ShellPort } from './shell-port.ts'

interface ImportReply {
  ok: boolean
  filename?: string
  bytesBase64?: string
}

/** `__VANTREL_WORLDWRIGHT_HOST__`: worlds on disk, invites and windows for the world builder's page. */
export function createWorldwrightHost(port: ShellPort) {
  return {
    platform: 'desktop',
    protocolVersion: 2,
    openWindow: (request?: { url?: string; worldId?: string; inviteCode?: string }) =>
      port.invoke(channels.WORLDWRIGHT_OPEN, request),
    shareInvite: (invite: { title?: string; text?: string; url?: string }) =>
      port.invoke(channels.WORLDWRIGHT_SHARE_INVITE, invite),
    exportWorldZip: (filename: string, bytes: Uint8Array) =>
      port.invoke(channels.WORLDWRIGHT_EXPORT_ZIP, { filename, bytesBase64: base64Encode(bytes) }),
    /** Null when nothing was chosen, and when it couldn't be read. */
    async importWorldZip() {
      const { ok, filename, bytesBase64 } = await port.invoke<ImportReply>(channels.WORLDWRIGHT_IMPORT_ZIP)
      // Without `ok` or with empty content the result is null. A missing or empty name is
      // replaced, so the page has a name for every import that succeeds.
      return ok && bytesBase64 ? { filename: filename || 'world.gxworld.zip', bytes: base64Decode(bytesBase64) } : null
    },
    storage: {
      readWorld: (worldId: string) => port.invoke<string | null>(channels.WORLDWRIGHT_STORAGE_READ, worldId),
      // Waits for the write but drops the reply: the page learns when it's done, and a failure
      // still rejects the promise.
      async writeWorld(worldId: string, json: string) {
        await port.invoke(channels.WORLDWRIGHT_STORAGE_WRITE, { worldId, json })
      },
      listWorldIds: () => port.invoke<string[]>(channels.WORLDWRIGHT_STORAGE_LIST),
      deleteWorld: (worldId: string) => port.invoke<boolean>(channels.WORLDWRIGHT_STORAGE_DELETE, worldId),
      readMeta: (key: string) => port.invoke<string | null>(channels.WORLDWRIGHT_STORAGE_READ_META, key),
      async writeMeta(key: string, value: string) {
        await port.invoke(channels.WORLDWRIGHT_STORAGE_WRITE_META, { key, value })
      },
    },
  }
}
