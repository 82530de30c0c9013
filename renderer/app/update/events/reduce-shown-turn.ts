/*
 * Turns one event of the shown conversation's turn into the next model, followed by the requests
 * to run. A transcript that is loading, a started turn and a steered one are dealt with first.
 * What is left finds the growing reply, taking one up or beginning one if none streams, and then
 * either grows it or ends it. Ending hands over to a waiting prompt, then to a queued follow-up,
 * and may load the transcript again. Steps pass on whole models, so each reads what the one before
 * it returned.
 */
import { type Fresh, set } from '#platform/page/index.ts'
import type { SubagentRecord } from '#shared/contracts/agent-work.ts'
import type { AppModel } from '../../model/app-model.ts'
import type { AppStep } from '../../model/app-shape.ts'
import { LoadAppConversation } from '../../model/commands/conversations.ts'
import { ScheduleAppFadeSettle } from '../../model/commands/turns.ts'
import { isReadHere } from '../../model/conversations.ts'
import { upsertSubagent } from '../../model/subagents.ts'
import { goOnWith } from '../../model/transcript.ts'
import { answerNext, type EndedEvent, endAnswer, unreadPrompt } from './end-answer.ts'
import { growReply, type ReplyEvent, sessionIdOf, streamToCloud } from './grow-reply.ts'
import { noHeldText, showText } from './show-text.ts'
import { startFollowUp } from './start-follow-up.ts'
import {
  beginsReply,
  growingReply,
  isEndOfEarlierTurn,
  isOwnTurn,
  newHostTurnId,
  newReply,
  type TurnEvent,
} from './turn.ts'

/** Applies what happens in a turn of the conversation that is shown. */
export function reduceShownTurn(model: AppModel, event: TurnEvent, at: number, fresh: Fresh): AppStep {
  // The transcript that is on its way holds what happens now, unless it was read before the turn's end.
  if (model.loadingConversationId) return event.kind === 'ended' ? loadAgain(model) : [model]
  if (event.kind === 'turn_started') return [model.streaming ? model : beginReply(model, at, newHostTurnId(fresh))]
  if (event.kind === 'steered') {
    if (!model.streaming) return [model]
    const [next, ...requests] = answerNext(set(model, noHeldText(model)), model.conversationId, event.turnId, at)
    // answerNext may leave nothing streaming, as when the steering prompt isn't known here. What
    // follows then needs a reply of its own, with an empty turn id.
    return [next.streaming ? next : beginReply(next, at, ''), ...requests]
  }

  const begun = !model.streaming && beginsReply(event) ? takeUpReply(model, at) : model
  const place = growingReply(begun)
  const reply = begun.messages[place]
  // growingReply may give a negative place, for which the lookup yields undefined, so such an
  // event ends here.
  if (!begun.streaming || !reply) return [begun]
  if (event.kind === 'ended') return endShownTurn(begun, event, at, fresh)

  // A spawn without a session id yet, such as 'pending:x', grows the reply's row but adds no entry
  // to subagents.
  const isKnownSubagent = event.kind === 'subagent_spawned' && sessionIdOf(event.id)
  const grown = set(begun, {
    messages: begun.messages.with(place, growReply(reply, event, at)),
    subagents: isKnownSubagent ? upsertSubagent(begun.subagents, subagentOf(event, at)) : begun.subagents,
  })
  // The cloud's part is worked out from the model before this event, not from the grown one.
  return [...showText(grown, at), streamToCloud(begun, begun, event)]
}

/** Of a turn that another window has begun, the cloud may have told the beginning. */
function takeUpReply(model: AppModel, at: number): AppModel {
  const place = growingReply(model)
  return place < 0 ? beginReply(model, at, '') : { ...model, ...noHeldText(model), ...goOnWith(model, place) }
}

function beginReply(model: AppModel, at: number, activeTurnId: string): AppModel {
  const { conversationId, messages } = model
  const unread = unreadPrompt(model)
  // With the unread place at 3 the reply goes in at 2, above the prompt that still waits. Without
  // one it goes to the end.
  const place = unread < 0 ? messages.length : unread - 1
  return {
    ...model,
    ...noHeldText(model),
    messages: messages.toSpliced(place, 0, {
      ...newReply(model, conversationId, at),
      fadeActive: true,
      // Another window's: its prompt isn't here.
      ...(activeTurnId === '' && { isPartial: true }),
    }),
    nextSeq: model.nextSeq + 1,
    activeTurnId,
    streaming: true,
  }
}

function endShownTurn(model: AppModel, event: EndedEvent, at: number, fresh: Fresh): AppStep {
  if (isEndOfEarlierTurn(model, event)) return [model]
  const answered = endAnswer(set(model, noHeldText(model)), model.conversationId, event, at)
  // The place comes from the model before the end, as the ended reply no longer counts as growing.
  const [ended, ...requests] = fadeIn(growingReply(model), answered)
  // Still streaming means that a waiting prompt is answered next, so neither a follow-up nor a
  // load may come between.
  if (ended.streaming) return [ended, ...requests]

  const next = startFollowUp(ended, model.conversationId, event, fresh)
  if (next) {
    const [started, ...further] = next
    return [started, ...requests, ...further]
  }
  // Of a turn that wasn't begun here, the page may lack the prompt or the beginning. The host has them.
  const mayLack = !isOwnTurn(model) || model.messages.some(({ isPartial }) => isPartial)
  // Ownership is read from the model before the end, which clears activeTurnId. The load comes
  // after the requests that save.
  const [whole, ...load] = isReadHere(model) && mayLack ? loadAgain(ended) : [ended]
  return [whole, ...requests, ...load]
}

/** What a reply held back until its end fades in as the rest did. */
function fadeIn(place: number, [model, ...requests]: AppStep): AppStep {
  const reply = model.messages[place]
  if (reply?.role !== 'assistant' || reply.text === '') return [model, ...requests]
  const messages = model.messages.with(place, { ...reply, fadeActive: true })
  return [set(model, { messages }), ScheduleAppFadeSettle({ messageId: reply.id }), ...requests]
}

function loadAgain(model: AppModel): AppStep {
  const { authAccountId: accountId, conversationId, messages } = model
  // The raised number goes into both model and request, which tells this load's result from that
  // of an earlier one.
  const gen = model.conversationLoadGen + 1
  return [
    set(model, { conversationLoadGen: gen }),
    LoadAppConversation({ accountId, conversationId, gen, shown: messages.length }),
  ]
}

function subagentOf(event: Extract<ReplyEvent, { kind: 'subagent_spawned' }>, at: number): SubagentRecord {
  const { id, parentSessionId, agent, description, prompt, directory, status, output = '' } = event
  const isRunning = status === 'running'
  return {
    id,
    parentSessionId,
    agent,
    title: description,
    description,
    prompt,
    directory,
    status,
    startedAtMs: at,
    endedAtMs: isRunning ? null : at,
    toolCount: 0,
    currentAction: isRunning ? 'Working' : '',
    waitingPermission: false,
    reply: '',
    errorText: status === 'failed' ? output : '',
  }
}
