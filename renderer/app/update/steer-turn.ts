import { type Fresh, set } from '#platform/page/index.ts'
import { redactCloudTunnelInvites } from '#shared/net/cloud-invite.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppStep } from '../model/app-shape.ts'
import { FollowThread } from '../model/commands/page.ts'
import { SubmitAppPrompt } from '../model/commands/turns.ts'
import { addPrompt } from './add-prompt.ts'
import { composePromptText } from './compose-prompt.ts'
import { mentionedModel, type TurnPrompt } from './start-turn.ts'
import { modelName } from './starting-status.ts'

/**
 * Hands a prompt to the agent while it works. What it still says until it has read that belongs to the reply above, so
 * that is stored first.
 */
export function steerTurn(model: AppModel, prompt: TurnPrompt, fresh: Fresh): AppStep {
  const { attachments, fileAttachments } = prompt
  const { conversationId, selectedModel } = model
  const text = composePromptText(prompt)
  const shown = { text: redactCloudTunnelInvites(text), attachments, fileAttachments }
  const turnId = fresh.uuid()
  const reply = {
    startedAtMs: fresh.now,
    model: selectedModel,
    ...{ statusPhase: 'Steering', statusDetail: modelName(model, selectedModel) },
    awaitedTurnId: turnId,
  }
  return [
    set(model, { ...addPrompt(model, shown, reply), submitting: true }),
    SubmitAppPrompt({
      conversationId,
      turnId,
      text,
      attachments,
      fileAttachments,
      model: mentionedModel(prompt),
      delivery: 'steer',
    }),
    FollowThread(),
  ]
}
