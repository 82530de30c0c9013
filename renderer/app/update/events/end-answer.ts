import { set } from '#platform/page/index.ts'
import { activityDurationMs, closeRunningThoughts } from '#shared/contracts/activity-timeline.ts'
import type { TurnStats } from '#shared/contracts/turn-stats.ts'
import type { AgentWorkerEvent } from '#shared/ipc/events.ts'
import type { AppModel } from '../../model/app-model.ts'
import type { AppStep } from '../../model/app-shape.ts'
import { RememberStats, StreamDelta } from '../../model/commands/page.ts'
import { SaveAppAssistantTurn, SaveAppUserMessage } from '../../model/commands/turns.ts'
import { upsertConversationSummary } from '../../model/conversations.ts'
import { type AppMessage, cutOffOf } from '../../model/transcript.ts'
import { heardOfAnswer } from './grow-reply.ts'
import { noHeldText } from './show-text.ts'
import { growingReply, isOwnTurn, setTurn, type Turn, turnOf } from './turn.ts'

/**
 * A prompt that is said into a running turn shows at once, with the reply to it. The agent reads it only when it has
 * finished what it is at, and that still belongs to the reply above.
 */

/**
 * Ends what the agent is at, and begins its answer to the next prompt that waits for it. An agent that was stopped reads all
 * of them with the next one, unless that is on its way: so they end here, too.
 */
export function endAnswer(model: AppModel, conversationId: string, event: EndedEvent, at: number): AppStep {
  const { submitting } = turnOf(model, conversationId)
  const [over, ...requests] = endTurn(model, turnOf(model, conversationId), event, at)
  const ended = awaitNoOther(over, conversationId)
  const answered = turnOf(ended, conversationId)
  const place = unreadPrompt(answered)
  if (place < 0) return [ended, ...requests]

  const [next, ...further] = beginNextAnswer(ended, answered, place)
  if (submitting || !wasStopped(event.ending)) return [next, ...requests, ...further]
  const unread: EndedEvent = { kind: 'ended', ending: event.ending, text: '' }
  const [rest, ...last] = endAnswer(next, conversationId, unread, at)
  return [rest, ...requests, ...further, ...last]
}

/** Whether the agent still reads what was said in another window, nobody knows here. */
function awaitNoOther(model: AppModel, conversationId: string): AppModel {
  const { messages } = turnOf(model, conversationId)
  const left = messages.filter(({ awaitedTurnId, isPartial }) => !(awaitedTurnId && isPartial))
  return left.length < messages.length ? setTurn(model, conversationId, { messages: left }) : model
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

/** The model once a turn has left this reply. The account in which it was asked for gets it, also if that was left for "Local". */
function keepReply(model: AppModel, turn: Turn, reply: AppMessage, ending: string, at: number): AppStep {
  const { activeTurnId: turnId, conversationId, cwd } = turn
  const { activity, errorText, isPartial, stats, text } = reply
  const isSaved = turnId !== '' && !reply.staysHere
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
        conversationId,
        turnId,
        text,
        activity,
        errorText,
        ending,
        cwd,
        model: reply.model,
        startedByHost: !isOwnTurn(turn),
        isPartial,
      }),
  ]
}

/** Now that what was said before is stored, the prompt can be, too. */
function beginNextAnswer(model: AppModel, { conversationId, cwd, messages }: Turn, place: number): AppStep {
  const { awaitedTurnId = '', ...reply } = messages[place]!
  const turnId = reply.isPartial ? '' : awaitedTurnId // another window has begun it, and saves it
  const { attachments, text } = messages[place - 1]!
  const isSaved = conversationId !== '' && turnId !== '' && !reply.staysHere
  const prompt = { conversationId, turnId, text, attachments, cwd, model: reply.model }
  return [
    setTurn(model, conversationId, { messages: messages.with(place, reply), activeTurnId: turnId, streaming: true }),
    isSaved && SaveAppUserMessage({ ...prompt, startedByHost: !isOwnTurn({ activeTurnId: turnId }) }),
  ]
}

/**
 * The agent has read a prompt that was said into its turn: its answer to the one before is complete. No turn runs
 * afterwards when the prompt came from another window.
 */
export function answerNext(model: AppModel, conversationId: string, turnId: string | undefined, at: number): AppStep {
  const turn = turnOf(model, conversationId)
  const growing = growingReply(turn)
  const reply = turn.messages[growing]
  const hasAnswered = reply !== undefined && (reply.rawText.trim() !== '' || reply.activity.length > 0)
  const isKnown = turnId ? turnId === turn.activeTurnId : !hasAnswered && unreadPrompt(turn) < 0
  // What was said so far answers another window's prompt, which came first.
  if (isKnown && hasAnswered)
    return [setTurn(model, conversationId, { messages: turn.messages.with(growing, { ...reply, isPartial: true }) })]
  if (isKnown) return [model]
  // A text that no other work follows was being written.
  const isCutOff = reply !== undefined && reply.rawText.trim() !== ''
  const ending = isCutOff ? 'interrupted' : hasAnswered ? 'finished' : 'acknowledged'
  const [ended, ...requests] = endTurn(model, turn, { kind: 'ended', ending, text: '' }, at)
  const answered = turnOf(ended, conversationId)
  const place = unreadPrompt(answered, turnId)
  const [next, ...further] = place < 0 ? [ended] : beginNextAnswer(ended, answered, place)
  return [next, ...requests, ...further]
}

/** The place of the reply that waits for this turn, or of the first that waits; -1 without one. */
export const unreadPrompt = ({ messages }: Pick<Turn, 'messages'>, turnId?: string): number =>
  messages.findIndex(({ awaitedTurnId }) => awaitedTurnId && (!turnId || awaitedTurnId === turnId))

export type EndedEvent = Extract<AgentWorkerEvent, { kind: 'ended' }>

const stops = ['interrupted', 'stopped']
const failures = ['error', 'failed', 'usage_limit', 'auth_required']

export const wasStopped = (ending: string): boolean => stops.includes(ending)

/** Whether what was queued follows a turn that ended like this. */
export const endsWell = (ending: string): boolean => ![...stops, ...failures].includes(ending)

/**
 * A reply whose turn has ended. `selectedModel` gave it unless more is known. Null when the agent only took note of
 * something: there is nothing to show.
 */
export function endReply(reply: AppMessage, event: EndedEvent, at: number, selectedModel: string): AppMessage | null {
  const { ending, stats: told } = event
  const { startedAtMs, statusPhase: _, statusDetail: __, servedName, answerStart, ...said } = reply
  const hasStopped = wasStopped(ending)
  const hasFailed = failures.includes(ending)
  // An attempt that broke off is all there is when no other has said a word.
  const isCutShort = answerStart !== undefined && (hasStopped || hasFailed)
  const rawText = isCutShort ? answerStart.text + heardOfAnswer(reply) : reply.rawText
  const reason = hasFailed || (hasStopped && !rawText.trim()) ? event.text.trim() : ''
  const activity = closeRunningThoughts(reply.activity, at).map((item) => {
    // A subagent may go on without the turn.
    if (!item.running || item.kind === 'subagent') return item
    const durationMs = activityDurationMs(item.startedAtMs, at)
    return { ...item, running: false, ...(hasStopped && { interrupted: true }), durationMs }
  })
  const hasNothing = !rawText.trim() && !reply.errorText && activity.every(({ kind }) => kind === 'thought')
  if (ending === 'acknowledged' && hasNothing) return null

  const model = told?.model || reply.model || selectedModel
  const durationMs = activityDurationMs(startedAtMs, at) ?? null
  const ttftMs = activityDurationMs(startedAtMs, reply.firstTokenAtMs ?? 0) ?? 0
  const isMeasured = ttftMs > 0 && !event.isByProgram
  const stats = told
    ? { ...told, model, ttftMs: told.ttftMs || ttftMs }
    : isMeasured && { ...measuredHere(model, ttftMs, durationMs), ...(servedName && { servedName }) }
  return {
    ...said,
    startedAtMs,
    text: rawText,
    rawText,
    activity,
    errorText: reason || reply.errorText,
    durationMs,
    model,
    ...(stats && { stats }),
    ...(hasStopped && { stopped: true }),
    ...(cutOffOf(ending) && { cutOff: cutOffOf(ending) }),
    ...(event.isByProgram && { isByProgram: true }),
    streaming: false,
    fadeActive: false,
  }
}

/** Without figures from the host, the page still knows when the first word came. */
const measuredHere = (model: string, ttftMs: number, durationMs: number | null): TurnStats => ({
  model,
  ttftMs,
  decodeMs: Math.max(1, durationMs ?? 0),
  outputTokens: 0,
  tokPerSec: 0,
})

/** The agent doesn't get the last prompt of a conversation. It stays in sight; the turn that it was said into goes on. */
export function dropPrompt(model: AppModel, conversationId: string): AppModel {
  const { messages } = turnOf(model, conversationId)
  const reply = messages.at(-1)
  const isEmpty = reply?.role === 'assistant' && !reply.rawText && reply.activity.length === 0
  const left = { submitting: false, messages: isEmpty ? messages.slice(0, -1) : messages }
  if (growingReply(left) >= 0) return setTurn(model, conversationId, left)
  const idle = conversationId === model.conversationId ? set(model, noHeldText(model)) : model
  return setTurn(idle, conversationId, { ...left, streaming: false, activeTurnId: '' })
}
