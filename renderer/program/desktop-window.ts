/*
 * Takes what the host tells of its window and uses it twice: on the document, as attributes,
 * colour theme and sidebar width, and in the starting values of the first model. `dressDocument`
 * shows the state at the start and then registers listeners for later changes. `knownAtStart` adds
 * the desktop's state to what the browser remembers or, without a desktop, a version from the
 * phone shell or the build. A null desktop stands for a page outside the desktop shell throughout.
 */
import { formatVersionLabel } from '#shared/contracts/build.ts'
import type { DesktopInitialState, NativeThemeState } from '#shared/ipc/initial-state.ts'
import type { KnownAtStart } from '../app/model/app-model.ts'
import { readEnvironmentPrefs } from '../app/model/environment-prefs.ts'
import { initialEnvironments } from '../app/model/environments.ts'
import { FAVORITE_MODELS_KEY, RECENT_MODELS_KEY } from '../app/model/model-choice.ts'
import { NARROW_BELOW_PX, type PageFacts } from '../app/model/page-facts.ts'
import { readPlace } from '../app/model/place.ts'
import { noTeamsProjects } from '../app/model/teams-projects.ts'
import { readStoredActiveTeamId } from '../base/active-team.ts'
import { readSidebarWidth, setSidebarWidth } from '../base/sidebar-width.ts'
import { readStoredStringList } from '../base/stored-lists.ts'
import { readMobileInit } from '../host-bridge/phone-bridge.ts'
import {
  applyColorTheme,
  defaultColorTheme,
  isKnownColorTheme,
  readStoredColorTheme,
} from '../ui/tokens/color-theme.ts'

/** The part of the desktop's bridge that tells of the window. */
export interface DesktopWindow {
  /**
   * The state as it was at the start; later changes come through the two listeners.
   */
  readonly initialState: DesktopInitialState
  /**
   * Gives back no way to stop listening, so each call of `dressDocument` with a desktop adds
   * another listener.
   */
  readonly window: { onFullScreenChange(listener: (on: boolean) => void): void }
  readonly theme: { onNativeThemeChange(listener: (theme: NativeThemeState) => void): void }
}

/** Null in a browser. */
export const findDesktopWindow = (): DesktopWindow | null =>
  (window as { VantrelDesktop?: DesktopWindow }).VantrelDesktop ?? null

/** Tells the style sheets where the page is shown: attributes of the root element follow the window. */
export function dressDocument(desktop: DesktopWindow | null): void {
  const told = desktop?.initialState.theme.id ?? ''
  // The desktop's theme wins if it is a known one, then the stored one, then the default.
  const theme = isKnownColorTheme(told) ? told : (readStoredColorTheme() ?? defaultColorTheme())
  applyColorTheme(theme, { persist: false })
  setSidebarWidth(readSidebarWidth())
  // Theme and sidebar width are set by now, as they matter in a browser too.
  if (!desktop) return

  const { dataset } = document.documentElement
  dataset.desktopHost = 'desktop-shell'
  dataset.desktopOs = desktop.initialState.os
  showNativeTheme(desktop.initialState.nativeTheme)
  desktop.theme.onNativeThemeChange(showNativeTheme)
  desktop.window.onFullScreenChange((on) => {
    // This writes `true` or `false` and never removes the attribute, so a style has to match the
    // value and not its mere presence.
    dataset.desktopFullscreen = String(on)
  })
}

function showNativeTheme(theme: NativeThemeState) {
  const root = document.documentElement
  // Here presence is what counts: false takes the attribute away.
  root.toggleAttribute('data-high-contrast', theme.shouldUseHighContrastColors)
  root.toggleAttribute('data-differentiate-without-color', theme.shouldDifferentiateWithoutColor)
}

/** What the program's first model can hold already. */
export function knownAtStart(desktop: DesktopWindow | null): KnownAtStart {
  const remembered = {
    favoriteModels: readStoredStringList(FAVORITE_MODELS_KEY),
    recentModels: readStoredStringList(RECENT_MODELS_KEY),
    tp: { ...noTeamsProjects, rememberedTeamId: readStoredActiveTeamId() },
    env: { ...initialEnvironments, ...readEnvironmentPrefs() },
    placeBefore: readPlace(),
  }
  if (!desktop) {
    // Without a phone shell both values are undefined; if no label comes of them, the version from
    // the build is used.
    const { appVersion: version, channel } = readMobileInit() ?? {}
    return { ...remembered, appVersion: formatVersionLabel({ version, channel }) ?? readBuildEnvInfo() }
  }
  const state = desktop.initialState
  const cwd = state.cwd.trim()
  // The open folder leads. With `/a` open and `/b`, `/a` and an empty text as recent ones, the
  // list becomes `/a`, `/b`, because a `Set` keeps the first of equal entries in its place.
  const folders = [cwd, ...state.recentCwds.map((folder) => folder.trim())].filter(Boolean)
  return {
    ...remembered,
    cwd,
    // A page that is loaded again goes on where it was.
    askedFolder: remembered.placeBefore ? '' : (state.askedFolder ?? ''),
    recentCwds: [...new Set(folders)],
    appVersion: state.appVersionLabel.trim() || formatVersionLabel(state),
  }
}

/** The version of the page itself; null where it wasn't built, as in tests. */
const readBuildEnvInfo = (): string | null => {
  const { VX_CHANNEL: channel, VX_VERSION: version } = import.meta.env
  return formatVersionLabel({ version, channel })
}

/**
 * `narrow` is a function, so each call sees the width of that moment. A width of 0 doesn't count
 * as narrow.
 */
export const readPageFacts = (desktop: DesktopWindow | null): PageFacts => ({
  desktop: desktop !== null,
  // Phone shells name their system on the root element.
  narrow: () => 'mobileOs' in document.documentElement.dataset || (innerWidth > 0 && innerWidth < NARROW_BELOW_PX),
})
