/** Colours, motion and type of the program's one theme. The pages' style sheet repeats them as custom properties. */
export const DesignTokens = {
  void: '#000000',
  surface0: '#09090b',
  surface1: '#0e0e11',
  surface2: '#141418',
  surface3: '#1c1c21',
  hairlineSubtle: 'rgba(255, 255, 255, 0.05)',
  hairline: 'rgba(255, 255, 255, 0.08)',
  hairlineStrong: 'rgba(255, 255, 255, 0.16)',
  inkPrimary: '#f5f5f7',
  inkBody: '#a1a1a6',
  inkMuted: '#78787e',
  inkFaint: '#48484d',
  inkInverse: '#09090b',
  semOk: '#4ade80',
  semAlert: '#f06458',
  semInfo: '#7aa2c4',
  semWarn: '#f59e0b',
  ease: 'cubic-bezier(0.22, 1, 0.36, 1)',
  durFastMs: 140,
  durBaseMs: 220,
  durRingMs: 1100,
  fontSans: '"Inter Variable", "Inter", -apple-system, BlinkMacSystemFont, "Segoe UI", sans-serif',
  fontMono: '"JetBrains Mono", "Commit Mono", ui-monospace, SFMono-Regular, Menlo, monospace',
  fontFeatureSettings: '"cv02" 1, "cv03" 1, "cv04" 1, "cv11" 1',
} as const

/** The theme as settings and pages know it: its names, its window colours and a small palette to preview it. */
export const darklit = {
  id: 'darklit',
  label: 'Darklit',
  polarity: 'dark',
  description: 'Inter on black.',
  windowBackgroundHex: DesignTokens.void,
  windowSymbolHex: DesignTokens.inkPrimary,
  swatch: {
    canvasBg: DesignTokens.void,
    sidebarBg: DesignTokens.surface0,
    fg: DesignTokens.inkPrimary,
    mutedFg: DesignTokens.inkMuted,
    border: DesignTokens.hairline,
    accentBg: DesignTokens.inkPrimary,
    accentFg: DesignTokens.inkInverse,
    syntax1: '#e6b673',
    syntax2: '#7aa2c4',
    syntax3: '#a9c4dc',
    syntax4: '#f0857b',
    diffAddedBg: '#4ade8024',
    diffAddedFg: DesignTokens.semOk,
    diffRemovedBg: '#f0645824',
    diffRemovedFg: DesignTokens.semAlert,
  },
} as const

export type ColorTheme = typeof darklit
export type ColorThemeId = ColorTheme['id']

/** What a page tells the main process about the theme that it shows, so that the window's frame can match. */
export interface ThemeSnapshot {
  readonly id: string
  readonly isDark: boolean
  readonly backgroundColor: string
  readonly symbolColor: string
}

/** The tokens by the role they play in a standalone document. */
export const semanticThemeTokens = {
  themeId: darklit.id,
  colorScheme: darklit.polarity,
  surface: DesignTokens.void,
  surfaceElevated: DesignTokens.surface1,
  ink: DesignTokens.inkPrimary,
  inkBody: DesignTokens.inkBody,
  inkMuted: DesignTokens.inkMuted,
  border: DesignTokens.hairline,
  borderStrong: DesignTokens.hairlineStrong,
  accentBg: DesignTokens.inkPrimary,
  accentFg: DesignTokens.inkInverse,
  fontSans: DesignTokens.fontSans,
  fontMono: DesignTokens.fontMono,
} as const
