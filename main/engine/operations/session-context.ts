import { Effect } from 'effect'
import type { EngineError, EngineSessionMessage } from '#platform/engine/index.ts'
import type { EngineHostContext } from '../context.ts'
import type { AgentEngineBootError } from '../errors.ts'
import { readTranscript } from '../events/transcript.ts'
import { startEngine } from '../start.ts'

/** The transcript of a session, by default of the shown one; empty when there is none. */
export const getSessionContext = (
  ctx: EngineHostContext,
  sessionId = ctx.activeSessionId,
): Effect.Effect<readonly EngineSessionMessage[], AgentEngineBootError | EngineError> =>
  Effect.flatMap(startEngine(ctx), (engine) => (sessionId ? readTranscript(engine, sessionId) : Effect.succeed([])))
