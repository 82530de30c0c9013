import { DesktopIpcChannels } from '#shared/ipc/channels.ts'
import { isSmokeExit } from '../../base/env/smoke-env.ts'
import { desktopShell } from '../../base/shell.ts'
import { isTrustedPageUrl } from '../ipc/trusted-sender.ts'
import { bringForward } from './bring-forward.ts'

const accelerator = 'CommandOrControl+Shift+Space'

export function registerCommandPaletteShortcut(): void {
  if (!isSmokeExit()) desktopShell.shortcuts.register(accelerator, openCommandPalette)
}

/** Opens the palette in the window that a person works in, else in any that shows the program's pages. */
export function openCommandPalette(): void {
  const { windows } = desktopShell
  const window = [windows.focused(), ...windows.all()].find((window) => window && hasPalette(window.page.url))
  if (!window) return
  bringForward(window)
  window.page.send(DesktopIpcChannels.SHORTCUT, 'command-palette')
}

/** The game is one of the program's pages, too, and so are parts of the chat in windows of their own. */
const hasPalette = (url: string) =>
  isTrustedPageUrl(url) && !new URL(url).pathname.startsWith('/worldwright/') && !new URL(url).searchParams.has('mode')
