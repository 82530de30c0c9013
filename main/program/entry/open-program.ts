import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ShellPage, ShellWindow } from '#platform/shell/types.ts'
import { hearFromLaunchFolders, namedFolder } from '../../base/env/launch-workspace.ts'
import { getDesktopLogger } from '../../base/logger.ts'
import { pageLoadGate } from '../../base/quiet-gate.ts'
import { desktopShell } from '../../base/shell.ts'
import { registerPrivilegedSchemes } from '../../host/schemes/schemes.ts'
import { createPrimaryWindow, getPrimaryWindow } from '../../host/windows/desktop-window.ts'
import { registerEarlyIpcHandlers } from '../../host/windows/early-handlers.ts'
import { savedPlacement } from '../../host/windows/window-placement.ts'
import type { BootedDesktop } from '../booted-desktop.ts'
import { leaveStartFolder } from './leave-start-folder.ts'
import { Reception } from './reception.ts'
import { describeFault } from './report-failed-start.ts'

const { app, strings } = desktopShell
/** A page that takes longer has its own trouble. */
const longestLoad = 5000
let desktop: BootedDesktop | undefined

/** Shows the first window, and then loads what stands behind it. */
export async function openProgram(): Promise<void> {
  process.on('unhandledRejection', reportFault)
  process.on('uncaughtException', reportFault)
  const reception = new Reception()
  reception.openLinkIn(process.argv)
  app.on('open-url', (link) => reception.openLink(link))
  app.on('activate', () => reception.show())
  app.on('second-instance', (args, typedIn) => {
    reception.openLinkIn(args)
    reception.show(namedFolder(args, typedIn))
  })
  // On macOS a program lives on without windows, but only when it could open a new one.
  app.on('all-windows-closed', () => {
    if (!desktop) app.quit()
    else if (process.platform !== 'darwin') desktop.leave()
  })

  try {
    const { page } = await openFirstWindow()
    await bootBehind(page, reception)
  } finally {
    reception.close()
  }
}

async function openFirstWindow(): Promise<ShellWindow> {
  registerPrivilegedSchemes()
  const place = savedPlacement()
  const { x, y } = place ?? {}
  const bounds = place && x !== undefined && y !== undefined ? { ...place, x, y } : undefined
  const started = app.start({ bounds, maximized: place?.isMaximized })
  // The browser needs a second to start, in which this process would be idle.
  registerEarlyIpcHandlers()
  loadRuntime().catch(() => {}) // whoever needs it finds and reports the fault
  await Promise.all([started, hearFromLaunchFolders()])
  const window = createPrimaryWindow()
  if (app.isPackaged) leaveStartFolder()
  return window
}

const loadRuntime = () => import('../boot.ts')

/** Starts everything else. The page comes first: it gets the processor until it has its files, and runs. */
async function bootBehind(page: ShellPage, reception: Reception) {
  const keyring = strings.prepare()
  const loaded = new Promise<void>((resolve) => page.on('load-finished', resolve))
  await Promise.race([loaded, pageLoadGate.wait(40, longestLoad)]) // no gate hears of a page from elsewhere

  // Only here, since it brings all that runs commands: the browser would start later.
  const { resolveLoginShellEnv } = await import('../../base/processes/login-shell-env.ts')
  void resolveLoginShellEnv()
  await keyring // account, keys and sealed stores are opened at once
  if (!getPrimaryWindow()) return // closed meanwhile, and the program with it
  const { bootstrapDesktop } = await loadRuntime()
  await nextTurn() // pages are answered between
  desktop = bootstrapDesktop()
  await nextTurn()
  reception.handTo(desktop)
  if (!app.commandLine.has('headless')) app.registerLinks('vantrel')
}

/** One part's fault must not end what agents do in all others. */
function reportFault(error: unknown) {
  getDesktopLogger().error('process', describeFault(error))
}
