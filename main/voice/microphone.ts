import type { ShellMedia } from '#platform/shell/types.ts'
import type { VoiceMicPermission } from '#shared/contracts/voice.ts'

/** Whether the program may use the microphone. `unknown` where the browser asks the person. */
export function readMicPermission(media: ShellMedia): VoiceMicPermission {
  try {
    const permission = media.microphone()
    return permission === 'restricted' ? 'denied' : permission
  } catch {
    return 'unknown'
  }
}

/** The same after the system has asked the person, if it has never done so. */
export async function ensureMicPermission(media: ShellMedia): Promise<VoiceMicPermission> {
  const permission = readMicPermission(media)
  if (permission !== 'not-determined') return permission
  return media.askMicrophone().then(
    (allowed) => (allowed ? 'granted' : 'denied'),
    () => 'unknown',
  )
}
