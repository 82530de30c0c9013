/*
 * Copies an invite's link, or its text if there is no link, and tells the person with a
 * notification.
 */
import { desktopShell } from '../base/shell.ts'

export interface Invite {
  readonly title: string
  readonly text: string
  readonly url: string
}

/** Puts an invite where the person can paste it, and says so. */
export function shareInvite({ title, text, url }: Invite) {
  const copiedUrl = (url || text).trim()
  if (!copiedUrl) return { ok: false, method: 'none', error: 'Empty invite payload.' }
  const { clipboard, notifications } = desktopShell
  clipboard.writeText(copiedUrl)
  const body = url ? `Invite link copied: ${url}` : text
  // Without notifications this is false, but the invite is copied all the same and the answer
  // stays `ok`.
  const notified =
    notifications.isSupported() && notifications.show({ title: title.trim() || 'Worldwright Invite', body })
  return { ok: true, method: 'native', copiedUrl, notified }
}
