import { readFileSync } from 'node:fs'
import type { WindowOptions } from '#platform/shell/types.ts'
import { desktopChannelTable } from '#shared/ipc/channels.ts'
import type { DesktopInitialState } from '#shared/ipc/initial-state.ts'
import { builtFile } from '../../base/files/built-file.ts'

/** What a window needs so that its pages can reach the main process. */
export function pageBridge(state?: DesktopInitialState): NonNullable<WindowOptions['bridge']> {
  return {
    script: readFileSync(builtFile('bridge.js'), 'utf8'),
    args: state ? [`--vx-desktop-state=${encodeURIComponent(JSON.stringify(state))}`] : [],
    channels: desktopChannelTable,
  }
}
