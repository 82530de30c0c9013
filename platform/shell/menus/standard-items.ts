/*
 * Builds the ready-made commands that menu items refer to by role. Labels and keys are settled
 * once, from the system and the application's name, while `run` receives the window when the item
 * is chosen. A role that is absent here yields no entry when a menu is built.
 */
import type { MenuRole, ShellWindow } from '../types.ts'
import type { MenuCommand, MenuOptions } from './menus.ts'

/** The items that every program has. Those that only the browser's own menu on macOS can offer are missing. */
export function createStandardItems({ app, dialogs, isMac }: MenuOptions): Partial<Record<MenuRole, MenuCommand>> {
  // Fixes the edit command now and takes the window later, so one item serves all windows.
  const edit = (command: Parameters<ShellWindow['page']['edit']>[0]) => (window: ShellWindow) =>
    window.page.edit(command)
  const about = (window: ShellWindow) => {
    const { runtime, engine } = app.versions
    const message = `${app.name} ${app.version}`
    const detail = `Node ${runtime}\nBrowser ${engine}`
    void dialogs.message(window, {
      kind: 'info',
      title: `About ${app.name}`,
      message,
      detail,
      buttons: ['OK'],
      defaultId: 0,
      cancelId: 0,
    })
  }
  // Spread into an item so that its keys are shown but not bound by the shell; `run` then serves
  // only a choice from the menu.
  const browserKeys = (keys: string) => ({ keys, hasBrowserKeys: true })

  // An item without `run` or `submenu`, such as `zoomIn`, is drawn disabled and still shows its
  // keys. `minimize` has no keys off the Mac, so none are bound there.
  return {
    about: { label: `About ${app.name}`, run: about },
    quit: { label: isMac ? `Quit ${app.name}` : 'Quit', keys: 'CmdOrCtrl+Q', run: () => app.quit() },
    close: { label: 'Close', keys: 'CmdOrCtrl+W', run: (window) => window.close() },
    minimize: { label: 'Minimize', keys: isMac ? 'Cmd+M' : undefined, run: (window) => window.minimize() },
    zoom: { label: 'Zoom', run: (window) => (window.isMaximized() ? window.unmaximize() : window.maximize()) },

    undo: { label: 'Undo', ...browserKeys('CmdOrCtrl+Z'), run: edit('undo') },
    redo: { label: 'Redo', ...browserKeys('CmdOrCtrl+Shift+Z'), run: edit('redo') },
    cut: { label: 'Cut', ...browserKeys('CmdOrCtrl+X'), run: edit('cut') },
    copy: { label: 'Copy', ...browserKeys('CmdOrCtrl+C'), run: edit('copy') },
    paste: { label: 'Paste', ...browserKeys('CmdOrCtrl+V'), run: edit('paste') },
    pasteAndMatchStyle: {
      label: 'Paste and Match Style',
      ...browserKeys('CmdOrCtrl+Shift+V'),
      run: edit('pasteAndMatchStyle'),
    },
    delete: { label: 'Delete', run: edit('delete') },
    selectAll: { label: 'Select All', ...browserKeys('CmdOrCtrl+A'), run: edit('selectAll') },

    // A page can't be zoomed from outside, so these only tell the keys.
    resetZoom: { label: 'Actual Size', ...browserKeys('CmdOrCtrl+0') },
    zoomIn: { label: 'Zoom In', ...browserKeys('CmdOrCtrl+Plus') },
    zoomOut: { label: 'Zoom Out', ...browserKeys('CmdOrCtrl+-') },

    reload: { label: 'Reload', ...browserKeys('CmdOrCtrl+R'), run: (window) => window.page.reload() },
    toggleDevTools: {
      label: 'Toggle Developer Tools',
      ...browserKeys(isMac ? 'Alt+Cmd+I' : 'F12'),
      run: (window) => window.page.openInspector(),
    },
    toggleFullScreen: {
      label: 'Toggle Full Screen',
      ...browserKeys(isMac ? 'Ctrl+Cmd+F' : 'F11'),
      // The state is read when the item is chosen, so the same item enters and leaves full screen.
      run: (window) => window.setFullScreen(!window.isFullScreen()),
    },
  }
}
