import './own-programs-only.ts'
// It takes the switches of smoke runs out of the environment before the rest of the program can read them.
import '../../base/env/smoke-env.ts'
import '../../base/env/key-env.ts' // so does this one with the program's keys
import '../../wallet/drivers/seed-env.ts' // and this one with the wallet's seed
import { enableCompileCache } from 'node:module'
import path from 'node:path'
import { isSmokeExit } from '../../base/env/smoke-env.ts'
import { desktopShell } from '../../base/shell.ts'
import { shouldDisableGpuCompositing } from './gpu-compositing.ts'
import { openProgram } from './open-program.ts'
import { reportFailedStart } from './report-failed-start.ts'
import { spareProxy } from './spare-proxy.ts'

const { app } = desktopShell

process.title = 'vantrel' // agents end their servers with `pkill -f node`
if (process.env.NODE_USE_ENV_PROXY === '1') spareProxy(process.env)
prepareShell()
try {
  if (await app.requestSingleInstance()) await openProgram()
  else {
    // The program that runs has our arguments. It may be older than this one, as after `git pull`.
    process.stdout.write('Vantrel runs already, and shows its window. To start a newer version, quit it first.\n')
    app.exit(0)
  }
} catch (error) {
  reportFailedStart(error)
}

function prepareShell() {
  // For all that is loaded from here on. Not by the environment, which agents' commands inherit; it goes with its version.
  if (app.isPackaged) enableCompileCache(path.join(app.appPath, 'compile-cache'))
  // An installed program leaves the folder that it was started in.
  app.userDataPath = path.resolve(process.env.VX_USER_DATA_DIR?.trim() || app.userDataPath)
  const { commandLine } = app
  if (isSmokeExit()) commandLine.append('headless', 'new')
  if (shouldDisableGpuCompositing()) commandLine.append('disable-gpu-compositing')
  if (isSmokeExit() || (!app.isPackaged && process.env.VX_DEV_USE_REAL_KEYCHAIN !== '1')) {
    commandLine.append('use-mock-keychain')
    commandLine.append('password-store', 'basic')
  }
}
