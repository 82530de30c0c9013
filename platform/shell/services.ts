/*
 * Builds the services around the windows and wires them to each other. Dialogs, shortcuts, power
 * and dock are made first, because the menus or the capabilities are put together from them.
 * Services that deal with pages get a view of the page worlds without the shell's own dialogs,
 * while those dialogs themselves get the full one.
 */
import { join } from 'node:path'
import { createClipboard } from './desktop/clipboard.ts'
import { createDock, type Dock } from './desktop/dock.ts'
import { createFiles } from './desktop/files.ts'
import { createStringCipher } from './desktop/keyring.ts'
import { createNotifications } from './desktop/notifications.ts'
import { createPower } from './desktop/power.ts'
import { createTheme } from './desktop/theme.ts'
import { createDialogs } from './dialogs/dialogs.ts'
import { createOwnDialogs, isOwnDialog } from './dialogs/own-pages.ts'
import { findDialogTool } from './dialogs/tools.ts'
import { createMenus } from './menus/menus.ts'
import { createShortcuts } from './menus/shortcuts.ts'
import type { PageWorld, PageWorlds } from './page-world.ts'
import type { Shell, ShellApp, ShellCapabilities, ShellSchemes, ShellTheme, ShellWindows } from './types.ts'
import { createUpdater } from './updater.ts'

interface ServiceOptions {
  app: Pick<ShellApp, 'name' | 'version' | 'versions' | 'resourcesPath' | 'userDataPath' | 'quit' | 'on'>
  windows: ShellWindows
  schemes: ShellSchemes
  worlds: PageWorlds
  env: NodeJS.ProcessEnv
  /**
   * A function, since it is asked anew at each search for a dialog tool and not once at the start.
   */
  isHeadless(): boolean
  /** Whether secrets are kept without the OS keyring, as in development builds. */
  hasPlainKey(): boolean
  setDockTile(label: string): void
  applyThemeSource(source: ShellTheme['source']): void
}

type ServiceName =
  | 'menus'
  | 'dialogs'
  | 'shortcuts'
  | 'notifications'
  | 'clipboard'
  | 'files'
  | 'strings'
  | 'theme'
  | 'power'
  | 'updater'

export interface Services extends Pick<Shell, ServiceName> {
  dock: Dock
  capabilities: Pick<ShellCapabilities, 'globalShortcuts' | 'badge' | 'attention' | 'notifications' | 'suspendEvent'>
}

/** Everything that the shell offers besides windows, pages and their messages. */
export function createServices(options: ServiceOptions): Services {
  const { app, windows, schemes, env } = options
  const isMac = process.platform === 'darwin'
  const worlds = applicationPages(options.worlds)

  // Takes the unfiltered worlds, because the filtered ones give null for the very windows it works
  // with.
  const own = createOwnDialogs({ windows, schemes, worlds: options.worlds })
  // An aborted signal stays aborted, so a search that starts after will-quit sees it too.
  const quitting = new AbortController()
  app.on('will-quit', () => quitting.abort())
  const findTool = () => (options.isHeadless() ? null : findDialogTool(env, quitting.signal))
  const dialogs = createDialogs({ own, findTool })
  const shortcuts = createShortcuts({ worlds, isMac })
  const power = createPower(env)
  const dock = createDock({ windows, env, setDockTile: options.setDockTile })
  // Null means that there is no plain key file to use. The question is put at each call.
  const plainFile = () => (options.hasPlainKey() ? join(app.userDataPath, 'string.key') : null)

  // The dock's capabilities are spread last, so they supply badge and attention and would win over
  // an entry of the same name.
  return {
    menus: createMenus({ worlds, shortcuts, dialogs, app, isMac }),
    dialogs,
    shortcuts,
    notifications: createNotifications(worlds),
    clipboard: createClipboard(worlds),
    files: createFiles(env),
    strings: createStringCipher({ plainFile }),
    theme: createTheme({ worlds, applySource: options.applyThemeSource }),
    power,
    updater: createUpdater(app, env),
    dock,
    capabilities: {
      globalShortcuts: 'while-focused',
      notifications: true,
      suspendEvent: power.suspendEvent,
      ...dock.capabilities,
    },
  }
}

/** The shell's own dialogs must not get the application's menus, nor speak in its name. */
function applicationPages(worlds: PageWorlds): PageWorlds {
  // Ours means the application's here: a world that exists and whose window is not an own dialog.
  const isOurs = (world: PageWorld | null) => world !== null && !isOwnDialog(world.window)
  // Filtered at each call, so pages that come and go are taken into account.
  const all = () => worlds.all().filter(isOurs)
  return {
    on: (event, listener) =>
      worlds.on(event, (world) => {
        if (isOurs(world)) listener(world)
      }),
    all,
    of: (window) => (isOwnDialog(window) ? null : worlds.of(window)),
    // If the best world belongs to an own dialog, the first page of the application takes its
    // place, and null is left when there is none. With a dialog in front of one main window, the
    // result is the main window.
    best: () => (isOurs(worlds.best()) ? worlds.best() : (all()[0] ?? null)),
  }
}
