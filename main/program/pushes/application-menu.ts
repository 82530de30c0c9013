/*
 * Builds the menu bar as plain data: an array of menus whose items either name a role that the
 * system carries out or call one of the `actions` handed in. Items that stand in different menus
 * on different platforms are made first and then placed by `isMac`. Features add items of their
 * own to File and View. No state is kept between calls, so what a feature newly offers appears
 * only after the bar is built again.
 */
import type { MenuItem, MenuRole } from '#platform/shell/types.ts'
import { CLOUD_ORIGIN } from '#shared/net/cloud-origins.ts'
import { openExternalUrl } from '../../host/windows/open-external.ts'
import type { FeatureSet } from '../feature-set.ts'

/** What the items do that aren't the system's own. */
export interface MenuActions {
  newChat(): void
  newWindow(): void
  chooseModel(): void
  openSettings(): void
  toggleSidebar(): void
  pickFolder(): void
  revealFolder(): void
  exportDiagnostics(): void
  checkForUpdates(): void
  logout(): void
  quit(): void
}

/**
 * One object stands in many places, so it must not be changed for the sake of one of them.
 */
const separator: MenuItem = { type: 'separator' }
const roles = (...names: MenuRole[]): MenuItem[] => names.map((role) => ({ role }))

/** The menu bar. macOS has a menu of the application, which takes in what stands in the file menu elsewhere. */
export function buildApplicationMenu(
  actions: MenuActions,
  features: Pick<FeatureSet, 'menu'>,
  isMac = process.platform === 'darwin',
): MenuItem[] {
  // The handlers are taken off `actions` here and called later without it, so an implementation of
  // them can't rely on `this`.
  const exportDiagnostics = { label: 'Export Diagnostics…', click: actions.exportDiagnostics }
  const checkForUpdates = { label: 'Check for Updates…', click: actions.checkForUpdates }
  const logout = { label: 'Log Out', click: actions.logout }
  const quit = { label: isMac ? 'Quit Vantrel' : 'Quit', accelerator: 'CmdOrCtrl+Q', click: actions.quit }

  const application: MenuItem = {
    label: 'Vantrel',
    submenu: [
      { role: 'about' },
      { label: 'Settings…', accelerator: 'CmdOrCtrl+,', click: actions.openSettings },
      checkForUpdates,
      exportDiagnostics,
      separator,
      logout,
      separator,
      { role: 'services' },
      separator,
      ...roles('hide', 'hideOthers', 'unhide'),
      separator,
      quit,
    ],
  }
  const file: MenuItem = {
    label: 'File',
    submenu: [
      { label: 'New Chat', accelerator: 'CmdOrCtrl+N', click: actions.newChat },
      { label: 'New Window', accelerator: 'CmdOrCtrl+Shift+N', click: actions.newWindow },
      { label: 'Open Folder…', accelerator: 'CmdOrCtrl+O', click: actions.pickFolder },
      {
        label: isMac ? 'Reveal in Finder' : 'Open Folder',
        accelerator: 'CmdOrCtrl+Shift+R',
        click: actions.revealFolder,
      },
      ...features.menu('file'),
      separator,
      ...(isMac ? roles('close') : [exportDiagnostics, separator, checkForUpdates, logout, separator, quit]),
    ],
  }
  const edit: MenuItem = {
    label: 'Edit',
    submenu: [
      ...roles('undo', 'redo'),
      separator,
      ...roles('cut', 'copy', 'paste'),
      ...(isMac
        ? roles('pasteAndMatchStyle', 'delete', 'selectAll')
        : [...roles('delete'), separator, ...roles('selectAll')]),
    ],
  }
  const view: MenuItem = {
    label: 'View',
    submenu: [
      { label: 'Choose Agent…', accelerator: "CmdOrCtrl+'", click: actions.chooseModel },
      { label: 'Toggle Sidebar', accelerator: 'CmdOrCtrl+B', click: actions.toggleSidebar },
      ...features.menu('view'),
      separator,
      ...roles('resetZoom', 'zoomIn', 'zoomOut'),
      separator,
      ...roles('reload', 'toggleDevTools'),
      separator,
      { role: 'toggleFullScreen' },
    ],
  }
  // On macOS, Close is the last item of File, so `front` stands here instead.
  const window: MenuItem = {
    label: 'Window',
    submenu: [...roles('minimize', 'zoom'), ...(isMac ? [separator, ...roles('front')] : roles('close'))],
  }
  // The arrow function keeps whatever a click passes along from reaching `openExternalUrl` as
  // further arguments.
  const help: MenuItem = {
    label: 'Help',
    submenu: [{ label: 'Vantrel Website', click: () => openExternalUrl(CLOUD_ORIGIN) }],
  }
  // macOS shows the first menu as the application's own, so that one has to lead. Elsewhere the
  // bar begins with File.
  return [...(isMac ? [application] : []), file, edit, view, window, help]
}
