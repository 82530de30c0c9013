import type { AppMessage } from '../transcript.ts'

/** Whether the person talks with the assistant just now, and whether it hears them. */
export type VoiceCall = 'none' | 'open' | 'muted'

/** The conversation by voice as seen from elsewhere on the page. It keeps what is said in it to itself. */
export interface VoiceMessages {
  /** Begins one. */
  ToggledVoiceView: {}
  VoiceToggledMute: {}
  VoiceDisconnectRequested: {}
  /** Where its key is set. */
  RequestedOpenVoiceSettings: {}
  VoiceCallChanged: { call: VoiceCall }
  /** The assistant hands a task to an agent. Unless it shall be seen, the page stays as it is. */
  VoiceBeganChat: VoiceChat
}

export interface VoiceChat {
  readonly conversationId: string
  readonly prompt: string
  readonly openOnScreen: boolean
  /** What was said in it before, if the page doesn't hold that anyway. */
  readonly before?: StoredTranscript
}

export interface StoredTranscript {
  readonly messages: readonly AppMessage[]
  readonly earlier?: string
  readonly lastEventSeq?: number
}
