export const canSpeak = (): boolean => 'speechSynthesis' in globalThis

/** Speaks texts one after the other, with the browser's own voice. */
export class SpeechQueue {
  readonly #onIdle: () => void
  #waiting: string[] = []
  /** Browsers forget an utterance that nobody holds, and never tell its end. */
  #current: SpeechSynthesisUtterance | null = null

  /** Hears when the last text has been spoken, but not of `silence`. */
  constructor(onIdle: () => void) {
    this.#onIdle = onIdle
  }

  get isSpeaking(): boolean {
    return this.#current !== null
  }

  add(texts: readonly string[], rate: number): void {
    this.#waiting.push(...texts)
    if (!this.#current) this.#next(rate)
  }

  silence(): void {
    this.#waiting = []
    if (!this.#current) return
    this.#current = null
    speechSynthesis.cancel()
  }

  #next(rate: number) {
    const text = this.#waiting.shift()
    if (text === undefined) {
      this.#current = null
      this.#onIdle()
      return
    }
    const utterance = new SpeechSynthesisUtterance(text)
    utterance.rate = rate
    utterance.onend = utterance.onerror = () => {
      if (this.#current === utterance) this.#next(rate)
    }
    this.#current = utterance
    speechSynthesis.speak(utterance)
  }
}
