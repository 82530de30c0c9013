/*
 * Gives the items of the menu their functions. Some send a named shortcut to the focused window
 * and leave the rest to its page; others act in the main process, where a failed folder choice or
 * logout goes to the log.
 */
import { DesktopIpcChannels } from '#shared/ipc/channels.ts'
import { shouldBypassCloudAuthForSubmit } from '#shared/models/model-selection.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { createDesktopWindow } from '../host/windows/desktop-window.ts'
import { revealInFileManager } from '../host/windows/reveal.ts'
import type { DesktopRuntime } from './desktop-runtime.ts'
import { exportDiagnostics } from './invokes/diagnostics.ts'

/** What the items of the application menu do. */
export function menuActions(runtime: DesktopRuntime) {
  const { authCoordinator, updater, windowBus } = runtime
  // Naming the shortcut only gives the function that sends it, so nothing is sent while the menu
  // is built.
  const shortcut = (name: string) => () => windowBus.sendToFocusedRenderer(DesktopIpcChannels.SHORTCUT, name)
  return {
    newChat: shortcut('new-chat'),
    chooseModel: shortcut('choose-model'),
    openSettings: shortcut('open-settings'),
    toggleSidebar: shortcut('toggle-sidebar'),
    newWindow: () => void createDesktopWindow({ kind: 'additional' }),
    pickFolder() {
      // Read at the click, since both may have changed after the menu was built. Without a
      // verified sign-in the picker opens only for models that may bypass it.
      const { authVerified, prefs } = runtime
      if (!authVerified && !shouldBypassCloudAuthForSubmit(prefs.selectedModel)) return
      runtime.pickWorkingDirectory().catch(report('pick-folder'))
    },
    revealFolder: () => void revealInFileManager(runtime.activeCwd),
    exportDiagnostics: () => void exportDiagnostics(runtime),
    checkForUpdates() {
      shortcut('open-settings')() // the answer stands there
      updater.requestUpdateCheck()
    },
    logout: () => void authCoordinator.performLogout().catch(report('logout')),
  }
}

const report = (context: string) => (error: unknown) => logNonFatalError('desktop/main', error, context)
