/*
 * Sets up the adapter that answers the page when it runs in a plain browser. installWebIdeBridge
 * first looks for a host that already does so and otherwise puts a new adapter into the host
 * globals. createDefaultWebIdeAdapter fills in the browser's own means for storage, clipboard,
 * download and reload wherever the caller gives none.
 */
import { CLOUD_ORIGIN } from '#shared/net/cloud-origins.ts'
import { hostGlobals } from '../../host-bridge/host-globals.ts'
import { hasMobileBridge } from '../../host-bridge/phone-bridge.ts'
import { requestOwnOrigin } from './cloud-call.ts'
import { WebIdeAdapter, type WebIdeOptions } from './web-ide-adapter.ts'

export interface WebPageOptions
  extends Partial<Pick<WebIdeOptions, 'storage' | 'copyClipboard' | 'downloadFile' | 'postAppNative'>> {
  readonly fetchFn?: typeof fetch
  readonly appVersion?: string
}

/** For a page that a plain browser shows. */
export function createDefaultWebIdeAdapter(options: WebPageOptions = {}): WebIdeAdapter {
  // The wrapper looks up the global fetch at each call, so a later replacement is used. Storage
  // given as null stays null; the browser's is taken only when it is undefined.
  const { appVersion = '1.0.0', fetchFn = (...request) => fetch(...request), storage = browserStorage() } = options
  const { origin } = location
  return new WebIdeAdapter({
    request: requestOwnOrigin(fetchFn),
    prefsStorageKey: 'vx.web.ide.prefs.v1',
    permsStorageKey: 'vx.web.ide.savedPerms.v1',
    // Pages with an opaque origin, such as sandboxed frames, have the text 'null' as their origin.
    // No address can be built on that, so the cloud origin is used for the path.
    getHostInfo: () => ({
      platform: 'web',
      appLabel: 'Vantrel Web',
      version: appVersion,
      buildNumber: '',
      channel: 'web',
      mcpConfigPath: `${origin === 'null' ? CLOUD_ORIGIN : origin}/mcp`,
      origin,
      diagnosticsFilename: 'vantrel-web-diagnostics.json',
    }),
    storage,
    copyClipboard: options.copyClipboard ?? copyText,
    downloadFile: options.downloadFile ?? downloadJsonFile,
    postAppNative: options.postAppNative,
    onCheckUpdate: () => location.reload(),
    unsupportedMethodLabel: 'web',
  })
}

/** Null where a program shows the page: it answers itself. */
export function installWebIdeBridge(options?: WebPageOptions): WebIdeAdapter | null {
  const { __vxDesktopPostMessage, __vxIdeBridge, VantrelDesktop, webkit } = hostGlobals
  const host = __vxIdeBridge ?? VantrelDesktop ?? __vxDesktopPostMessage ?? webkit?.messageHandlers?.vxDesktop
  // Any host found keeps its place. The adapter set below counts as one too, so a second call
  // returns null and leaves the first adapter in use.
  if (host || hasMobileBridge()) return null
  const adapter = createDefaultWebIdeAdapter(options)
  hostGlobals.__vxIdeBridge = adapter
  return adapter
}

/**
 * A refusal by the browser becomes false, which lets callers try another way or change their
 * notice.
 */
const copyText = (text: string) =>
  navigator.clipboard.writeText(text).then(
    () => true,
    () => false,
  )

/** The page may not store anything. */
function browserStorage(): Storage | null {
  try {
    // Merely reading this property can throw when the browser blocks storage, hence the try around
    // it.
    return localStorage
  } catch {
    return null
  }
}

const REVOKE_AFTER_MS = 1000

/** Whether the browser has begun to save it. */
export function downloadJsonFile(name: string, text: string): boolean {
  try {
    const url = URL.createObjectURL(new Blob([text], { type: 'application/json;charset=utf-8' }))
    const link = document.createElement('a')
    Object.assign(link, { href: url, download: name, hidden: true })
    document.body.append(link)
    link.click()
    link.remove()
    // The browser may still need the address after click returns, so it is released a second
    // later. Without the release, the blob would stay in memory as long as the page.
    setTimeout(() => URL.revokeObjectURL(url), REVOKE_AFTER_MS)
    return true
  } catch {
    return false
  }
}
