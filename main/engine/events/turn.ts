import type { EngineEvent } from '#platform/engine/index.ts'
import { runInBackground } from '../background.ts'
import type { EngineHostContext, HostSession, HostTurn } from '../context.ts'
import { syncConversationMirror } from '../operations/conversation-mirror.ts'
import { beginActiveTurn, recordTurnDeltaTiming } from '../turns/active-turn.ts'
import { isSignature } from './activity.ts'
import { ofConversation } from './of-conversation.ts'
import { endTurn } from './turn-end.ts'
import { beginTurnCall, endTurnCall, followTurnCall } from './turn-tool-calls.ts'
import { countUsage } from './usage.ts'

/** Tells of what happens in the session of a conversation. */
export function followTurn(ctx: EngineHostContext, session: HostSession, event: EngineEvent): void {
  switch (event.type) {
    case 'session.usage.recorded':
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
      if (session.turn)
        ctx.emit({ kind: 'answer_started', again: event.data.again, ...ofConversation(ctx, session.id) })
      break
    case 'session.execution.succeeded':
    case 'session.execution.interrupted':
    case 'session.execution.failed':
      endTurn(ctx, session, event)
      break
    default:
      // After a turn was stopped, a few more words of it may be on their way.
      if (!session.turn) break
      if (!session.mirrored && !session.turn.autonomous) {
        session.mirrored = true
        runInBackground(ctx, 'mirror-prompt', syncConversationMirror(ctx, session.id))
      }
      followAnswer(ctx, session, session.turn, event)
  }
}

/** The prompt that began the turn needs no word. */
function notePromptRead(ctx: EngineHostContext, { id, turn }: HostSession, promptId: string): void {
  if (!turn) return
  const turnId = turn.unread.get(promptId)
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
      if (isSignature(event.data.delta)) break
      recordTurnDeltaTiming(ctx, session.id)
      ctx.emit({ kind: 'thought', text: event.data.delta, ...ofConversation(ctx, session.id) })
      break
    case 'session.text.delta':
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
