import { Deferred, Effect } from 'effect'
import type { EngineApi } from '#platform/engine/index.ts'
import { reportFailure } from '../background.ts'
import type { EngineHostContext } from '../context.ts'
import { conversationOf, sessionOf } from '../sessions.ts'

/** Stops the turn of a conversation, or the one that the window shows. Also one that the engine doesn't have yet. */
export const interrupt = (ctx: EngineHostContext, conversationId?: string): Effect.Effect<void> =>
  Effect.suspend(() => {
    const conversation = conversationOf(ctx, conversationId?.trim() || ctx.activeConversationId)
    const sessionId = conversationId?.trim() ? conversation.sessionId : ctx.activeSessionId
    turnBack(conversation.underway)
    return interruptSessions(ctx, sessionId ? [sessionId] : [])
  })

/** Also what turns have left running in the background: it would wake their conversations. */
export const interruptAll = Effect.fnUntraced(function* (ctx: EngineHostContext) {
  turnBackAll(ctx)
  yield* interruptSessions(
    ctx,
    [...ctx.sessions.values()].filter(({ turn }) => turn).map(({ id }) => id),
  )
  const { engine } = ctx
  if (!engine) return
  const running = [...ctx.subagents.values(), ...ctx.jobs.values()].filter(({ status }) => status === 'running')
  yield* Effect.forEach(running, ({ id }) => reportFailure('cancel-job')(engine.experimental.job.cancel({ id })), {
    concurrency: 'unbounded',
    discard: true,
  })
})

/** Sends something to the engine, or runs `onStop` instead when the person stops the conversation before. */
export const unlessStopped = <E>(
  ctx: EngineHostContext,
  conversationId: string,
  sending: Effect.Effect<void, E>,
  onStop: () => void,
): Effect.Effect<void, E> =>
  Effect.suspend(() => {
    const { underway } = conversationOf(ctx, conversationId)
    const stop = Deferred.makeUnsafe<void>()
    underway.add(stop)
    return Effect.as(sending, false).pipe(
      Effect.raceFirst(Effect.as(Deferred.await(stop), true)),
      Effect.tap((stopped) => Effect.sync(() => stopped && onStop())),
      Effect.ensuring(Effect.sync(() => underway.delete(stop))),
      Effect.asVoid,
    )
  })

/** Stops what the engine doesn't have yet. */
export function turnBackAll(ctx: EngineHostContext): void {
  for (const { underway } of ctx.conversations.values()) turnBack(underway)
}

function turnBack(underway: Iterable<Deferred.Deferred<void>>): void {
  for (const stop of underway) Deferred.doneUnsafe(stop, Effect.void)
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
