import { pageUrl } from '#platform/shell/urls.ts'
import type { DesktopInitialState, DesktopOs } from '#shared/ipc/initial-state.ts'
import { APP_ORIGIN, isTrustedOriginUrl, originOf } from '#shared/ipc/trusted-origin.ts'
import { recordOf } from '#shared/json/fields.ts'
import { darklit } from '#shared/theme/darklit.ts'
import type { ShellPort } from './shell-port.ts'

const stateArgument = '--vx-desktop-state='
const systems: Record<string, DesktopOs> = { darwin: 'macos', win32: 'windows', linux: 'linux' }

/** What a page is told about the program when it starts; null for a page that gets no bridge. */
export function resolveBridgeState(
  { isMainFrame, args, platform }: Pick<ShellPort, 'isMainFrame' | 'args' | 'platform'>,
  page = pageUrl(),
): DesktopInitialState | null {
  if (!isMainFrame) return null
  const state = readDesktopStateArgument(args)
  const trust = { isPackaged: !state?.isDevBuild, devOrigin: state?.origin }
  if (!isTrustedOriginUrl(page, trust)) return null
  const origin = originOf(page)
  const isMeant = origin === APP_ORIGIN || origin === state?.origin
  return state && isMeant ? state : defaultDesktopInitialState(platform)
}

/** The state that the window was created with. Where there are two, neither counts. */
export function readDesktopStateArgument(args: readonly string[]): DesktopInitialState | null {
  const [given, another] = args.filter((arg) => arg.startsWith(stateArgument))
  if (given === undefined || another !== undefined) return null
  try {
    const state: unknown = JSON.parse(decodeURIComponent(given.slice(stateArgument.length)))
    return isValidDesktopInitialState(state) ? state : null
  } catch {
    return null
  }
}

/** For trusted pages in windows that have no state of their own. */
export function defaultDesktopInitialState(platform: string): DesktopInitialState {
  return {
    bridgeVersion: 1,
    origin: APP_ORIGIN,
    os: systems[platform] ?? 'linux',
    version: '1.0.0',
    channel: 'prod',
    commit: '',
    isDevBuild: false,
    appVersionLabel: '1.0.0',
    cwd: '',
    recentCwds: [],
    theme: {
      id: darklit.id,
      isDark: true,
      backgroundColor: darklit.windowBackgroundHex,
      symbolColor: darklit.windowSymbolHex,
    },
    nativeTheme: {
      shouldUseDarkColors: true,
      shouldUseHighContrastColors: false,
      shouldDifferentiateWithoutColor: false,
    },
    navigation: { canGoBack: false, canGoForward: false },
    systemLocale: 'en-US',
    devWallet: false,
  }
}

export function isValidDesktopInitialState(value: unknown): value is DesktopInitialState {
  const { bridgeVersion, origin, os } = recordOf(value) ?? {}
  const isKnownOs = Object.values(systems).some((system) => system === os)
  return bridgeVersion === 1 && origin !== '' && isKnownOs && isLike(value, defaultDesktopInitialState(''))
}

/** Whether a value has all fields of the example, each of the same kind. Lists hold texts. */
function isLike(value: unknown, example: unknown): boolean {
  if (Array.isArray(example)) return Array.isArray(value) && value.every((entry) => typeof entry === 'string')
  const fields = recordOf(example)
  const record = recordOf(value)
  if (!fields || !record) return !fields && typeof value === typeof example
  return Object.entries(fields).every(([name, field]) => isLike(record[name], field))
}
