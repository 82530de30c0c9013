import { set } from '#platform/page/index.ts'
import type { AgentWorkerEvent } from '#shared/ipc/events.ts'
import { typedPrompt, withoutRecall } from '#shared/text/prompt-context.ts'
import { storedPrompt } from '../../../cloud/sync/turn-events.ts'
import { conversationTitleFromText } from '../../../session/conversation-title.ts'
import type { AppModel } from '../../model/app-model.ts'
import { OTHER_WINDOW, upsertConversationSummary } from '../../model/conversations.ts'
import { type AppMessage, addPrompt, goOnWith, isOfThisPage } from '../../model/transcript.ts'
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
  // The host keeps no commands, and so no chat that has nothing else.
  const listed = event.model ? listPrompt(model, conversationId, text, at) : model
  // The transcript that is on its way holds it.
  if (!isKnown || (isShown && model.loadingConversationId)) return listed

  const turn = turnOf(model, conversationId)
  const known = { messages: withoutTold(turn.messages, text), nextSeq: model.nextSeq }
  const growing = growingReply(known)
  const isAtWork = growing >= 0
  const before = isAtWork && !turn.streaming ? goOnWith(known, growing) : known
  const reply = { startedAtMs: at, model: event.model, ...(isAtWork && { awaitedTurnId: turnId }) }
  const { messages, nextSeq } = addPrompt(before, { text }, reply)
  return setTurn(set(listed, { nextSeq, ...(isShown && !turn.streaming && noHeldText(model)) }), conversationId, {
    streaming: true,
    ...(!isAtWork && { activeTurnId: '' }),
    // Its attachments are missing here. The host has them.
    messages: messages.map((message, place) =>
      place < before.messages.length ? message : { ...message, isPartial: true },
    ),
  })
}

const isOfThisWindow = ({ activeTurnId, messages }: Turn, turnId: string) =>
  activeTurnId === turnId || messages.some(({ awaitedTurnId }) => awaitedTurnId === turnId)

/** The cloud, or a transcript that was loaded just now, may have told of the prompt already. It isn't answered yet. */
function withoutTold(messages: readonly AppMessage[], text: string): readonly AppMessage[] {
  const place = messages.findLastIndex(({ role }) => role === 'user')
  const [last, ...replies] = place < 0 ? [] : messages.slice(place)
  const isTold = last && !isOfThisPage(last) && storedPrompt(last.text).trim() === storedPrompt(text).trim()
  const isAnswered = replies.some(({ activity, rawText }) => rawText || activity.length > 0)
  return isTold && !isAnswered ? messages.slice(0, place) : messages
}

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
