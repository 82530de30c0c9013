import { readFileSync } from 'node:fs'
import path from 'node:path'
import type { ShellWindow } from '#platform/shell/types.ts'
import { numberOf, recordOf } from '#shared/json/fields.ts'
import { getDesktopStore, type WindowPlacement } from '../../base/settings/desktop-store.ts'
import { desktopShell } from '../../base/shell.ts'

const settling = 250

/** Where the first window was last. */
export function savedPlacement(): WindowPlacement | null {
  return getDesktopStore().getWindowState() ?? readLegacyWindowState()
}

/** Earlier versions kept the place in a file of its own. */
function readLegacyWindowState(): WindowPlacement | null {
  const file = path.join(desktopShell.app.userDataPath, 'window-state.json')
  try {
    const state = recordOf(JSON.parse(readFileSync(file, 'utf8')))
    const [width, height] = [numberOf(state?.width), numberOf(state?.height)]
    if (!width || !height) return null
    return { x: numberOf(state?.x), y: numberOf(state?.y), width, height, isMaximized: state?.isMaximized === true }
  } catch {
    return null
  }
}

/** Keeps a window's place: where it opens, soon after each move, and again when it closes. */
export function trackWindowState(window: ShellWindow, save: (placement: WindowPlacement) => void): void {
  let settled: NodeJS.Timeout | undefined
  let isMaximized = false
  const look = () => {
    // A minimised window, and one in full screen, goes back to what it was before.
    if (!window.isMinimized() && !window.isFullScreen()) isMaximized = window.isMaximized()
  }
  const saveNow = () => save({ ...window.normalBounds(), isMaximized })
  const saveSoon = () => {
    look()
    clearTimeout(settled)
    settled = setTimeout(saveNow, settling)
  }
  window.on('moved', saveSoon)
  window.on('resized', saveSoon)
  window.on('closed', () => {
    clearTimeout(settled)
    look()
    saveNow()
  })
  saveSoon()
}
