/** What browsers have of the Web Speech API's recognition. */
interface Recognition {
  continuous: boolean
  interimResults: boolean
  lang: string
  onresult: ((event: { readonly results: Iterable<Iterable<{ readonly transcript: string }>> }) => void) | null
  onerror: ((event: { readonly error?: string; readonly message?: string }) => void) | null
  onend: (() => void) | null
  start(): void
  abort(): void
}
export type RecognitionType = new () => Recognition

const browser = globalThis as { SpeechRecognition?: RecognitionType; webkitSpeechRecognition?: RecognitionType }
const findRecognition = () => browser.SpeechRecognition ?? browser.webkitSpeechRecognition

export const canHearSpeech = (): boolean => findRecognition() !== undefined

interface Listener {
  /** All that was said since the beginning. The last words may still change. */
  onHeard(text: string): void
  /** The browser has ended it by itself, in silence without an error. */
  onEnded(error: string | null): void
}

/** Listens to the person with the browser's recognition. Call the result to end it; nothing is heard after that. */
export function hearSpeech({ onEnded, onHeard }: Listener): () => void {
  const Recognition = findRecognition()
  if (!Recognition) throw new Error('Speech recognition requires Chrome, Safari, or Vantrel Desktop / iOS.')
  const recognition = new Recognition()
  let error: string | null = null
  recognition.continuous = true
  recognition.interimResults = true
  recognition.lang = navigator.language || 'en-US'
  recognition.onresult = ({ results }) => {
    const parts = [...results].map(([likeliest]) => likeliest?.transcript ?? '')
    onHeard(parts.join(' ').replace(/\s+/g, ' ').trim())
  }
  // An end always follows.
  recognition.onerror = ({ error: code = 'voice-error', message }) => {
    if (code !== 'no-speech') error = refusals[code] ?? (message || `Speech recognition error (${code}).`)
  }
  recognition.onend = () => onEnded(error)
  recognition.start()
  return () => {
    recognition.onresult = recognition.onerror = recognition.onend = null
    recognition.abort()
  }
}

const refused = 'Microphone permission was denied.'
const refusals: Readonly<Record<string, string>> = { 'not-allowed': refused, 'service-not-allowed': refused }
