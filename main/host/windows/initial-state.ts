/*
 * Gathers what pages are told about the program: a summary, and the fuller state for a new window,
 * which contains that summary. Both ask a replaceable source for the workspace at the moment of
 * the call, so they follow the folder in use. Building the fuller state also changes something:
 * the first call uses up the folder asked for at launch.
 */
import type { DesktopInitialState, DesktopStateSummary } from '#shared/ipc/initial-state.ts'
import { desktopOs, getAppVersionLabel, getBuildInfo, isDevelopmentBuild } from '../../base/env/build-info.ts'
import { isDevWalletOn } from '../../base/env/dev-wallet.ts'
import { askedFolder, resolveLaunchWorkspace } from '../../base/env/launch-workspace.ts'
import { rendererOrigin } from '../../base/env/renderer-address.ts'
import type { WorkspaceState } from '../../base/settings/desktop-store.ts'
import { desktopShell } from '../../base/shell.ts'
import { currentWindowTheme, readNativeThemeState } from './window-theme.ts'

let currentWorkspace: () => WorkspaceState = resolveLaunchWorkspace

/** Once an agent can work in other folders than the first one, whoever knows where tells new windows. */
export function setWorkspaceSource(source: () => WorkspaceState): void {
  currentWorkspace = source
}

/** What any page may know of the program. */
export function readStateSummary(): DesktopStateSummary {
  const { cwd, recentCwds } = currentWorkspace()
  const { version, channel, commit } = getBuildInfo()
  return {
    os: desktopOs,
    cwd,
    recentCwds,
    version,
    channel,
    commit,
    isDevBuild: isDevelopmentBuild(),
    appVersionLabel: getAppVersionLabel(),
  }
}

let isFirst = true

/** What a new window's page begins with. */
export function buildDesktopInitialState(): DesktopInitialState {
  // Only the first call looks at the command line. Later ones get false, which spreads to nothing,
  // so their state has no `askedFolder` field at all.
  const asked = isFirst && askedFolder(process.argv.slice(2))
  isFirst = false
  return {
    ...readStateSummary(),
    ...(asked && { askedFolder: asked }),
    bridgeVersion: 1,
    origin: rendererOrigin('index.html'),
    theme: currentWindowTheme(),
    nativeTheme: readNativeThemeState(),
    navigation: { canGoBack: false, canGoForward: false },
    systemLocale: desktopShell.app.locale,
    devWallet: isDevWalletOn(),
  }
}
