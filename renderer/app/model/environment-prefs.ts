/*
 * Keeps the last choice of where chats run in `localStorage`. Writing merges into the raw record,
 * and checking is left to reading, so broken or blocked storage gives the defaults and not an
 * error.
 */
import { type JsonRecord, recordOf } from '#shared/json/fields.ts'
import { oneOf, recordReader, textOrNull, trimmed } from '#shared/json/readers.ts'
import { defaultEnvironmentPrefs, type EnvironmentPrefs } from './environments.ts'

const KEY = 'vx.bare.environment.prefs.v1'

/** Where this browser's chats ran last. */
export function readEnvironmentPrefs(): EnvironmentPrefs {
  const prefs = readPrefs(readStored())
  // A desktop target without a host's id would point nowhere, so it becomes the cloud.
  return { ...prefs, activeTargetKind: prefs.activeDesktopHostId ? prefs.activeTargetKind : 'cloud' }
}

/** What isn't given stays as it is. */
export function writeEnvironmentPrefs(change: Partial<EnvironmentPrefs>): void {
  try {
    localStorage.setItem(KEY, JSON.stringify({ ...readStored(), ...change }))
  } catch {
    // The choice still holds until the page is left.
  }
}

function readStored(): JsonRecord {
  try {
    return recordOf(JSON.parse(localStorage.getItem(KEY) ?? '{}')) ?? {}
  } catch {
    return {}
  }
}

const readPrefs = recordReader<EnvironmentPrefs>({
  activeEnvId: trimmed(defaultEnvironmentPrefs.activeEnvId),
  activeTargetKind: oneOf(['cloud', 'desktop'], 'cloud'),
  activeDesktopHostId: textOrNull,
  activeDesktopCwd: textOrNull,
  localPairedOrigin: (value) => {
    const origin = textOrNull(value)?.replace(/\/+$/, '')
    return origin && /^https?:\/\//.test(origin) ? origin : null
  },
})
