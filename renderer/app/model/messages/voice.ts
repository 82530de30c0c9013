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
}
