import { type Fresh, set } from '#platform/page/index.ts'
import type { AppModel } from '../../model/app-model.ts'
import type { AppStep } from '../../model/app-shape.ts'
import { removeBackgroundThread } from '../../model/background-threads.ts'
import { ListNewestConversations } from '../../model/commands/conversations.ts'
import { isInCloud, OTHER_WINDOW, upsertConversationSummary } from '../../model/conversations.ts'
import type { BackgroundThread } from '../../model/transcript.ts'
import { answerNext, type EndedEvent, endAnswer, wasStopped } from './end-answer.ts'
import { growReply, streamToCloud } from './grow-reply.ts'
import { startFollowUp } from './start-follow-up.ts'
import {
  beginsReply,
  growingReply,
  isEndOfEarlierTurn,
  newHostTurnId,
  newReply,
  setTurn,
  type TurnEvent,
  turnOf,
} from './turn.ts'

/** Applies what happens in a turn of another conversation than the shown one. Nothing of its reply is held back. */
export function reduceBackgroundTurn(
  model: AppModel,
  conversationId: string,
  event: TurnEvent,
  at: number,
  fresh: Fresh,
): AppStep {
  const thread = model.backgroundThreads[conversationId]
  if (event.kind === 'turn_started') {
    const known = thread ?? newThread(model, conversationId)
    if (!known || known.streaming) return [model]
    const messages = [...known.messages, newReply(model, conversationId, at)]
    const turn = { activeTurnId: newHostTurnId(fresh), submitting: false, streaming: true, messages }
    return [set(putThread(model, { ...known, ...turn }), { nextSeq: model.nextSeq + 1 })]
  }

  const place = thread?.streaming ? growingReply(thread) : -1
  const reply = thread?.messages[place]
  if (!thread || !reply) {
    if (event.kind === 'ended') return noteTurnElsewhere(model, conversationId, event, at)
    return [beginsReply(event) ? dropThread(model, conversationId) : model]
  }
  if (event.kind === 'steered') {
    const [next, ...requests] = answerNext(model, conversationId, event.turnId, at)
    return [turnOf(next, conversationId).streaming ? next : dropThread(next, conversationId), ...requests]
  }
  if (event.kind === 'ended') {
    if (isEndOfEarlierTurn(thread, event)) return [model]
    const [ended, ...requests] = endAnswer(model, conversationId, event, at)
    const [next, ...further] = startFollowUp(ended, conversationId, event, fresh) ?? [keepWhole(ended, thread)]
    return [next, ...requests, ...further]
  }
  const grown = growReply(reply, event, at)
  const messages = thread.messages.with(place, { ...grown, text: grown.rawText })
  return [setTurn(model, conversationId, { messages }), streamToCloud(model, thread, event)]
}

/** Another window works in it, so that this copy is old. It is loaded when the conversation is opened. */
const dropThread = (model: AppModel, conversationId: string): AppModel =>
  set(model, { backgroundThreads: removeBackgroundThread(model.backgroundThreads, conversationId) })

/** A copy that lacked something is loaded when the conversation is opened, too. */
const keepWhole = (model: AppModel, { conversationId, messages }: BackgroundThread): AppModel =>
  turnOf(model, conversationId).streaming || !messages.some(({ isPartial }) => isPartial)
    ? model
    : dropThread(model, conversationId)

/** The list shows what another window has worked in, too. With an account the cloud tells of it. */
function noteTurnElsewhere(model: AppModel, conversationId: string, { ending }: EndedEvent, at: number): AppStep {
  const { authAccountId: accountId, authState, conversations } = model
  if (authState !== 'local_only') return [model]
  const summary = conversations.find(({ id }) => id === conversationId)
  // One that is being archived is stopped first, and the host still lists it.
  if (!summary || summary.sourceDevice === OTHER_WINDOW)
    return [model, !wasStopped(ending) && ListNewestConversations({ accountId })]
  return [set(model, { conversations: upsertConversationSummary(conversations, { ...summary, updatedMs: at }) })]
}

/**
 * For a turn of a conversation that this page hasn't shown. Null where no cloud knows that: the host keeps all that is said,
 * and tells it when the conversation is opened.
 */
export function newThread(model: AppModel, conversationId: string): BackgroundThread | null {
  const { authState, conversations, cwd } = model
  if (authState !== 'signed_in' || !isInCloud(model, conversationId)) return null
  const { workspace } = conversations.find(({ id }) => id === conversationId) ?? {}
  const atRest = { activeTurnId: '', submitting: false, streaming: false, lastSyncedSeq: 0, messages: [] }
  return { conversationId, cwd: workspace || cwd, ...atRest }
}

export const putThread = (model: AppModel, thread: BackgroundThread): AppModel =>
  set(model, { backgroundThreads: { ...model.backgroundThreads, [thread.conversationId]: thread } })
