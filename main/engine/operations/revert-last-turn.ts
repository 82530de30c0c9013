import { Effect } from 'effect'
import type { EngineHostContext } from '../context.ts'
import { outcomeOf, Refusal, shownSession } from './outcome.ts'

/**
 * Takes back the last prompt of the shown session and what followed it; with `files` also what it did to files.
 * `skippedFiles` are left alone, since somebody else has changed the same places.
 */
export const revertLastTurn = Effect.fnUntraced(function* (ctx: EngineHostContext, files = true) {
  const { engine, sessionID } = yield* shownSession(ctx, 'No active session to revert.')
  if (ctx.sessions.get(sessionID)?.turn) {
    return yield* new Refusal({ message: 'Cannot revert while a turn is running.' })
  }
  const transcript = yield* engine.sessions.context({ sessionID })
  const prompt = transcript.findLast(({ type }) => type === 'user')
  if (!prompt) return yield* new Refusal({ message: 'No user turn found to revert.' })
  yield* engine.sessions.revert.stage({ sessionID, messageID: prompt.id, files })
  return yield* engine.sessions.revert.commit({ sessionID })
}, outcomeOf)
