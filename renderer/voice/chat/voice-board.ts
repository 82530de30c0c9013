/*
 * Holds the current voice view and passes news to whoever has subscribed. A change merges into a
 * fresh copy and is stored before it is told, so a listener that reads `view` finds the state it
 * was just told of. News sent through `tell` alone leaves the view as it was.
 */
import type { ChatVoiceNews, ChatVoiceView } from './chat-voice.ts'

const silent: ChatVoiceView = {
  voiceState: 'off',
  voiceDuplexActive: false,
  voiceLevel: 0,
  voicePartial: '',
  voiceError: null,
}

/** How voice stands, and those who want to know. */
export class VoiceBoard {
  #view = silent
  readonly #listeners = new Set<(news: ChatVoiceNews) => void>()
  readonly #onLeft: () => void

  constructor(onLeft: () => void) {
    this.#onLeft = onLeft
  }

  get view(): ChatVoiceView {
    return this.#view
  }

  subscribe(listener: (news: ChatVoiceNews) => void): () => void {
    this.#listeners.add(listener)
    // A newcomer gets the present state at once and needn't wait for the next change.
    listener({ kind: 'changed', view: this.#view })
    return () => {
      this.#listeners.delete(listener)
      if (this.#listeners.size === 0) this.#onLeft()
    }
  }

  change(change: Partial<ChatVoiceView>): void {
    this.#view = { ...this.#view, ...change }
    this.tell({ kind: 'changed', view: this.#view })
  }

  /** Everything has ended. */
  clear(): void {
    this.change(silent)
  }

  tell(news: ChatVoiceNews): void {
    for (const listener of this.#listeners) listener(news)
  }
}
