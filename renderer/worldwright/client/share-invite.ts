/*
 * Tries the ways to share one after the other, and the result names the one that ended the search.
 * An answer or failure of the desktop program is final. A sheet that fails leads on to the
 * clipboard, but one that the person closes does not.
 */
import { booleanOf, recordOf, textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { getWorldwrightHost } from '../files/worldwright-host.ts'

export interface ShareResult {
  readonly ok: boolean
  readonly method: 'native' | 'web-share' | 'clipboard' | 'none'
  readonly cancelled?: boolean
  readonly error?: string
}

/** Passes an invite on in the first way there is: the desktop program, the system's own sheet, the clipboard. */
export async function shareInviteLink(invite: { title: string; text: string; url: string }): Promise<ShareResult> {
  const host = getWorldwrightHost()
  if (host?.shareInvite) {
    try {
      const told = recordOf(await host.shareInvite(invite))
      const error = textOf(told?.error)
      // An answer without a readable `ok` counts as success, and an empty error text is left out.
      return { ok: booleanOf(told?.ok) ?? true, method: 'native', ...(error && { error }) }
    } catch (error) {
      return { ok: false, method: 'native', error: messageOf(error) }
    }
  }
  const { share, clipboard }: Partial<Navigator> = navigator
  if (share) {
    try {
      // Taken out of `navigator`, `share` has lost its receiver, and browsers refuse such a call.
      await share.call(navigator, invite)
      return { ok: true, method: 'web-share' }
    } catch (error) {
      const isCancelled = error instanceof DOMException && error.name === 'AbortError'
      if (isCancelled) return { ok: false, method: 'web-share', cancelled: true }
    }
  }
  const text = invite.url || invite.text
  if (!clipboard || !text) return { ok: false, method: 'none' }
  try {
    await clipboard.writeText(text)
    return { ok: true, method: 'clipboard' }
  } catch (error) {
    return { ok: false, method: 'clipboard', error: messageOf(error) }
  }
}
