import { Deferred, Effect } from 'effect'
import type { EngineApi } from '#platform/engine/index.ts'
import { reportFailure } from '../background.ts'
import type { EngineHostContext, Sending } from '../context.ts'
import { conversationOf, sessionOf } from '../sessions.ts'

/** Stops the turn of a conversation, or the one that the window shows. Also one that the engine doesn't have yet. */
export const interrupt = (ctx: EngineHostContext, conversationId?: string): Effect.Effect<void> =>
  Effect.suspend(() => {
    const conversation = conversationOf(ctx, conversationId?.trim() || ctx.activeConversationId)
    const sessionId = conversationId?.trim() ? conversation.sessionId : ctx.activeSessionId
    turnBack(conversation.underway)
    return interruptSessions(ctx, sessionId ? [sessionId] : [])
  })

/** Sends something to the engine, or runs `tellStop` instead when the person stops the conversation before. */
export const unlessStopped = <E>(
  ctx: EngineHostContext,
  conversationId: string,
  sending: Effect.Effect<void, E>,
  tellStop: () => void,
): Effect.Effect<void, E> =>
  Effect.suspend(() => {
    const { underway } = conversationOf(ctx, conversationId)
    const prompt = { stop: Deferred.makeUnsafe<void>(), tellStop, over: Deferred.makeUnsafe<void>() }
    underway.add(prompt)
    return Effect.as(sending, false).pipe(
      Effect.raceFirst(Effect.as(Deferred.await(prompt.stop), true)),
      Effect.tap((stopped) => Effect.sync(() => stopped && tellStop())),
      Effect.ensuring(
        Effect.sync(() => {
          underway.delete(prompt)
          Deferred.doneUnsafe(prompt.over, Effect.void)
        }),
      ),
      Effect.asVoid,
    )
  })

/** Whatever the engine doesn't have yet. */
export const allUnderway = (ctx: EngineHostContext): readonly Sending[] =>
  [...ctx.conversations.values()].flatMap(({ underway }) => [...underway])

export function turnBack(underway: Iterable<Sending>): void {
  for (const { stop } of underway) Deferred.doneUnsafe(stop, Effect.void)
}

/** The engine tells of each end by an event. */
const interruptSessions = (ctx: EngineHostContext, sessionIds: readonly string[]) =>
  Effect.forEach(
    sessionIds,
    (sessionId) =>
      ctx.engine ? reportFailure('interrupt')(interruptSession(ctx, ctx.engine, sessionId)) : Effect.void,
    { concurrency: 'unbounded', discard: true },
  )

const interruptSession = Effect.fnUntraced(function* (ctx: EngineHostContext, engine: EngineApi, sessionID: string) {
  if (sessionID in (yield* engine.sessions.active())) sessionOf(ctx, sessionID).stop = 'asked'
  yield* engine.sessions.interrupt({ sessionID, resume: false })
})
