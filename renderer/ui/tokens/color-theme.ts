import { type ColorTheme, type ColorThemeId, darklit, type ThemeSnapshot } from '#shared/theme/darklit.ts'

const colorKey = 'vx.color.theme.v1'
const modeKey = 'vx.theme.mode.v1'

export const isKnownColorTheme = (id: string): id is ColorThemeId => id === darklit.id

export const defaultColorTheme = (): ColorThemeId => darklit.id

/** The theme that was stored in this browser. As there is only one, any stored value means it. */
export function readStoredColorTheme(): ColorThemeId | null {
  try {
    const stored = localStorage.getItem(colorKey) ?? localStorage.getItem(modeKey)
    return stored === null ? null : darklit.id
  } catch {
    return null
  }
}

/**
 * Puts the theme on the document. Unless `persist` is false, also remembers it and tells the desktop, which colours the
 * window's frame to match.
 */
export function applyColorTheme(_id: ColorThemeId, { persist = true }: { persist?: boolean } = {}): ColorTheme {
  applyDarkDocument()
  if (persist && typeof window !== 'undefined') {
    store()
    reportToDesktop()
  }
  return darklit
}

export function applyDarkDocument(): void {
  if (typeof document === 'undefined') return
  const root = document.documentElement
  root.dataset.theme = darklit.polarity
  root.dataset.themeMode = darklit.polarity
  root.dataset.colorTheme = darklit.id
  root.style.colorScheme = darklit.polarity
  syncThemeMeta()
}

/** Tells the browser the colours that it draws around and behind the page. */
export function syncThemeMeta(): void {
  if (typeof document === 'undefined') return
  document.querySelector('meta[name="theme-color"]')?.setAttribute('content', darklit.windowBackgroundHex)
  document.querySelector('meta[name="color-scheme"]')?.setAttribute('content', darklit.polarity)
}

function store() {
  try {
    localStorage.setItem(colorKey, darklit.id)
    localStorage.setItem(modeKey, darklit.polarity)
  } catch {
    // The page keeps its theme without; it is only not remembered.
  }
}

interface ThemeHost {
  readonly VantrelDesktop?: { readonly theme?: { readonly reportThemeChange?: (theme: ThemeSnapshot) => void } }
}

function reportToDesktop() {
  try {
    ;(window as ThemeHost).VantrelDesktop?.theme?.reportThemeChange?.({
      id: darklit.id,
      isDark: true,
      backgroundColor: darklit.windowBackgroundHex,
      symbolColor: darklit.windowSymbolHex,
    })
  } catch {
    // The report changes only the window's frame.
  }
}
