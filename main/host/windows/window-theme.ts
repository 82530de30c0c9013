import type { ShellWindow } from '#platform/shell/types.ts'
import type { NativeThemeState } from '#shared/ipc/initial-state.ts'
import { darklit, type ThemeSnapshot } from '#shared/theme/darklit.ts'
import { getDesktopStore } from '../../base/settings/desktop-store.ts'
import { desktopShell } from '../../base/shell.ts'

/** The colours of a window's frame. There is one theme so far, so every id gets its colours. */
export function windowThemeFor(id: string): ThemeSnapshot {
  const { windowBackgroundHex: backgroundColor, windowSymbolHex: symbolColor } = darklit
  return { id, isDark: true, backgroundColor, symbolColor }
}

/** What new windows begin with: the theme that a page reported last, or the one in the settings. */
export function currentWindowTheme(): ThemeSnapshot {
  const store = getDesktopStore()
  return windowThemeFor(store.getThemeSnapshot()?.id ?? store.getPrefs().colorTheme)
}

export function applyWindowTheme(window: ShellWindow, { backgroundColor }: ThemeSnapshot): void {
  desktopShell.theme.source = 'dark'
  window.setBackgroundColor(backgroundColor)
}

export function applyThemeToAllWindows(theme: ThemeSnapshot): void {
  for (const window of desktopShell.windows.all()) applyWindowTheme(window, theme)
}

/** How the person's desktop looks. */
export function readNativeThemeState(): NativeThemeState {
  const { shouldUseDarkColors, shouldUseHighContrastColors, shouldDifferentiateWithoutColor } = desktopShell.theme
  return { shouldUseDarkColors, shouldUseHighContrastColors, shouldDifferentiateWithoutColor }
}
