import { type Fresh, set } from '#platform/page/index.ts'
import type { SubagentRecord } from '#shared/contracts/agent-work.ts'
import type { AppModel } from '../../model/app-model.ts'
import type { AppStep } from '../../model/app-shape.ts'
import { LoadAppConversation } from '../../model/commands/conversations.ts'
import { ScheduleAppFadeSettle } from '../../model/commands/turns.ts'
import { upsertSubagent } from '../../model/subagents.ts'
import type { AppMessage } from '../../model/transcript.ts'
import { startTurn } from '../start-turn.ts'
import { type EndedEvent, endReply, endsWell } from './end-reply.ts'
import { growReply, type ReplyEvent, sessionIdOf } from './grow-reply.ts'
import { noHeldText, showText } from './show-text.ts'
import { beginsReply, isOwnTurn, keepReply, newHostTurnId, newReply, streamToCloud, type TurnEvent } from './turn.ts'

/** Applies what happens in a turn of the conversation that is shown. */
export function reduceShownTurn(model: AppModel, event: TurnEvent, at: number, fresh: Fresh): AppStep {
  // The transcript that is on its way holds what happens now, unless it was read before the turn's end.
  if (model.loadingConversationId) return event.kind === 'ended' ? loadAgain(model) : [model]
  if (event.kind === 'turn_started') return [model.streaming ? model : beginReply(model, at, newHostTurnId(fresh))]

  const begun = !model.streaming && beginsReply(event) ? beginReply(model, at, '') : model
  const reply = begun.messages.at(-1)
  if (!begun.streaming || reply?.role !== 'assistant') return [begun]
  if (event.kind === 'ended') return endTurn(begun, reply, event, at, fresh)

  const isKnownSubagent = event.kind === 'subagent_spawned' && sessionIdOf(event.id)
  const grown = set(begun, {
    messages: begun.messages.with(-1, growReply(reply, event, at)),
    subagents: isKnownSubagent ? upsertSubagent(begun.subagents, subagentOf(event, at)) : begun.subagents,
  })
  return [...showText(grown, at), streamToCloud(grown, grown, event)]
}

const beginReply = (model: AppModel, at: number, activeTurnId: string): AppModel => ({
  ...model,
  ...noHeldText(model),
  messages: [...model.messages, { ...newReply(model.nextSeq + 1, at), fadeActive: true }],
  nextSeq: model.nextSeq + 1,
  activeTurnId,
  streaming: true,
})

function endTurn(model: AppModel, reply: AppMessage, event: EndedEvent, at: number, fresh: Fresh): AppStep {
  // A prompt is acknowledged before its turn ends. So this is the end of the turn before it.
  if (model.submitting) return [model]
  const { messages, queuedFollowUps } = model
  const ended = endReply(reply, event, at, model.selectedModel)
  const idle = set(model, {
    ...noHeldText(model),
    messages: ended ? messages.with(-1, { ...ended, fadeActive: ended.text !== '' }) : messages.slice(0, -1),
    activeTurnId: '',
    streaming: false,
  })
  const [kept, ...requests] = ended ? keepReply(idle, model, ended, event.ending, at) : [idle]
  if (ended?.text) requests.unshift(ScheduleAppFadeSettle({ messageId: ended.id }))

  const followUp = queuedFollowUps.find(({ conversationId }) => conversationId === model.conversationId)
  if (followUp && endsWell(event.ending)) {
    const waiting = set(kept, { queuedFollowUps: queuedFollowUps.filter((queued) => queued !== followUp) })
    const [started, ...further] = startTurn(waiting, followUp, fresh)
    return [started, ...requests, ...further]
  }
  // Of a turn that wasn't begun here, the page may lack the prompt or the beginning. The host has them.
  const [whole, ...load] = model.authState === 'local_only' && !isOwnTurn(model) ? loadAgain(kept) : [kept]
  return [whole, ...requests, ...load]
}

function loadAgain(model: AppModel): AppStep {
  const { authAccountId: accountId, conversationId } = model
  const gen = model.conversationLoadGen + 1
  return [set(model, { conversationLoadGen: gen }), LoadAppConversation({ accountId, conversationId, gen })]
}

function subagentOf(event: Extract<ReplyEvent, { kind: 'subagent_spawned' }>, at: number): SubagentRecord {
  const { id, parentSessionId, agent, description, prompt, directory, status, output = '' } = event
  const isRunning = status === 'running'
  return {
    ...{ id, parentSessionId, agent, title: description, description, prompt, directory, status },
    startedAtMs: at,
    endedAtMs: isRunning ? null : at,
    toolCount: 0,
    currentAction: isRunning ? 'Working' : '',
    waitingPermission: false,
    reply: '',
    errorText: status === 'failed' ? output : '',
  }
}
