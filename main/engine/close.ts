import { Deferred, Effect, Exit, Fiber, Scope } from 'effect'
import { forgetSessionState } from '../base/session-state.ts'
import { reportFailure, settleBackground } from './background.ts'
import type { EngineHostContext, Inheritance } from './context.ts'
import { syncConversationMirror } from './operations/conversation-mirror.ts'
import { dropActiveTurns, finishActiveTurn } from './turns/active-turn.ts'
import { allUnderway, turnBack } from './turns/interrupt.ts'

const adapterPatience = '5 seconds'
const stopPatience = '2 seconds'
/** What was said and not sent is kept in its conversation first. */
const keepingPatience = '2 seconds'
const listingPatience = '2 seconds'

/** Ends everything for good. Turns are cut off; what they have done so far is kept. */
export const closeEngine = (ctx: EngineHostContext): Effect.Effect<void> =>
  Effect.all([closeHost(ctx), closeAdapters(ctx)], { concurrency: 'unbounded', discard: true })

/**
 * Ends the host of a person who leaves, and all that works in it. Pages hear that the turns have ended, and nothing after
 * that. Gives what the next host begins with.
 */
export function interruptAll(ctx: EngineHostContext): Inheritance {
  const { listeners, externalSubagentAdapters, cwd, selectedModel, timezone } = ctx
  const isOver = ctx.closing.signal.aborted
  const atWork = sessionsAtWork(ctx)
  for (const { tellStop } of allUnderway(ctx)) tellStop()
  for (const id of ctx.sessions.keys()) finishActiveTurn(ctx, id, 'interrupted')
  ctx.emit = () => {}
  const filesAreFree = Effect.runPromise(Effect.asVoid(reportFailure('leave')(closeHost(ctx, atWork))))
  const whyLeft = 'You were logged out before this was sent.'
  return { listeners, externalSubagentAdapters, cwd, selectedModel, timezone, filesAreFree, whyLeft, isOver }
}

const closeHost = Effect.fnUntraced(function* (ctx: EngineHostContext, atWork = sessionsAtWork(ctx)) {
  const { boot } = ctx
  const underway = allUnderway(ctx)
  turnBack(underway)
  dropActiveTurns(ctx)
  const stopped = yield* Effect.forkChild(stopWork(ctx))
  if (underway.length > 0) {
    const kept = Effect.forEach(underway, ({ over }) => Deferred.await(over), { discard: true })
    yield* Effect.timeoutOption(kept, keepingPatience)
  }
  ctx.closing.abort()
  const listed = Effect.andThen(Fiber.await(stopped), listCutOff(ctx, atWork))
  yield* Effect.all([listed, settleBackground(ctx), Effect.promise(async () => boot?.catch(() => {}))], {
    concurrency: 'unbounded',
  })
  const scope = ctx.engineScope
  ctx.engine = null
  ctx.engineScope = null
  if (scope) yield* reportFailure('close')(Scope.close(scope, Exit.void))
  for (const id of [...ctx.sessions.keys(), ...ctx.subagents.keys()]) forgetSessionState(id)
  yield* Effect.promise(() => ctx.filesAreFree)
})

/** Otherwise agents and commands would go on until all else is in order. */
const stopWork = ({ engine, jobs }: EngineHostContext) =>
  Effect.gen(function* () {
    if (!engine) return
    const sessions = Object.keys(yield* engine.sessions.active())
    const running = [...jobs.values()].filter(({ status }) => status === 'running')
    const stops = [
      ...sessions.map((sessionID) => engine.sessions.interrupt({ sessionID, resume: false })),
      ...running.map(({ id }) => engine.experimental.job.cancel({ id })),
    ]
    yield* Effect.forEach(stops, reportFailure('stop-work'), { concurrency: 'unbounded', discard: true })
  }).pipe(Effect.timeoutOption(stopPatience), reportFailure('stop-work'))

const sessionsAtWork = ({ sessions }: EngineHostContext): readonly string[] =>
  [...sessions.values()].flatMap(({ id, turn }) => (turn ? id : []))

/**
 * Else the list of conversations would know nothing of their last prompts. These are sure to stand in the transcript only
 * when the turn has ended.
 */
const listCutOff = (ctx: EngineHostContext, sessionIds: readonly string[]) =>
  Effect.timeoutOption(
    Effect.forEach(sessionIds, (id) => reportFailure('list-cut-off')(syncConversationMirror(ctx, id)), {
      concurrency: 'unbounded',
      discard: true,
    }),
    listingPatience,
  )

const closeAdapters = (ctx: EngineHostContext) =>
  Effect.timeoutOption(
    Effect.forEach(
      ctx.externalSubagentAdapters,
      (adapter) => reportFailure('close-adapter')(Effect.promise(async () => adapter.close?.())),
      { concurrency: 'unbounded', discard: true },
    ),
    adapterPatience,
  )
