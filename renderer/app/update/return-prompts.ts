import { set } from '#platform/page/index.ts'
import { joinOpenDrafts } from '../../session/drafts.ts'
import type { AppModel } from '../model/app-model.ts'
import type { SentPrompt } from '../model/composer-fields.ts'
import { openDraftOf } from '../model/unsent.ts'
import { composePromptText, readSentPrompt } from './compose-prompt.ts'

/** The conversation that a prompt went to. */
export const placeOf = ({ begins, conversationId }: SentPrompt): string => begins ?? conversationId

/** The agent doesn't have it: it stands in front of what was written since. */
export function returnPrompt(model: AppModel, prompt: SentPrompt): AppModel {
  const returned = openDraftOf(prompt)
  return set(model, {
    found: model.found ? joinOpenDrafts(returned, model.found) : returned,
    draftRecord: model.draftRecord ?? { id: prompt.id, createdAtMs: prompt.createdAtMs },
  })
}

/**
 * A page was closed before it heard whether the agent has its prompt. It comes back, unless the transcript ends with it, or the
 * conversation that it began is there.
 */
export function returnUntaken(model: AppModel): AppModel {
  const { conversationId, conversations, loadingConversationId, messages, sentPrompts, submitting } = model
  if (submitting || loadingConversationId) return model
  const last = messages.findLast(({ role }) => role === 'user')
  const isTaken = (prompt: SentPrompt) => {
    if (prompt.begins) return conversations.some(({ id }) => id === prompt.begins)
    const text = composePromptText(prompt)
    return (
      last !== undefined && (text === '' || last.text === text || readSentPrompt(last).prompt === prompt.text.trim())
    )
  }
  const left = sentPrompts.filter((prompt) => prompt.conversationId === conversationId)
  const others = sentPrompts.filter((prompt) => !left.includes(prompt))
  return left.filter((prompt) => !isTaken(prompt)).reduceRight(returnPrompt, set(model, { sentPrompts: others }))
}
