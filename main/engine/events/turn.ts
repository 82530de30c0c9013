/*
 * Follows the turn of a session through the engine's events and tells listeners what happens in
 * it. followTurn restarts the watch for silence, deals with what concerns the turn as a whole, and
 * leaves the rest to followAnswer as long as there is a turn. The state they share is
 * `session.turn`: answers and tool calls leave marks on it, such as `cutOff` and `acknowledged`,
 * and endTurn reads these to choose the ending. Mirroring and questions to the engine run in the
 * background, so that no event waits for them.
 */
import { Effect } from 'effect'
import type { EngineEvent, EngineEventData } from '#platform/engine/index.ts'
import { noUsage } from '#shared/contracts/turn-stats.ts'
import { cloudProviderId } from '#shared/models/cloud-models.ts'
import { toEngineModelRef } from '#shared/models/engine-model-ref.ts'
import { runInBackground } from '../background.ts'
import type { EngineHostContext, HostSession, HostTurn } from '../context.ts'
import { sessionModel } from '../models.ts'
import { syncConversationMirror } from '../operations/conversation-mirror.ts'
import { conversationOf, ofConversation, resolveConversationForSession } from '../sessions.ts'
import {
  beginActiveTurn,
  beginSilence,
  endSilence,
  finishActiveTurn,
  recordTurnDeltaTiming,
  recordTurnUsage,
} from '../turns/active-turn.ts'
import { noteUndone } from '../undone-files.ts'
import { releaseSessions } from '../work/leave-memory.ts'
import { isSignature } from './activity.ts'
import { isPreemption } from './transcript.ts'
import { beginTurnCall, endTurnCall, followTurnCall } from './turn-tool-calls.ts'

/** All that a model says in an answer. */
const words: readonly EngineEvent['type'][] = [
  'session.reasoning.delta',
  'session.text.delta',
  'session.tool.input.started',
  'session.tool.input.delta',
]

/** Tells of what happens in the session of a conversation. */
export function followTurn(ctx: EngineHostContext, session: HostSession, event: EngineEvent): void {
  // Whatever comes after the words of an answer has ended it.
  endSilence(session.turn)
  // Comes after endSilence, so that each piece of words starts the wait afresh, and any other
  // event leaves none running.
  if (session.turn && words.includes(event.type)) beginSilence(ctx, session.id, session.turn)
  switch (event.type) {
    case 'session.usage.recorded':
      // Needs no turn, so a request that is reported after the end still counts.
      countUsage(ctx, event.data)
      break
    case 'session.execution.started':
      // A prompt has begun its turn before the engine heard of it.
      if (!session.turn) beginAutonomousTurn(ctx, session.id)
      break
    case 'session.prompt.taken':
      notePromptRead(ctx, session, event.data.messageID)
      break
    case 'session.answer.started':
      if (!session.turn) break
      // A cut matters only in the last answer: once another one starts, the turn may still end as
      // `finished`.
      session.turn.cutOff = null
      ctx.emit({ kind: 'answer_started', again: event.data.again, ...ofConversation(ctx, session.id) })
      break
    case 'session.answer.cut':
      // Only kept here; endTurn tells of it if the execution then succeeds.
      if (session.turn) session.turn.cutOff = event.data.reason
      break
    case 'session.reverted': {
      const { messageID: _, sessionID, ...reverted } = event.data
      ctx.emit({ kind: 'reverted', ...reverted, ...ofConversation(ctx, sessionID) })
      // With `keepsWords` no mirroring is started, and only the list of undone files is read
      // again.
      if (reverted.keepsWords) runInBackground(ctx, 'note-undone', tellOfUndone(ctx, sessionID))
      else runInBackground(ctx, 'mirror-reverted', mirrorReverted(ctx, sessionID))
      break
    }
    case 'session.execution.succeeded':
    case 'session.execution.interrupted':
    case 'session.execution.failed':
      endTurn(ctx, session, event)
      break
    default:
      // After a turn was stopped, a few more words of it may be on their way.
      if (session.turn) followAnswer(ctx, session, session.turn, event)
  }
}

/** Without its only turn a conversation would be on no list, and nobody could put that back after a restart. */
const mirrorReverted = Effect.fnUntraced(function* (ctx: EngineHostContext, sessionID: string) {
  // One message is enough to know that something is left. Without an engine the answer is no as
  // well, and the mirror stays as it is.
  const isAnythingLeft = ctx.engine && (yield* ctx.engine.sessions.context({ sessionID, last: 1 })).length > 0
  if (isAnythingLeft) yield* syncConversationMirror(ctx, sessionID)
})

/** The event names only what has changed now. */
const tellOfUndone = Effect.fnUntraced(function* (ctx: EngineHostContext, sessionID: string) {
  if (!ctx.engine) return
  const { undone } = yield* ctx.engine.sessions.get({ sessionID })
  noteUndone(conversationOf(ctx, resolveConversationForSession(ctx, sessionID)), undone)
})

/** The prompt that began the turn needs no word. A model may take minutes until its first one: the chat is listed before. */
function notePromptRead(ctx: EngineHostContext, session: HostSession, promptId: string): void {
  const { id, mirrored, turn } = session
  if (!turn) return
  // Set before the work has begun, so that a second prompt read in the meantime doesn't start it
  // again. The old value was taken above and decides the next line.
  session.mirrored = true
  if (!mirrored) runInBackground(ctx, 'mirror-prompt', syncConversationMirror(ctx, id))
  // Read before the entry is deleted below. A prompt that isn't in the map is still told of, just
  // without a `turnId`.
  const turnId = turn.unread.get(promptId)
  // If `prompted` isn't set yet, the first prompt read only sets it, and a second one in the same
  // turn is told of as `steered`.
  if (turn.prompted) ctx.emit({ kind: 'steered', ...(turnId && { turnId }), ...ofConversation(ctx, id) })
  turn.prompted = true
  turn.unread.delete(promptId)
}

function beginAutonomousTurn(ctx: EngineHostContext, sessionId: string): void {
  beginActiveTurn(ctx, sessionId, true)
  ctx.emit({ kind: 'turn_started', sessionId, autonomous: true, ...ofConversation(ctx, sessionId) })
}

function followAnswer(ctx: EngineHostContext, session: HostSession, turn: HostTurn, event: EngineEvent): void {
  switch (event.type) {
    case 'session.reasoning.delta':
      // Such a piece is neither timed nor told of, though followTurn has already restarted the
      // wait for silence because of it.
      if (isSignature(event.data.delta)) break
      recordTurnDeltaTiming(ctx, session.id)
      ctx.emit({ kind: 'thought', text: event.data.delta, ...ofConversation(ctx, session.id) })
      break
    case 'session.text.delta':
      // Words after a note mean that the agent had something to say, so the turn will end as
      // `finished` and be mirrored. Blank pieces don't count, but are still passed on as a reply.
      if (event.data.delta.trim()) turn.acknowledged = false
      recordTurnDeltaTiming(ctx, session.id)
      ctx.emit({ kind: 'reply', text: event.data.delta, ...ofConversation(ctx, session.id) })
      break
    case 'session.tool.called':
      beginTurnCall(ctx, session, turn, event.data)
      break
    case 'session.tool.progress':
      followTurnCall(ctx, session, event.data)
      break
    case 'session.tool.success':
    case 'session.tool.failed':
      endTurnCall(ctx, session, turn, event.data)
  }
}

type EndEvent = Extract<
  EngineEvent,
  { type: 'session.execution.succeeded' | 'session.execution.interrupted' | 'session.execution.failed' }
>

const sessionExpired = 'Your session expired. Log in again.'

/**
 * Tries the endings in a fixed order: success, a loss of login noted earlier, a 401 from the cloud
 * provider, any other failure, and last an interruption. A failure with status 401 that comes
 * while `authLost` is set therefore takes the second way, which emits no `auth_lost`.
 */
function endTurn(ctx: EngineHostContext, session: HostSession, event: EndEvent): void {
  const failure = event.type === 'session.execution.failed' ? event.data.error : undefined
  const isOvertaken = session.stop === 'overtaken'
  // Cleared even if this end is dropped. An `overtaken` left standing would swallow the end of the
  // next turn, too, and that turn would never finish.
  session.stop = null
  // The failure of what was cut off for a steer may come after the steer has gone on.
  if (isOvertaken || session.preempted || isPreemption(failure?.message)) return
  const { authLost, id } = session
  // Cleared only once the end counts, so that a dropped end leaves the mark for the one that
  // follows.
  session.authLost = false

  const acknowledged = event.type === 'session.execution.succeeded' && session.turn?.acknowledged === true
  if (event.type === 'session.execution.succeeded') {
    // An acknowledgement goes before a cut, and `finished` is left for a success with neither.
    finishActiveTurn(ctx, id, acknowledged ? 'acknowledged' : (session.turn?.cutOff ?? 'finished'))
  } else if (authLost) {
    finishActiveTurn(ctx, id, 'auth_required', sessionExpired)
  } else if (failure?.status === 401 && toEngineModelRef(sessionModel(ctx, id)).providerID === cloudProviderId) {
    // Reached only for a model of `cloudProviderId`. A 401 from another provider says nothing
    // about this login and ends as an `error` with its own message.
    const loss = { status: 401, reason: 'session_failed_401', sessionId: id }
    ctx.emit({ kind: 'auth_lost', ...loss, ...ofConversation(ctx, id) })
    finishActiveTurn(ctx, id, 'auth_required', sessionExpired)
  } else if (failure) {
    finishActiveTurn(ctx, id, 'error', failure.message)
  } else {
    finishActiveTurn(ctx, id, 'interrupted')
  }
  // Every ending chosen above leads here, but a dropped end doesn't, since its turn goes on.
  releaseSessions(ctx, id)
  if (!acknowledged) runInBackground(ctx, 'mirror-conversation', syncConversationMirror(ctx, id))
}

/** Adds a model request to the totals, which are those of the session that was last at work. */
function countUsage(ctx: EngineHostContext, data: EngineEventData['session.usage.recorded']): void {
  const { cost, sessionID, tokens } = data
  // The turn keeps its own count, apart from the totals of the session below.
  recordTurnUsage(ctx, sessionID, tokens)
  // Another session starts again from `noUsage`, and nothing is kept for the one before. If A
  // reports 100 input tokens, B 50 and then A 10, the totals read 100, 50 and 10, not 110.
  const before = ctx.usage.sessionId === sessionID ? ctx.usage : noUsage
  ctx.usage = {
    sessionId: sessionID,
    model: sessionModel(ctx, sessionID),
    inputTokens: before.inputTokens + tokens.input,
    outputTokens: before.outputTokens + tokens.output,
    reasoningTokens: before.reasoningTokens + tokens.reasoning,
    cacheReadTokens: before.cacheReadTokens + tokens.cache.read,
    cacheWriteTokens: before.cacheWriteTokens + tokens.cache.write,
    costUsd: before.costUsd + cost,
  }
  // Listeners get the new totals, not what this request added, so they must replace their numbers
  // and not sum them.
  ctx.emit({ kind: 'usage', ...ctx.usage, ...ofConversation(ctx, sessionID) })
}
