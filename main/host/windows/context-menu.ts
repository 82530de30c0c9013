import type { ContextMenuRequest, MenuItem, ShellPage, ShellWindow } from '#platform/shell/types.ts'
import { desktopShell } from '../../base/shell.ts'
import { openExternalUrl } from './open-external.ts'

/** Gives a window's pages a menu for the right mouse button. */
export function attachContextMenu(window: ShellWindow): void {
  window.page.on('context-menu', (request) => {
    const items = contextMenuItems(request, window.page)
    if (items.length > 0) desktopShell.menus.popup(window, items, request)
  })
}

function contextMenuItems(request: ContextMenuRequest, page: ShellPage): MenuItem[] {
  const { linkUrl, selectionText } = request
  const copy: MenuItem = { label: 'Copy', enabled: request.canCopy, click: () => page.edit('copy') }
  const selectAll: MenuItem = { label: 'Select All', click: () => page.edit('selectAll') }
  const editing: MenuItem[] = [
    { label: 'Undo', enabled: request.canUndo, click: () => page.edit('undo') },
    { label: 'Redo', enabled: request.canRedo, click: () => page.edit('redo') },
    { type: 'separator' },
    { label: 'Cut', enabled: request.canCut, click: () => page.edit('cut') },
    copy,
    { label: 'Paste', enabled: request.canPaste, click: () => page.edit('paste') },
    selectAll,
  ]
  const link: MenuItem[] = [
    { label: 'Open Link in Browser', click: () => /^https?:/i.test(linkUrl) && openExternalUrl(linkUrl) },
    { label: 'Copy Link Address', click: () => desktopShell.clipboard.writeText(linkUrl) },
  ]
  const groups = [
    request.editable ? editing : selectionText.trim() ? [copy, selectAll] : [],
    linkUrl ? link : [],
    desktopShell.app.isPackaged ? [] : [{ label: 'Inspect Element', click: () => page.openInspector() }],
  ]
  return groups
    .filter((group) => group.length > 0)
    .flatMap((group, index) => (index === 0 ? group : [{ type: 'separator' as const }, ...group]))
}
