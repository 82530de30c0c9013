/*
 * Asks the engine to compact the shown session, then waits for whichever comes first: the
 * session's `onCompacted` callback, or the session coming to rest.
 */
import { Deferred, Effect } from 'effect'
import type { EngineSessionMessage } from '#platform/engine/index.ts'
import type { EngineHostContext } from '../context.ts'
import { sessionOf } from '../sessions.ts'
import { outcomeOf, Refusal, shownSession } from './outcome.ts'

/** Puts a summary in the place of the shown session's older messages. A running turn does it between two steps. */
export const compactSession = Effect.fnUntraced(function* (ctx: EngineHostContext) {
  const { engine, sessionID } = yield* shownSession(ctx, 'No active session to compact.')
  const before = yield* engine.sessions.context({ sessionID })
  // An empty transcript ends here too, as both indexes are -1; that is a success, not a refusal.
  if (!hasNewAnswer(before)) return {}

  const summarised = Deferred.makeUnsafe<void>()
  const atRest = Effect.gen(function* () {
    yield* engine.sessions.wait({ sessionID })
    const after = yield* engine.sessions.context({ sessionID })
    // Earlier summaries may still be in the transcript, so only a higher count than before proves
    // a new one.
    if (summaries(after) > summaries(before)) return
    return yield* new Refusal({ message: 'The session could not be compacted.' })
  })
  const session = sessionOf(ctx, sessionID)
  // Set before the request goes out, so that a quick summary isn't missed.
  session.onCompacted = () => Deferred.doneUnsafe(summarised, Effect.void)
  yield* engine.sessions.compact({ sessionID }).pipe(
    Effect.andThen(Effect.raceFirst(Deferred.await(summarised), atRest)),
    Effect.ensuring(
      Effect.sync(() => {
        // Also runs after a failure or an interruption, so no stale callback stays on the session.
        session.onCompacted = null
      }),
    ),
  )
  return {}
}, outcomeOf)

const summaries = (transcript: readonly EngineSessionMessage[]) =>
  transcript.filter(({ type }) => type === 'compaction').length

/** Otherwise there is nothing to sum up. */
const hasNewAnswer = (transcript: readonly EngineSessionMessage[]) =>
  transcript.findLastIndex(({ type }) => type === 'assistant') >
  transcript.findLastIndex(({ type }) => type === 'compaction')
