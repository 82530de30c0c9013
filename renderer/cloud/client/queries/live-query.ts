import { Effect, type Layer } from 'effect'
import { type QueryOptions, query } from '#platform/page/index.ts'
import type { ConvexBrowserClient } from '../../convex-browser-client.ts'
import type { CloudCopies } from '../../sync/local-cache.ts'
import type { CloudQuery } from './cloud-query.ts'
import { type LiveRead, liveRead } from './live-read.ts'

/** A query that follows the cloud where the page has a connection to its backend, and asks once elsewhere. */
export type LiveCloudQuery<Args, Value, Failure> = CloudQuery<Args, Value, Failure> & {
  readonly layerConvex: Layer.Layer<never, never, ConvexBrowserClient | CloudCopies>
}

interface Row<Args, Told, Value, Failure> extends QueryOptions {
  readonly ask: (args: Args) => Effect.Effect<Value, Failure>
  /** Null when there is nothing to follow. */
  readonly live: (args: Args) => Omit<LiveRead<Told, Value, Failure>, 'ask'> | null
  /** What is shown on a page without the cloud. */
  readonly noop: (args: Args) => Value
}

export const liveQuery = <Args, Told, Value, Failure>(
  name: string,
  { ask, live, noop, ...options }: Row<Args, Told, Value, Failure>,
): LiveCloudQuery<Args, Value, Failure> =>
  query<Args, Value, Failure>(name, options).hosts({
    layerBrowser: ask,
    layerConvex(args: Args) {
      const read = live(args)
      return read ? liveRead({ ...read, ask: ask(args) }) : ask(args)
    },
    layerNoop: (args: Args) => Effect.sync(() => noop(args)),
  })
