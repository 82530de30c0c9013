import { onTestFinished, vi } from 'vitest'
import type { RecognitionType } from './hear-speech.ts'

/** A browser that hears what the test says, and speaks without a sound. */
export function openSpeech() {
  type Recognition = InstanceType<RecognitionType>
  let listening: Recognition | null = null
  class QuietRecognition implements Recognition {
    continuous = false
    interimResults = false
    lang = ''
    onresult: Recognition['onresult'] = null
    onerror: Recognition['onerror'] = null
    onend: Recognition['onend'] = null
    start() {
      listening = this
    }
    abort() {
      if (listening === this) listening = null
    }
  }
  vi.stubGlobal('SpeechRecognition', QuietRecognition)
  const spoken: SpeechSynthesisUtterance[] = []
  vi.spyOn(speechSynthesis, 'speak').mockImplementation((utterance) => void spoken.push(utterance))
  vi.spyOn(speechSynthesis, 'cancel').mockReturnValue()
  onTestFinished(() => {
    vi.unstubAllGlobals()
    vi.restoreAllMocks()
    localStorage.clear()
  })
  return {
    isListening: () => listening !== null,
    /** All that was said since it listens, in parts. */
    hear: (...parts: string[]) => listening?.onresult?.({ results: parts.map((transcript) => [{ transcript }]) }),
    endHearing(error?: string) {
      const ended = listening
      listening = null
      if (error) ended?.onerror?.({ error })
      ended?.onend?.()
    },
    spoken: () => spoken.map(({ text }) => text),
    /** The last text has been heard to its end. */
    endSpeaking: () => spoken.at(-1)?.dispatchEvent(new Event('end')),
  }
}
