/*
 * Connects the updater to the shell, the cloud and the windows. The callbacks look the runtime up
 * when they run, so it needn't exist yet when the updater is made.
 */
import { CLOUD_ORIGIN } from '#shared/net/cloud-origins.ts'
import { getBuildInfo } from '../../base/env/build-info.ts'
import { readRendererEnvConfig } from '../../base/env/env.ts'
import { getDesktopLogger } from '../../base/logger.ts'
import { desktopShell } from '../../base/shell.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import { Updater } from './updater.ts'

/** The updater of the running program. */
export function createUpdater(current: () => DesktopRuntime): Updater {
  const { app, dialogs, updater } = desktopShell
  // Slashes at the end of the origin are cut off, so that a path can be appended without doubling
  // them.
  return new Updater({
    build: getBuildInfo(),
    isPackaged: app.isPackaged,
    cloudOrigin: (readRendererEnvConfig().cloudOrigin ?? CLOUD_ORIGIN).replace(/\/+$/, ''),
    shellUpdater: updater,
    logger: getDesktopLogger(),
    onState: (state) => current().windowBus.pushEventToWeb({ kind: 'update', ...state }),
    // Either is enough to hold back a restart: a busy feature or an agent's turn.
    isAgentAtWork: () => current().features.isBusy() || current().chatStates.work === 'agent',
    async confirmRestart(version) {
      const buttons = ['Restart & Update', 'Later']
      const chosen = await dialogs.message(current().windowBus.primaryWindow(), {
        kind: 'info',
        title: 'Update Ready',
        message: `Vantrel ${version} is ready.`,
        detail: 'Restart to update.',
        buttons,
        defaultId: 0,
        cancelId: 1,
      })
      // Button 0 restarts. Dismissing the dialog gives 1, the same as "Later".
      return chosen === 0
    },
  })
}
