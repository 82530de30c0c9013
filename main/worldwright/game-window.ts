/*
 * Keeps at most one game window and decides which address it shows. An open request first settles
 * the address, then creates the window or takes the one in `current`, loads the page if needed and
 * brings the window forward. Closing the window clears `current`, so the next request makes a new
 * one.
 */
import type { ShellWindow } from '#platform/shell/types.ts'
import { APP_ORIGIN, originOf } from '#shared/ipc/trusted-origin.ts'
import { darklit } from '#shared/theme/darklit.ts'
import { appPageUrl } from '../base/env/renderer-address.ts'
import { desktopShell } from '../base/shell.ts'
import { bringForward } from '../host/windows/bring-forward.ts'
import { openExternalUrl } from '../host/windows/open-external.ts'
import { pageBridge } from '../host/windows/page-bridge.ts'

export interface OpenOptions {
  /** A game server's page, in place of the built one. */
  readonly url?: string
  readonly worldId?: string
  readonly inviteCode?: string
}

/** Of the requests between the page and the main process. */
export const PROTOCOL_VERSION = 2

let current: ShellWindow | null = null

/** Opens the game, or brings it forward. Only a page, a world or an invite makes an open one load anew. */
export function openWorldwrightWindow(options: OpenOptions = {}) {
  const url = resolveWorldwrightUrl(options)
  // Has to be read before `createGameWindow`, which sets `current`.
  const reusedWindow = current !== null
  const window = current ?? createGameWindow()
  if (!reusedWindow || options.url || options.worldId || options.inviteCode) window.page.load(url)
  bringForward(window)
  return { ok: true, url, protocolVersion: PROTOCOL_VERSION, reusedWindow }
}

export function resolveWorldwrightUrl(options: OpenOptions, env: NodeJS.ProcessEnv = process.env): string {
  // The order is the precedence: the caller's address, then the setting. A missing one becomes
  // empty text, which doesn't parse and is passed over.
  const asked = [options.url, env.VX_WORLDWRIGHT_URL].map((address) => address?.trim() ?? '')
  const url = new URL(asked.find(isAllowedLocation) ?? appPageUrl('worldwright/index.html'))
  // `set` replaces a world already in the address, so `?world=old` becomes `?world=new`, and
  // escapes the value.
  if (options.worldId) url.searchParams.set('world', options.worldId)
  if (options.inviteCode) url.searchParams.set('invite', options.inviteCode)
  return url.href
}

/** Unprotected pages come from this computer only. */
function isAllowedLocation(address: string): boolean {
  const url = URL.parse(address)
  if (!url) return false
  const { protocol, hostname, pathname } = url
  // The parser keeps the brackets of an IPv6 host, so they belong in the list.
  if (protocol === 'http:') return ['127.0.0.1', 'localhost', '[::1]'].includes(hostname)
  if (protocol === 'file:') return pathname.endsWith('/index.html')
  return protocol === 'https:' || originOf(address) === APP_ORIGIN
}

function createGameWindow(): ShellWindow {
  const window = desktopShell.windows.create({
    title: 'Vantrel Worldwright',
    width: 1280,
    height: 820,
    minWidth: 720,
    minHeight: 540,
    backgroundColor: darklit.windowBackgroundHex,
    bridge: pageBridge(),
  })
  const { page } = window
  page.setNewWindowHandler(openExternalUrl)
  page.setNavigationGuard((next) => {
    const origin = originOf(next)
    // An address without an origin never stays, not even when the current page has none either.
    const stays = origin !== null && origin === originOf(page.url)
    if (!stays) openExternalUrl(next)
    return stays
  })
  window.on('closed', () => {
    // A late event of an older window must not clear a newer one.
    if (current === window) current = null
  })
  current = window
  return window
}
