import { App } from './app.ts'
import type { Pipe } from './browser/pipe.ts'
import { Browser } from './browser/process.ts'
import { findDialogTool } from './dialogs/tools.ts'
import { Ipc } from './ipc.ts'
import { ownProcess } from './own-process.ts'
import { Schemes } from './schemes.ts'
import { Screens } from './screens.ts'
import { createServices } from './services.ts'
import { createSwitches } from './switches.ts'
import type { Shell } from './types.ts'
import { Windows } from './windows/windows.ts'
import { Worlds } from './windows/worlds.ts'

export type * from './types.ts'

/** Windows and the desktop for a program that runs on Node. It shows its windows with the browser that the user has. */
export function createShell(options: { name: string; entry: string; env?: NodeJS.ProcessEnv }): Shell {
  const { name, entry, env = process.env } = options
  const { switches, commandLine } = createSwitches(process.argv.slice(2))
  const ipc = new Ipc()
  const worlds = new Worlds()
  const screens = new Screens()

  const prepare = (pipe: Pipe) =>
    Promise.all([windows.connect(pipe), schemes.connect(pipe), screens.read(pipe.browser)])
  const browser = new Browser({ env, switches, userData: () => app.userDataPath, prepare })
  const windows = new Windows({ name, browser, ipc, worlds, screens })
  const schemes = new Schemes(windows)
  // Displays come and go while the program runs.
  windows.on('created', (window) => window.on('focus', () => screens.read(browser.root).catch(() => {})))
  const complain = (message: string) => {
    if (browser.isHeadless) return
    void findDialogTool(env)?.ask({
      kind: 'warning',
      title: name,
      message,
      buttons: ['Close'],
      defaultId: 0,
      cancelId: 0,
    })
  }
  const app: App = new App({ name, entry, env, commandLine, browser, windows, complain, dock: () => services.dock })

  const services = createServices({
    app,
    windows,
    schemes,
    worlds,
    env,
    isHeadless: () => browser.isHeadless,
    hasPlainKey: () => switches.get('password-store') === 'basic' || switches.has('use-mock-keychain'),
    setDockTile(badgeLabel) {
      if (browser.isRunning) browser.root.tell('Browser.setDockTile', { badgeLabel })
    },
    applyThemeSource: (source) => windows.setColorScheme(source === 'system' ? '' : source),
  })

  const { dock: _, capabilities, ...offered } = services
  const shell: Shell = {
    app,
    windows,
    schemes,
    ipc,
    ...offered,
    screens,
    media: {
      // macOS asks the user when a page first uses the microphone; elsewhere programs simply have it.
      microphone: () => (process.platform === 'darwin' ? 'unknown' : 'granted'),
      askMicrophone: async () => true,
    },
    capabilities: {
      ...capabilities,
      titleBarStyle: false,
      windowPosition: !browser.isOnWayland,
    },
  }
  ownProcess.created(shell)
  return shell
}
