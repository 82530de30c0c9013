import { listOf, numberOf, parseRecord, textOf } from '#shared/json/fields.ts'
import { flag, oneOf, type Reader, recordReader } from '#shared/json/readers.ts'

const KEY = 'vx.voice.settings.v1'
const LONGEST_DEVICE_ID = 256
const LONGEST_WORD = 50
const MOST_WORDS = 100

/** How a chat hears and speaks, as this browser remembers it. */
export interface VoiceServiceSettings {
  /** Reads answers out also outside of a conversation by voice. */
  readonly autoSpeak: boolean
  /** 1 is the usual one. */
  readonly speechRate: number
  /** So long a pause ends what the person says. */
  readonly vadSilenceCommitMs: number
  // Browsers choose these three by themselves; phones don't.
  readonly bargeInSensitivity: 'low' | 'normal' | 'high'
  readonly microphoneDeviceId: string
  readonly silenceFiltering: boolean

  readonly removeFillerWords: boolean
  /** Names and words as they are written. */
  readonly customDictionary: readonly string[]
}

const between =
  (least: number, most: number, digits: number, fallback: number): Reader<number> =>
  (value) =>
    Number(Math.min(most, Math.max(least, numberOf(value) ?? fallback)).toFixed(digits))

/** Whatever is missing or makes no sense gets its default. */
export const normalizeVoiceSettings = recordReader<VoiceServiceSettings>({
  autoSpeak: flag(false),
  speechRate: between(0.65, 1.8, 2, 1),
  vadSilenceCommitMs: between(400, 3500, 0, 1200),
  bargeInSensitivity: oneOf(['low', 'normal', 'high'], 'normal'),
  microphoneDeviceId(value) {
    const id = textOf(value)?.trim() ?? ''
    return id && id.length <= LONGEST_DEVICE_ID ? id : 'default'
  },
  silenceFiltering: flag(true),
  removeFillerWords: flag(false),
  customDictionary(value) {
    const words = new Map<string, string>()
    for (const word of listOf(value, (said) => textOf(said)?.replace(/\s+/g, ' ').trim())) {
      const key = word.toLowerCase()
      if (word && word.length <= LONGEST_WORD && !words.has(key)) words.set(key, word)
    }
    return [...words.values()].slice(0, MOST_WORDS)
  },
})

export function readVoiceSettings(): VoiceServiceSettings {
  try {
    return normalizeVoiceSettings(parseRecord(localStorage.getItem(KEY) ?? ''))
  } catch {
    return normalizeVoiceSettings({}) // the browser keeps nothing for this page
  }
}

export function saveVoiceSettings(change: Partial<VoiceServiceSettings>): VoiceServiceSettings {
  const settings = normalizeVoiceSettings({ ...readVoiceSettings(), ...change })
  try {
    localStorage.setItem(KEY, JSON.stringify(settings))
  } catch {
    // Nothing can be done about it.
  }
  return settings
}
