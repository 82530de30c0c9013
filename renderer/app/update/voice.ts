/*
 * Turns voice messages into SteerVoice commands and changes of the page, and submits the prompts
 * with which the assistant begins a chat. For a chat that isn't on screen, beginChat first builds
 * the page as if it were, through goTo, and submits there. Then it either keeps that page or hands
 * the step to leaveBehind together with the model from before.
 */
import { type Fresh, set } from '#platform/page/index.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppHandlers, AppStep } from '../model/app-shape.ts'
import { SteerVoice } from '../model/begin-voice.ts'
import { SetAppConversation } from '../model/commands/conversations.ts'
import type { VoiceChat, VoiceMessages } from '../model/messages/voice.ts'
import type { PageFacts } from '../model/page-facts.ts'
import { showChat, showConversation } from '../model/show-conversation.ts'
import { leaveBehind } from './leave-behind.ts'
import { openSettingsSection } from './open-settings.ts'
import { submitPrompt, tellRefusal } from './submit-prompt.ts'

export const voiceHandlers: AppHandlers<VoiceMessages> = {
  // It stands beside the composer.
  ToggledVoiceView: (model) => [set(model, { activeView: 'chat', settingsOpen: false }), SteerVoice({ wish: 'begin' })],
  VoiceToggledMute: (model) => [model, SteerVoice({ wish: 'mute' })],
  VoiceDisconnectRequested: (model) => [model, SteerVoice({ wish: 'end' })],
  RequestedOpenVoiceSettings: (model, _, { page }) =>
    openSettingsSection(model, page, { id: 'voice', testId: 'app-settings-voice' }),
  VoiceCallChanged: (model, { call }) => set(model, { voiceCall: call }),
  VoiceBeganChat: (model, chat, { page }, fresh) => beginChat(model, chat, page, fresh),
}

function beginChat(model: AppModel, chat: VoiceChat, page: PageFacts, fresh: Fresh): AppStep {
  const { conversationId, openOnScreen, prompt } = chat
  const isShown = conversationId === model.conversationId
  const target = isShown ? model : goTo(model, chat, page)
  const traits = { isBehind: !isShown && !openOnScreen }
  const step = submitPrompt(target, { text: prompt, action: 'steer', traits }, page, fresh)
  // A string is a refusal. It is told on `model`, not on `target`, so the person stays where they
  // were.
  if (typeof step === 'string') return [tellRefusal(model, step)]
  const [begun, ...requests] = step
  if (isShown) return [openOnScreen ? showChat(begun, page) : begun, ...requests]
  // The conversation is set before the prompt's own requests are made.
  return openOnScreen ? [begun, SetAppConversation({ conversationId }), ...requests] : leaveBehind(model, step)
}

/** The page as if the person had gone to that chat. */
function goTo(model: AppModel, { before, conversationId }: VoiceChat, page: PageFacts): AppModel {
  const { backgroundThreads, cwd } = model
  const known = backgroundThreads[conversationId]
  const stored = before && {
    conversationId,
    activeTurnId: '',
    submitting: false,
    streaming: false,
    cwd,
    lastSyncedSeq: before.lastEventSeq ?? 0,
    messages: before.messages,
    earlier: before.earlier,
  }
  // A thread that is already in the background wins, because the stored one is marked idle and
  // would wipe out a turn that is running.
  const thread = known ?? stored
  const threads = thread ? { ...backgroundThreads, [conversationId]: thread } : backgroundThreads
  const [shown] = showConversation(set(model, { backgroundThreads: threads }), { id: conversationId }, page)
  // Only the model of showConversation is kept and its requests are dropped, so nothing would come
  // to end the loading.
  return set(shown, { loadingConversationId: '' })
}
