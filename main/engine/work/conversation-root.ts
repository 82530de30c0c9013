import { Effect } from 'effect'
import type { EngineApi, EngineError } from '#platform/engine/index.ts'
import type { EngineHostContext } from '../context.ts'
import { findConversationSession } from '../sessions.ts'

/** The session of a conversation; by default of the one that the window shows. */
export const resolveConversationRootSession = (
  ctx: EngineHostContext,
  engine: EngineApi,
  conversationId = '',
): Effect.Effect<string | null, EngineError> =>
  Effect.suspend(() => {
    const id = conversationId.trim() || ctx.activeConversationId
    return id ? findConversationSession(ctx, engine, id) : Effect.succeed(ctx.activeSessionId)
  })
