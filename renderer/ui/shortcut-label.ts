import { isMacPlatform } from './headless/document/platform.ts'

/** How a shortcut with the system's command key is written: `⌘.` or `Ctrl+.`. */
export const shortcutLabel = (key: string): string => (isMacPlatform() ? `⌘${key}` : `Ctrl+${key}`)

/** With the shift key, too. */
export const shiftedShortcutLabel = (key: string): string => (isMacPlatform() ? `⌘⇧${key}` : `Ctrl+Shift+${key}`)
