import { Effect } from 'effect'
import type { EngineHostContext } from '../context.ts'
import { bindConversation, sessionOf } from '../sessions.ts'
import { outcomeOf, Refusal, shownSession } from './outcome.ts'

/** Goes on in a copy of the shown session. The original stays as it is. */
export const forkSession = Effect.fnUntraced(function* (ctx: EngineHostContext) {
  const { engine, sessionID } = yield* shownSession(ctx, 'No active session to fork.')
  // Nobody could stop it any more: the conversation would be the copy's.
  if (ctx.sessions.get(sessionID)?.turn) {
    return yield* new Refusal({ message: 'Cannot fork while a turn is running.' })
  }
  const { id } = yield* engine.sessions.fork({ sessionID })
  const original = sessionOf(ctx, sessionID)
  const fork = sessionOf(ctx, id)
  fork.managed = true
  fork.cwd = original.cwd
  fork.model = original.model
  if (original.conversationId) bindConversation(ctx, original.conversationId, id)
  else ctx.activeSessionId = id
  return { sessionId: id }
}, outcomeOf)
