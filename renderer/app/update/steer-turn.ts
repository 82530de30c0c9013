import { type Fresh, set } from '#platform/page/index.ts'
import { redactCloudTunnelInvites } from '#shared/net/cloud-invite.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppStep } from '../model/app-shape.ts'
import { FollowThread, StreamDelta } from '../model/commands/page.ts'
import { SaveAppAssistantTurn, SaveAppUserMessage, SubmitAppPrompt } from '../model/commands/turns.ts'
import type { AppMessage } from '../model/transcript.ts'
import { addPrompt } from './add-prompt.ts'
import { composePromptText } from './compose-prompt.ts'
import { mentionedModel, type TurnPrompt } from './start-turn.ts'
import { modelName } from './starting-status.ts'

/** Hands a prompt to the agent while it works. What it has said so far ends there, and the reply goes on below. */
export function steerTurn(model: AppModel, prompt: TurnPrompt, fresh: Fresh): AppStep {
  const { attachments, fileAttachments } = prompt
  const { conversationId, cwd, selectedModel } = model
  const text = composePromptText(prompt)
  const shownText = redactCloudTunnelInvites(text)
  const activeTurnId = fresh.uuid()
  const { messages, said } = endReply(model.messages)
  const savesToCloud = model.authState === 'signed_in' && conversationId !== ''

  const shown = { text: shownText, attachments, fileAttachments }
  const status = { statusPhase: 'Steering', statusDetail: modelName(model, selectedModel) }

  const next = set(model, {
    ...addPrompt(set(model, { messages }), shown, { startedAtMs: fresh.now, model: selectedModel, ...status }),
    ...{ activeTurnId, submitting: true, streaming: true },
  })
  return [
    next,
    StreamDelta({ conversationId, kind: 'end' }),
    savesToCloud &&
      model.activeTurnId !== '' &&
      said &&
      SaveAppAssistantTurn({
        conversationId,
        turnId: model.activeTurnId,
        text: said.rawText,
        activity: said.activity,
        errorText: said.errorText,
        ending: 'finished',
        cwd,
        model: selectedModel,
      }),
    SubmitAppPrompt({
      conversationId,
      text,
      attachments,
      fileAttachments,
      model: mentionedModel(prompt),
      delivery: 'steer',
    }),
    savesToCloud &&
      SaveAppUserMessage({
        conversationId,
        turnId: activeTurnId,
        text: shownText,
        attachments,
        cwd,
        isFirstMessage: false,
        model: selectedModel,
      }),
    FollowThread(),
  ]
}

/** A reply in which the agent has neither said nor done anything yet goes away. */
function endReply(messages: readonly AppMessage[]): { messages: readonly AppMessage[]; said?: AppMessage } {
  const reply = messages.at(-1)
  if (reply?.role !== 'assistant') return { messages }
  const { activity, errorText, rawText } = reply
  if (!rawText.trim() && !errorText.trim() && activity.length === 0) return { messages: messages.slice(0, -1) }
  const said = {
    ...reply,
    text: rawText,
    streaming: false,
    fadeActive: false,
    activity: activity.map((item) => (item.running && item.kind !== 'subagent' ? { ...item, running: false } : item)),
  }
  return { messages: messages.with(-1, said), said }
}
