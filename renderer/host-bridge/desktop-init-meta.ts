/*
 * Finds the start data in a fixed order: the desktop's own bridge, then an injected object, then a
 * guess from the platform of the workspace bridge. A page with no desktop around it gets null.
 */
import type { DesktopOs } from '#shared/ipc/initial-state.ts'
import { hostGlobals } from './host-globals.ts'
import { hasDesktopBridge } from './host-kind.ts'
import { getIdeBridge } from './ide-bridge.ts'

/** What a desktop program says of itself when it opens a page. */
export interface DesktopInitMeta {
  readonly os: DesktopOs
  readonly appVersion: string
  readonly fullscreen: boolean
  readonly apiOrigin?: string
  /** The realtime backend, for tokens that name none. */
  readonly convexUrl?: string
}

/** Null outside of one. */
export function getDesktopInitMeta(): DesktopInitMeta | null {
  const { __VX_DESKTOP_INIT__: injected, VantrelDesktop: desktop } = hostGlobals
  if (desktop) {
    const { appVersionLabel, origin, os, version } = desktop.initialState
    // Read from the root element at call time, unlike its neighbours, which come from the start
    // state.
    const fullscreen = document.documentElement.dataset.desktopFullscreen === 'true'
    // An origin of another scheme can't serve as the API's address, so the key is left out.
    const apiOrigin = /^https?:\/\//i.test(origin) ? origin : undefined
    return { os, appVersion: appVersionLabel || version, fullscreen, ...(apiOrigin && { apiOrigin }) }
  }
  if (injected) return injected
  if (!hasDesktopBridge()) return null
  return { os: osOf(getIdeBridge()?.platform), appVersion: '1.0.0', fullscreen: false }
}

/**
 * Names it doesn't know, such as `desktop-shell`, come out as `macos`.
 */
const osOf = (platform = ''): DesktopOs =>
  platform === 'linux' ? 'linux' : ['windows', 'win32'].includes(platform) ? 'windows' : 'macos'
