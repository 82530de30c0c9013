import type { EngineHostContext } from '../context.ts'
import { sessionConversation } from '../sessions.ts'

/** The member by which an event names its conversation; none for a session without one. */
export function ofConversation(ctx: EngineHostContext, sessionId: string | null): { conversationId?: string } {
  const conversationId = sessionConversation(ctx, sessionId)
  return conversationId ? { conversationId } : {}
}
