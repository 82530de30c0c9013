import { Cause, Effect, Fiber } from 'effect'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { EngineHostContext } from './context.ts'

/** Lets work fail without harm to its caller. The failure is reported under `label`. */
export const reportFailure =
  (label: string) =>
  <A, E, R>(work: Effect.Effect<A, E, R>): Effect.Effect<A | undefined, never, R> =>
    Effect.catchCause(work, (cause) =>
      Effect.sync(() => {
        if (!Cause.hasInterruptsOnly(cause)) logNonFatalError('engine', Cause.squash(cause), label)
        return undefined
      }),
    )

/** Starts work that nobody waits for but the closing host, and that only for a moment. */
export function runInBackground(ctx: EngineHostContext, label: string, work: Effect.Effect<unknown, unknown>): void {
  if (ctx.closing.signal.aborted) return
  const fiber = Effect.runFork(reportFailure(label)(work))
  ctx.background.add(fiber)
  fiber.addObserver(() => ctx.background.delete(fiber))
}

const patience = '2 seconds'

/** Work that is nearly done may end: the transcript of the last answer is written like this. */
export const settleBackground = (ctx: EngineHostContext) =>
  Effect.suspend(() => {
    const running = [...ctx.background]
    return Effect.andThen(Effect.timeoutOption(Fiber.awaitAll(running), patience), Fiber.interruptAll(running))
  })
