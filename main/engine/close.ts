import { Effect, Exit, Scope } from 'effect'
import { reportFailure, runInBackground, settleBackground } from './background.ts'
import type { EngineHostContext } from './context.ts'
import { syncConversationMirror } from './operations/conversation-mirror.ts'
import { dropActiveTurns } from './turns/active-turn.ts'
import { turnBackAll } from './turns/interrupt.ts'

const adapterPatience = '5 seconds'

/** Ends everything for good. Turns are cut off; what they have done so far is kept. */
export const closeEngine = Effect.fnUntraced(function* (ctx: EngineHostContext) {
  const { boot } = ctx
  // Else the list of conversations would know nothing of their last prompts.
  for (const { id, turn } of ctx.sessions.values())
    if (turn) runInBackground(ctx, 'mirror-cut-off', syncConversationMirror(ctx, id))
  ctx.closing.abort()
  turnBackAll(ctx)
  dropActiveTurns(ctx)
  yield* Effect.all([settleBackground(ctx), closeAdapters(ctx), Effect.promise(async () => boot?.catch(() => {}))], {
    concurrency: 'unbounded',
  })
  const scope = ctx.engineScope
  ctx.engine = null
  ctx.engineScope = null
  if (scope) yield* reportFailure('close')(Scope.close(scope, Exit.void))
})

const closeAdapters = (ctx: EngineHostContext) =>
  Effect.timeoutOption(
    Effect.forEach(
      ctx.externalSubagentAdapters,
      (adapter) => reportFailure('close-adapter')(Effect.promise(async () => adapter.close?.())),
      { concurrency: 'unbounded', discard: true },
    ),
    adapterPatience,
  )
