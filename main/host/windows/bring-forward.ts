import type { ShellWindow } from '#platform/shell/types.ts'

/** Puts a window before a person, wherever it was. */
export function bringForward(window: ShellWindow): void {
  if (window.isMinimized()) window.restore()
  window.focus()
}
