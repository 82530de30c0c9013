/*
 * Lets pages act on their own window and on the desktop around it, and passes changes of the
 * desktop's theme and power state back to them. A table pairs channels with actions, and one loop
 * registers them all, so the check of the sender stands in a single place. A theme report is read,
 * stored and then applied to all windows, in that order. Messages to pages go out only where the
 * page's present address passes the check.
 */
import type { ShellWindow } from '#platform/shell/types.ts'
import { DesktopIpcChannels as channels, type DesktopIpcChannel } from '#shared/ipc/channels.ts'
import { textOf } from '#shared/json/fields.ts'
import { darklit } from '#shared/theme/darklit.ts'
import { getDesktopStore } from '../../base/settings/desktop-store.ts'
import { desktopShell } from '../../base/shell.ts'
import { readThemeReport } from '../ipc/theme-report.ts'
import { isTrustedIpcSender, isTrustedPageUrl } from '../ipc/trusted-sender.ts'
import { openCommandPalette, registerCommandPaletteShortcut } from './command-palette.ts'
import { createDesktopWindow } from './desktop-window.ts'
import { createHapticsController } from './haptics.ts'
import { revealInFileManager } from './reveal.ts'
import { applyThemeToAllWindows, readNativeThemeState, windowThemeFor } from './window-theme.ts'

/** One for all windows: there is one trackpad. */
const haptics = createHapticsController()

/** What a page may do with its own window and with the desktop around it. */
const windowActions: Partial<Record<DesktopIpcChannel, (window: ShellWindow, payload: unknown) => void>> = {
  [channels.TITLEBAR_DOUBLE_CLICK]: doubleClickTitleBar,
  // Any payload but a boolean is ignored, so a text such as 'false' can't switch full screen on.
  [channels.SET_FULL_SCREEN]: (window, on) => typeof on === 'boolean' && window.setFullScreen(on),
  [channels.OPEN_NEW_WINDOW]: () => createDesktopWindow({ kind: 'additional' }),
  [channels.OPEN_COMMAND_MENU]: openCommandPalette,
  // '12' gives 12 and '3 new' gives 3. A text without a leading number gives NaN, which becomes 0,
  // as does a payload that yields no text.
  [channels.SET_DOCK_BADGE]: (_, text) => desktopShell.app.setBadge(Number.parseInt(textOf(text) ?? '', 10) || 0),
  [channels.REPORT_THEME_CHANGE]: (_, report) => changeTheme(report),
  [channels.NAV_GO_BACK]: ({ page }) => page.goBack(),
  [channels.NAV_GO_FORWARD]: ({ page }) => page.goForward(),
  [channels.PERFORM_HAPTIC]: (_, kind) => haptics.perform(kind),
}

/** Registers what windows can do from their first moment on, long before the rest of the program has started. */
export function registerEarlyIpcHandlers(): void {
  const { ipc, theme, power, windows } = desktopShell
  for (const [channel, act] of Object.entries(windowActions)) {
    ipc.on(channel, (event, payload) => {
      // The window is looked up by the page that sent the message, so a page can't name another
      // one as its target. If no window holds that page, nothing happens.
      const window = windows.all().find(({ page }) => page === event.sender)
      if (window && isTrustedIpcSender(event)) act(window, payload)
    })
  }
  // Unlike the actions above, this one answers: false for a sender that fails the check, and also
  // for a missing path, which arrives as an empty text.
  ipc.handle(
    channels.REVEAL_IN_FILE_MANAGER,
    (event, path) => isTrustedIpcSender(event) && revealInFileManager(textOf(path) ?? ''),
  )
  registerCommandPaletteShortcut()
  theme.on('changed', () => broadcastToTrustedWindows(channels.NATIVE_THEME_CHANGE, readNativeThemeState()))
  power.on('suspend', () => broadcastToTrustedWindows(channels.SYSTEM_SUSPEND))
  power.on('resume', () => broadcastToTrustedWindows(channels.SYSTEM_RESUME))
}

/** Tells every window that shows a page of the program. */
function broadcastToTrustedWindows(channel: DesktopIpcChannel, payload?: unknown): void {
  for (const { page } of desktopShell.windows.all()) {
    // The address is read anew for each message, since a window may have moved on to a page from
    // elsewhere.
    if (isTrustedPageUrl(page.url)) page.send(channel, payload)
  }
}

/** On macOS a person decides in the system's settings what it does. */
function doubleClickTitleBar(window: ShellWindow): void {
  // Any other value, or none, switches between maximised and normal size.
  const wish = desktopShell.app.userDefault('AppleActionOnDoubleClick')
  if (wish === 'Minimize') window.minimize()
  else if (wish === 'None') return
  else if (window.isMaximized()) window.unmaximize()
  else window.maximize()
}

function changeTheme(payload: unknown): void {
  const report = readThemeReport(payload)
  if (!report) return
  const store = getDesktopStore()
  const theme = windowThemeFor(report.id)
  // `currentWindowTheme` prefers this snapshot to the settings, so windows opened later start with
  // the reported id. The settings themselves change only for the id of `darklit`.
  store.saveThemeSnapshot(theme)
  if (theme.id === darklit.id) store.savePrefs({ colorTheme: theme.id })
  applyThemeToAllWindows(theme)
}
