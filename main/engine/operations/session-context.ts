import { Effect } from 'effect'
import type { EngineError, EngineSessionMessage } from '#platform/engine/index.ts'
import type { EngineHostContext } from '../context.ts'
import type { AgentEngineBootError } from '../errors.ts'
import { readTranscript, readTranscriptEnd, type TranscriptEnd } from '../events/transcript.ts'
import { findConversationSession } from '../sessions.ts'
import { startEngine } from '../start.ts'

/** The transcript of a session, by default of the shown one; empty when there is none. */
export const getSessionContext = (
  ctx: EngineHostContext,
  sessionId = ctx.activeSessionId,
): Effect.Effect<readonly EngineSessionMessage[], AgentEngineBootError | EngineError> =>
  Effect.flatMap(startEngine(ctx), (engine) => (sessionId ? readTranscript(engine, sessionId) : Effect.succeed([])))

/** The end of a conversation, or what stands before one of its messages; null when the engine doesn't know it. */
export const readConversation = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  conversationId: string,
  before?: string,
): Effect.fn.Return<TranscriptEnd | null, AgentEngineBootError | EngineError> {
  const engine = yield* startEngine(ctx)
  const sessionId = yield* findConversationSession(ctx, engine, conversationId)
  if (!sessionId) return null
  const { canPutBack, unclearFiles } = yield* engine.sessions.get({ sessionID: sessionId })
  return { ...(yield* readTranscriptEnd(engine, sessionId, before)), ...(canPutBack && { canPutBack, unclearFiles }) }
})
