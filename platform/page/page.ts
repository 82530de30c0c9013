import { Cause, Context, Effect, Exit, type Fiber, Layer, ManagedRuntime } from 'effect'
import type { QueryTag } from './query.ts'
import { report } from './report.ts'

export interface PageServices {
  /**
   * Starts work with the program's services. It runs at once up to its first wait, and on until it ends or the program
   * is unmounted. When it crashes, as it does when it lacks a service, that is reported under the name.
   */
  readonly run: <A>(name: string, work: Effect.Effect<A, never, unknown>) => Fiber.Fiber<A>
  /** Says that what queries of these tags have read is out of date. */
  readonly invalidate: (tags: ReadonlyArray<QueryTag>) => void
  /** Hears of every `invalidate`, until the returned function is called. */
  readonly onInvalidate: (listener: (tags: ReadonlyArray<QueryTag>) => void) => () => void
}

/** What all components of one mounted program share; the work of commands, subscriptions and queries can ask for it. */
export class Page extends Context.Service<Page, PageServices>()('page/Page') {}

/** Starts the services of a program; `close` stops all that runs with them. */
export function openPage(services: Layer.Layer<never>): { page: PageServices; close: () => Promise<void> } {
  const listeners = new Set<(tags: ReadonlyArray<QueryTag>) => void>()
  let open = true
  const page: PageServices = {
    run: <A>(name: string, work: Effect.Effect<A, never, unknown>) => {
      // What the work needs shows only when it runs.
      const fiber = open ? runtime.runFork(work as Effect.Effect<A>) : Effect.runFork(Effect.interrupt)
      fiber.addObserver((exit) => {
        if (Exit.isFailure(exit) && !Cause.hasInterruptsOnly(exit.cause)) report(name, Cause.squash(exit.cause))
      })
      return fiber
    },
    invalidate: (tags) => {
      for (const listener of [...listeners]) listener(tags)
    },
    onInvalidate: (listener) => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
  const runtime = ManagedRuntime.make(Layer.merge(services, Layer.succeed(Page)(page)))
  page.run('Starting the services of the page', Effect.void)
  const close = () => {
    open = false
    return runtime.dispose()
  }
  return { page, close }
}
