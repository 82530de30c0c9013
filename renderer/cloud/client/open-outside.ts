import { Effect } from 'effect'
import { isLoopbackHost } from '#shared/net/loopback.ts'
import { openExternalUrl } from '../../host-bridge/desktop-calls.ts'
import { hasDesktopBridge } from '../../host-bridge/host-kind.ts'
import { callMobileBridge, hasMobileBridge } from '../../host-bridge/phone-bridge.ts'

/** Opens an address of the web beside the page: on a phone its app does, elsewhere the browser. */
export function openOutside(url: string): void {
  const address = url.trim()
  if (!/^https?:\/\//i.test(address)) return
  if (hasMobileBridge()) openByPhone(address)
  else openExternalUrl(address)
}

/**
 * Goes to the page on which a server lets the person sign in. The address comes from that server, so it has to be an
 * encrypted one or on this machine, and must not carry a name that makes it look like another.
 */
export function openSignInPage(url: string): void {
  const address = safeSignInAddress(url)
  if (!address) return
  if (hasMobileBridge()) openByPhone(address)
  else if (hasDesktopBridge()) openExternalUrl(address)
  else location.assign(address)
}

export function safeSignInAddress(url: string): string | null {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: browsers leave them out, so the address would be another
  const address = /[\0-\x1f\x7f]/.test(url) ? null : URL.parse(url.trim())
  if (!address?.hostname || address.username || address.password) return null
  const isSafe = address.protocol === 'https:' || (address.protocol === 'http:' && isLoopbackHost(address.hostname))
  return isSafe ? address.href : null
}

const openByPhone = (url: string) =>
  void Effect.runPromise(Effect.ignore(callMobileBridge('mobile.openExternal', { url })))
