import { execFileSync } from 'node:child_process'
import type { ShellCapabilities, ShellWindows } from '../types.ts'
import { desktopEntryName } from './links.ts'
import { hasTool, runTool } from './tool.ts'

/** The application's icon in the dock or task bar, and the settings that a desktop keeps for all programs. */
export interface Dock {
  readonly capabilities: Pick<ShellCapabilities, 'badge' | 'attention'>
  setBadge(count: number): void
  requestAttention(): void
  userDefault(name: string): string
}

export function createDock(options: {
  windows: Pick<ShellWindows, 'on'>
  env: NodeJS.ProcessEnv
  /** macOS only: the browser's own icon carries the text. */
  setDockTile(label: string): void
}): Dock {
  const { env, windows } = options
  const isMac = process.platform === 'darwin'
  const hasLauncher = process.platform === 'linux' && hasTool('gdbus', env)

  /** Docks on Linux listen for this signal; `properties` are written in GVariant's text format. */
  function updateLauncher(properties: string): void {
    if (!hasLauncher) return
    const signal = ['--signal', 'com.canonical.Unity.LauncherEntry.Update']
    const path = ['--object-path', '/com/canonical/unity/launcherentry/1']
    const application = `'application://${desktopEntryName}'`
    void runTool('gdbus', ['emit', '--session', ...path, ...signal, application, properties], env)
  }

  let urgent = false
  function setUrgent(on: boolean): void {
    if (urgent === on) return
    urgent = on
    updateLauncher(`{'urgent': <${on}>}`)
  }
  windows.on('created', (window) => window.on('focus', () => setUrgent(false)))

  return {
    capabilities: { badge: isMac || hasLauncher, attention: hasLauncher },
    setBadge(count) {
      if (isMac) options.setDockTile(count > 0 ? String(count) : '')
      else updateLauncher(`{'count': <int64 ${Math.trunc(count)}>, 'count-visible': <${count > 0}>}`)
    },
    requestAttention: () => setUrgent(true),
    userDefault(name) {
      if (!isMac) return ''
      try {
        return execFileSync('defaults', ['read', '-g', name], { encoding: 'utf8', stdio: 'pipe' }).trim()
      } catch {
        return '' // not set
      }
    },
  }
}
