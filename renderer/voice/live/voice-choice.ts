import { DEFAULT_VOICE_NAME, type VoiceThinkingLevel } from '#shared/contracts/voice.ts'
import { parseRecord } from '#shared/json/fields.ts'
import { oneOf, recordReader, trimmed } from '#shared/json/readers.ts'

const KEY = 'vx_bare_voice_prefs_v1'

/** How the assistant speaks, as this browser remembers it. */
export interface VoiceChoice {
  readonly voiceName: string
  readonly thinkingLevel: VoiceThinkingLevel
}

export const thinkingLevels = ['MINIMAL', 'LOW', 'MEDIUM', 'HIGH'] as const

const read = recordReader<VoiceChoice>({
  voiceName: trimmed(DEFAULT_VOICE_NAME),
  thinkingLevel: oneOf(thinkingLevels, 'MINIMAL'),
})

export function readVoiceChoice(): VoiceChoice {
  try {
    return read(parseRecord(localStorage.getItem(KEY) ?? ''))
  } catch {
    return read({}) // the browser keeps nothing for this page
  }
}

export function saveVoiceChoice(choice: VoiceChoice): void {
  try {
    localStorage.setItem(KEY, JSON.stringify(choice))
  } catch {
    // It holds until the page is loaded again.
  }
}
