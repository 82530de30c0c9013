import type { VoiceServiceSettings } from '../settings.ts'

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
  saveSettings(change: Partial<VoiceServiceSettings>): void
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
