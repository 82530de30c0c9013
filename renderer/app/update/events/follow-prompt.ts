import { set } from '#platform/page/index.ts'
import type { AgentWorkerEvent } from '#shared/ipc/events.ts'
import { typedPrompt, withoutRecall } from '#shared/text/prompt-context.ts'
import { conversationTitleFromText } from '../../../session/conversation-title.ts'
import type { AppModel } from '../../model/app-model.ts'
import { OTHER_WINDOW, upsertConversationSummary } from '../../model/conversations.ts'
import { addPrompt } from '../../model/transcript.ts'
import { noHeldText } from './show-text.ts'
import { growingReply, setTurn, type Turn, turnOf } from './turn.ts'

type PromptedEvent = Extract<AgentWorkerEvent, { kind: 'prompted' }>

/** What a person says in one window stands in the others at once, with the reply that it waits for. */
export function followPrompt(model: AppModel, event: PromptedEvent, at: number): AppModel {
  const { conversationId = model.conversationId, turnId } = event
  const text = withoutRecall(event.text)
  const isShown = conversationId === model.conversationId
  const isKnown = isShown || conversationId in model.backgroundThreads
  if (isKnown && isOfThisWindow(turnOf(model, conversationId), turnId)) return model
  const listed = listPrompt(model, conversationId, text, at)
  // The transcript that is on its way holds it.
  if (!isKnown || (isShown && model.loadingConversationId)) return listed

  const turn = turnOf(model, conversationId)
  const isAtWork = growingReply(turn) >= 0
  const reply = { startedAtMs: at, model: event.model, ...(isAtWork && { awaitedTurnId: turnId }) }
  const { messages, nextSeq } = addPrompt({ messages: turn.messages, nextSeq: model.nextSeq }, { text }, reply)
  const begun = isAtWork ? {} : { activeTurnId: '', streaming: true }
  return setTurn(set(listed, { nextSeq, ...(isShown && !isAtWork && noHeldText(model)) }), conversationId, {
    ...begun,
    // Its attachments are missing here. The host has them.
    messages: messages.map((message, place) =>
      place < turn.messages.length ? message : { ...message, isPartial: true },
    ),
  })
}

const isOfThisWindow = ({ activeTurnId, messages }: Turn, turnId: string) =>
  activeTurnId === turnId || messages.some(({ awaitedTurnId }) => awaitedTurnId === turnId)

/** With an account the cloud tells of it. */
function listPrompt(model: AppModel, id: string, text: string, updatedMs: number): AppModel {
  if (model.authState !== 'local_only') return model
  const known = model.conversations.find((conversation) => conversation.id === id)
  const title = conversationTitleFromText(typedPrompt(text) || text)
  const summary = {
    sourceDevice: OTHER_WINDOW,
    workspace: '',
    ...known,
    id,
    title: known?.title.trim() ? known.title : title,
    updatedMs,
  }
  return set(model, { conversations: upsertConversationSummary(model.conversations, summary) })
}
