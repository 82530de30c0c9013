import type { AppModel } from '../../model/app-model.ts'
import type { AppStep } from '../../model/app-shape.ts'
import { RememberStats, StreamDelta } from '../../model/commands/page.ts'
import { SaveAppAssistantTurn, SaveAppUserMessage } from '../../model/commands/turns.ts'
import { upsertConversationSummary } from '../../model/conversations.ts'
import type { AppMessage } from '../../model/transcript.ts'
import { type EndedEvent, endReply, wasStopped } from './end-reply.ts'
import { growingReply, isOwnTurn, setTurn, type Turn, turnOf } from './turn.ts'

/**
 * A prompt that is said into a running turn shows at once, with the reply to it. The agent reads it only when it has
 * finished what it is at, and that still belongs to the reply above.
 */

/** Ends what the agent is at, and begins its answer to the next prompt that waits for it. */
export function endAnswer(model: AppModel, conversationId: string, event: EndedEvent, at: number): AppStep {
  const { submitting } = turnOf(model, conversationId)
  const [ended, ...requests] = endTurn(model, turnOf(model, conversationId), event, at)
  const answered = turnOf(ended, conversationId)
  const place = unreadPrompt(answered)
  if (place < 0) return [ended, ...requests]

  const [begun, ...further] = beginNextAnswer(ended, answered, place)
  // Whoever stops the agent also takes back what it hasn't read yet.
  const isOver = wasStopped(event.ending) && !submitting
  const [next, ...rest] = isOver ? endAnswer(begun, conversationId, event, at) : [begun]
  return [next, ...requests, ...further, ...rest]
}

/** Ends the reply that grows, and the turn with it. A reply with nothing to show goes away. */
function endTurn(model: AppModel, turn: Turn, event: EndedEvent, at: number): AppStep {
  const place = growingReply(turn)
  const growing = turn.messages[place]
  if (!growing) return [model]
  const reply = endReply(growing, event, at, model.selectedModel)
  const messages = reply ? turn.messages.with(place, reply) : turn.messages.toSpliced(place, 1)
  const ended = setTurn(model, turn.conversationId, { messages, activeTurnId: '', streaming: false })
  return reply ? keepReply(ended, turn, reply, event.ending, at) : [ended]
}

/** The model once a turn has left this reply. Where there is an account, it is stored in the cloud. */
function keepReply(model: AppModel, turn: Turn, reply: AppMessage, ending: string, at: number): AppStep {
  const { activeTurnId: turnId, conversationId, cwd } = turn
  const { activity, errorText, isPartial, stats, text } = reply
  const isSaved = model.authState === 'signed_in' && turnId !== ''
  const summary = model.conversations.find(({ id }) => id === conversationId)
  const conversations = summary
    ? upsertConversationSummary(model.conversations, { ...summary, updatedMs: at })
    : model.conversations
  return [
    { ...model, conversations },
    stats && RememberStats({ conversationId, text, stats }),
    isSaved && StreamDelta({ conversationId, kind: 'end' }),
    isSaved &&
      SaveAppAssistantTurn({
        ...{ conversationId, turnId, text, activity, errorText, ending, cwd },
        model: model.selectedModel,
        startedByHost: !isOwnTurn(turn),
        isPartial,
      }),
  ]
}

/** Now that what was said before is stored, the prompt can be, too. */
function beginNextAnswer(model: AppModel, { conversationId, cwd, messages }: Turn, place: number): AppStep {
  const { awaitedTurnId: turnId = '', ...reply } = messages[place]!
  const { attachments, text } = messages[place - 1]!
  const isSaved = model.authState === 'signed_in' && conversationId !== '' && isOwnTurn({ activeTurnId: turnId })
  return [
    setTurn(model, conversationId, { messages: messages.with(place, reply), activeTurnId: turnId, streaming: true }),
    isSaved && SaveAppUserMessage({ conversationId, turnId, text, attachments, cwd, model: reply.model }),
  ]
}

/**
 * The agent has read a prompt that was said into its turn: its answer to the one before is complete. No turn runs
 * afterwards when the prompt came from another window.
 */
export function answerNext(model: AppModel, conversationId: string, turnId: string | undefined, at: number): AppStep {
  const turn = turnOf(model, conversationId)
  const reply = turn.messages[growingReply(turn)]
  const hasAnswered = reply !== undefined && (reply.rawText.trim() !== '' || reply.activity.length > 0)
  const isKnown = turnId ? turnId === turn.activeTurnId : !hasAnswered && unreadPrompt(turn) < 0
  if (isKnown) return [model]
  const ending = hasAnswered ? 'finished' : 'acknowledged'
  const [ended, ...requests] = endTurn(model, turn, { kind: 'ended', ending, text: '' }, at)
  const answered = turnOf(ended, conversationId)
  const place = unreadPrompt(answered, turnId)
  const [next, ...further] = place < 0 ? [ended] : beginNextAnswer(ended, answered, place)
  return [next, ...requests, ...further]
}

/** The place of the reply that waits for this turn, or of the first that waits; -1 without one. */
export const unreadPrompt = ({ messages }: Pick<Turn, 'messages'>, turnId?: string): number =>
  messages.findIndex(({ awaitedTurnId }) => awaitedTurnId && (!turnId || awaitedTurnId === turnId))
