import { type Fresh, set } from '#platform/page/index.ts'
import type { AppModel } from '../../model/app-model.ts'
import type { AppStep } from '../../model/app-shape.ts'
import { removeBackgroundThread } from '../../model/background-threads.ts'
import type { BackgroundThread } from '../../model/transcript.ts'
import { endReply } from './end-reply.ts'
import { growReply } from './grow-reply.ts'
import { beginsReply, keepReply, newHostTurnId, newReply, streamToCloud, type TurnEvent } from './turn.ts'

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
    const nextSeq = model.nextSeq + 1
    const messages = [...known.messages, newReply(nextSeq, at)]
    const turn = { activeTurnId: newHostTurnId(fresh), submitting: false, streaming: true, messages }
    return [set(putThread(model, { ...known, ...turn }), { nextSeq })]
  }

  const reply = thread?.messages.at(-1)
  if (!thread?.streaming || reply?.role !== 'assistant') {
    if (!beginsReply(event)) return [model]
    // Another window works in it, so that this copy is old. It is loaded when the conversation is opened.
    return [set(model, { backgroundThreads: removeBackgroundThread(model.backgroundThreads, conversationId) })]
  }
  if (event.kind !== 'ended') {
    const grown = growReply(reply, event, at)
    const messages = thread.messages.with(-1, { ...grown, text: grown.rawText })
    return [putThread(model, { ...thread, messages }), streamToCloud(model, thread, event)]
  }
  // The end of the turn before a prompt that isn't acknowledged yet.
  if (thread.submitting) return [model]
  const ended = endReply(reply, event, at, model.selectedModel)
  const messages = ended ? thread.messages.with(-1, ended) : thread.messages.slice(0, -1)
  const idle = putThread(model, { ...thread, activeTurnId: '', streaming: false, messages })
  return ended ? keepReply(idle, thread, ended, event.ending, at) : [idle]
}

/**
 * For a turn of a conversation that this page hasn't shown. Null without an account: the host keeps all that is said, and
 * tells it when the conversation is opened.
 */
export const newThread = ({ authState, cwd }: AppModel, conversationId: string): BackgroundThread | null =>
  authState === 'signed_in'
    ? { conversationId, cwd, activeTurnId: '', submitting: false, streaming: false, lastSyncedSeq: 0, messages: [] }
    : null

export const putThread = (model: AppModel, thread: BackgroundThread): AppModel =>
  set(model, { backgroundThreads: { ...model.backgroundThreads, [thread.conversationId]: thread } })
