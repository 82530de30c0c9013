import { set } from '#platform/page/index.ts'
import { SteerVoice } from '../../voice/live/begin-voice.ts'
import type { AppHandlers } from '../model/app-shape.ts'
import type { VoiceMessages } from '../model/messages/voice.ts'
import { openSettingsSection } from './open-settings.ts'

export const voiceHandlers: AppHandlers<VoiceMessages> = {
  // It stands beside the composer.
  ToggledVoiceView: (model) => [set(model, { activeView: 'chat', settingsOpen: false }), SteerVoice({ wish: 'begin' })],
  VoiceToggledMute: (model) => [model, SteerVoice({ wish: 'mute' })],
  VoiceDisconnectRequested: (model) => [model, SteerVoice({ wish: 'end' })],
  RequestedOpenVoiceSettings: (model, _, { page }) =>
    openSettingsSection(model, page, { id: 'voice', testId: 'app-settings-voice' }),
  VoiceCallChanged: (model, { call }) => set(model, { voiceCall: call }),
}
