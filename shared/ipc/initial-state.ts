import type { ThemeSnapshot } from '../theme/darklit.ts'

export type DesktopOs = 'macos' | 'windows' | 'linux'

export interface NativeThemeState {
  shouldUseDarkColors: boolean
  shouldUseHighContrastColors: boolean
  shouldDifferentiateWithoutColor: boolean
}

export interface NavigationState {
  canGoBack: boolean
  canGoForward: boolean
}

/** Where the buttons of a macOS window stand, in pixels. */
export interface TrafficLightPosition {
  x: number
  y: number
}

/** What a page may ask for at any time. `colorTheme` is known once the runtime has booted. */
export interface DesktopStateSummary {
  os: DesktopOs
  cwd: string
  /** Newest first. */
  recentCwds: readonly string[]
  version: string
  channel: string
  commit: string
  isDevBuild: boolean
  appVersionLabel: string
  colorTheme?: string
}

/** What a window's bridge is created with. */
export interface DesktopInitialState extends Omit<DesktopStateSummary, 'colorTheme'> {
  bridgeVersion: 1
  /** The origin that the page is loaded from. */
  origin: string
  theme: ThemeSnapshot
  nativeTheme: NativeThemeState
  navigation: NavigationState
  systemLocale: string
  /** The folder that the command line has named, for the first window: it opens the newest chat there, else a new one. */
  askedFolder?: string
  /** Developers have switched their wallet on. */
  devWallet: boolean
}
