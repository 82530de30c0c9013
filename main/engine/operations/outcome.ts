import { Cause, Data, Effect } from 'effect'
import type { EngineApi } from '#platform/engine/index.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { reportFailure } from '../background.ts'
import type { EngineHostContext } from '../context.ts'
import { findConversationSession } from '../sessions.ts'
import { startEngine } from '../start.ts'

/** What came of something that a person asked for: what it gives, or why it couldn't be done. */
export type Outcome<Given = object> = ({ readonly ok: true } & Given) | { readonly ok: false; readonly error: string }

/** Why something isn't done, in words for people. */
export class Refusal extends Data.TaggedError('Refusal')<{ readonly message: string }> {}

export const outcomeOf = <Given extends object>(
  operation: Effect.Effect<Given, unknown>,
): Effect.Effect<Outcome<Given>> =>
  Effect.matchCause(operation, {
    onSuccess: (given): Outcome<Given> => ({ ok: true, ...given }),
    onFailure: (cause): Outcome<Given> => ({ ok: false, error: messageOf(Cause.squash(cause)) }),
  })

/** The engine, started if need be; a person who needs it reads `otherwise` when it can't run. */
export const engineOr = (ctx: EngineHostContext, otherwise: string): Effect.Effect<EngineApi, Refusal> =>
  Effect.flatMap(reportFailure('start')(startEngine(ctx)), (engine) =>
    engine ? Effect.succeed(engine) : Effect.fail(new Refusal({ message: otherwise })),
  )

/** The session of a conversation, by default of the one that was opened last, and its engine. */
export const shownSession = Effect.fnUntraced(function* (
  ctx: EngineHostContext,
  otherwise: string,
  conversationId = '',
) {
  const engine = yield* engineOr(ctx, otherwise)
  const sessionID = conversationId ? yield* findConversationSession(ctx, engine, conversationId) : ctx.activeSessionId
  if (!sessionID) return yield* new Refusal({ message: otherwise })
  return { engine, sessionID }
})
