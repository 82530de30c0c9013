import type { VoiceSettings } from '../settings.ts'

/** How a chat hears the person and speaks to them. */
export interface ChatVoice {
  /** Tells at once how it stands, then what happens. Call the result to end it; without a listener nothing stays on. */
  subscribe(listener: (news: ChatVoiceNews) => void): () => void
  /** Begins what isn't on, and ends what is. */
  toggle(what: VoiceMode): void
  /** Cuts an answer short, else it ends whatever is on. */
  stop(): void
  /** Reads a text out. The same message again silences it. */
  speak(text: string, messageId?: string): void
  /** Reads an answer out while it is being written: in a conversation, or always if the person wants that. */
  followAnswer(answer: WrittenAnswer): void
  saveSettings(change: Partial<VoiceSettings>): void
}

export type VoiceMode = 'conversation' | 'dictation'

export interface WrittenAnswer {
  readonly id: string
  /** All that there is of it. */
  readonly text: string
  readonly isWhole: boolean
}

export type ChatVoiceNews =
  | { readonly kind: 'changed'; readonly view: ChatVoiceView }
  /** For the composer. */
  | { readonly kind: 'dictated'; readonly text: string }
  /** A prompt, which is sent as it is. */
  | { readonly kind: 'said'; readonly text: string }

/** What the composer shows of it. */
export interface ChatVoiceView {
  readonly voiceState: 'off' | 'dictating' | 'listening' | 'thinking' | 'speaking' | 'error'
  /** A conversation is on. */
  readonly voiceDuplexActive: boolean
  /** From 0 to 1. */
  readonly voiceLevel: number
  readonly voicePartial: string
  readonly voiceError: string | null
}

const silent: ChatVoiceView = {
  ...{ voiceState: 'off', voiceDuplexActive: false, voiceLevel: 0, voicePartial: '', voiceError: null },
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
