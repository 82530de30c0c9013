/*
 * Connects the channels of the game's page to the window, the invites, the archives and the stored
 * worlds. Every request first passes the sender check; then its payload, which may have any shape,
 * is taken apart into texts and handed on. Bad export payloads come back as an answer with an
 * error, while bad write payloads throw.
 */
import type { IpcEvent, ShellWindow } from '#platform/shell/types.ts'
import { DesktopIpcChannels as channels, type DesktopIpcChannel } from '#shared/ipc/channels.ts'
import { recordOf, textOf } from '#shared/json/fields.ts'
import { desktopShell } from '../base/shell.ts'
import { isTrustedIpcSender } from '../host/ipc/trusted-sender.ts'
import { openWorldwrightWindow, PROTOCOL_VERSION } from './game-window.ts'
import { shareInvite } from './share-invite.ts'
import { exportWorldZip, importWorldZip } from './world-archives.ts'
import { WorldFiles } from './world-files.ts'

type Answer = (payload: unknown, window: ShellWindow | null) => unknown

/** Answers what the game's page asks of the main process. */
export function registerWorldwrightIpc(): void {
  // All channels share one `WorldFiles`, and with it one folder.
  for (const [channel, answer] of Object.entries(answersOf(new WorldFiles()))) {
    desktopShell.ipc.handle(channel, (event, payload) => {
      // Comes before the payload is looked at, so an unknown sender reaches no answer.
      if (!isTrustedIpcSender(event)) throw new Error('Untrusted sender.')
      return answer(payload, windowOf(event))
    })
  }
}

/**
 * Null if the sender is the page of no open window. The archive functions accept that as their
 * parent.
 */
const windowOf = ({ sender }: IpcEvent) => desktopShell.windows.all().find(({ page }) => page === sender) ?? null

const answersOf = (files: WorldFiles): Partial<Record<DesktopIpcChannel, Answer>> => ({
  [channels.WORLDWRIGHT_INFO]: () => ({
    platform: 'desktop',
    protocolVersion: PROTOCOL_VERSION,
    worldsDir: files.folder,
  }),
  [channels.WORLDWRIGHT_OPEN](payload) {
    // A payload that is no record counts as an empty one and opens the game without a world or
    // invite.
    const { url, worldId, inviteCode } = recordOf(payload) ?? {}
    return openWorldwrightWindow({ url: textOf(url), worldId: textOf(worldId), inviteCode: textOf(inviteCode) })
  },
  [channels.WORLDWRIGHT_SHARE_INVITE](payload) {
    const { title, text, url } = recordOf(payload) ?? {}
    return shareInvite({ title: textOf(title) ?? '', text: textOf(text) ?? '', url: textOf(url) ?? '' })
  },

  [channels.WORLDWRIGHT_EXPORT_ZIP](payload, window) {
    const invalid = (error: string) => ({ ok: false, method: 'native', error })
    const asked = recordOf(payload)
    if (!asked) return invalid('Invalid export payload.')
    const [filename, bytesBase64] = [textOf(asked.filename), textOf(asked.bytesBase64)]
    // Only missing texts are refused here. Whether the bytes make an archive of a permitted size
    // is checked by `exportWorldZip`.
    if (filename === undefined || bytesBase64 === undefined) return invalid('Expected filename and bytesBase64.')
    return exportWorldZip(window, files.folder, filename, bytesBase64)
  },
  [channels.WORLDWRIGHT_IMPORT_ZIP]: (_, window) => importWorldZip(window, files.folder),

  [channels.WORLDWRIGHT_STORAGE_READ]: (worldId) => files.readWorld(textOf(worldId) ?? ''),
  [channels.WORLDWRIGHT_STORAGE_LIST]: () => files.listWorldIds(),
  [channels.WORLDWRIGHT_STORAGE_DELETE]: (worldId) => files.deleteWorld(textOf(worldId) ?? ''),
  [channels.WORLDWRIGHT_STORAGE_READ_META]: (key) => files.readMeta(textOf(key) ?? ''),
  async [channels.WORLDWRIGHT_STORAGE_WRITE](payload) {
    const [worldId, json] = textsOf(payload, ['worldId', 'json'], 'storage')
    // Awaited, so the page hears `ok` only after the write has ended, and a failed write rejects
    // its request.
    await files.writeWorld(worldId, json)
    return { ok: true }
  },
  async [channels.WORLDWRIGHT_STORAGE_WRITE_META](payload) {
    const [key, value] = textsOf(payload, ['key', 'value'], 'meta')
    await files.writeMeta(key, value)
    return { ok: true }
  },
})

/**
 * Takes two texts out of a payload in the order of the names given. With `worldId` and `json`
 * asked for and only `worldId` there, it throws "Expected worldId and json strings."
 */
function textsOf(payload: unknown, [first, second]: [string, string], what: string): [string, string] {
  const record = recordOf(payload)
  if (!record) throw new Error(`Invalid ${what} write payload.`)
  const [one, other] = [textOf(record[first]), textOf(record[second])]
  if (one === undefined || other === undefined) throw new Error(`Expected ${first} and ${second} strings.`)
  return [one, other]
}
