import { type Fresh, set } from '#platform/page/index.ts'
import { joinOpenDrafts } from '../../session/drafts.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppStep } from '../model/app-shape.ts'
import { removeBackgroundThread } from '../model/background-threads.ts'
import { SetAppConversation } from '../model/commands/conversations.ts'
import { FocusComposer } from '../model/commands/page.ts'
import { StoreUnsent } from '../model/commands/unsent.ts'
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

/** The first prompt of a chat was refused, so nobody else knows that there is one: it is a new chat again. */
export function beginAnew(model: AppModel, prompt: SentPrompt, fresh: Fresh): AppStep {
  const { begins = '', ...written } = prompt
  const { projectId = null, workspace: cwd } = model.conversations.find(({ id }) => id === begins) ?? {}
  const next = set(model, {
    conversations: model.conversations.filter(({ id }) => id !== begins),
    backgroundThreads: removeBackgroundThread(model.backgroundThreads, begins),
  })
  // The next new chat has it.
  if (begins !== model.conversationId) {
    return [next, StoreUnsent({ ...written, id: fresh.uuid(), accountId: '', state: 'draft', ...(cwd && { cwd }) })]
  }
  const empty = set(next, { conversationId: '', messages: [], newChatProjectId: projectId })
  // Whoever has come back to the window meanwhile has told the host of that chat.
  return [returnPrompt(empty, prompt), SetAppConversation({ conversationId: '' }), FocusComposer()]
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
