import { Context, Effect, Layer, Stream } from 'effect'
import { perItem } from './derive.ts'
import type { Call } from './message.ts'
import { Page, type PageServices } from './page.ts'
import { QueryEntry } from './query-entry.ts'
import { same } from './same.ts'
import { type Subscription, subscription } from './subscription.ts'

export interface QueryOptions {
  /** How long a result serves new watchers without being read again; 0 when left out. */
  readonly staleMs?: number
  /** How long a read, above all one that streams, goes on when nobody watches it any more; 0 when left out. */
  readonly idleMs?: number
  readonly tags?: ReadonlyArray<QueryTag>
}

/** Marks queries that a command's `invalidates` reads again. */
export interface QueryTag {
  readonly tag: string
}

export const queryTag = (tag: string): QueryTag => ({ tag })

/** Something to read from outside the page, shared by all that watch it with equal arguments. */
export interface Query<Args, Value, Failure> {
  (...args: Call<Args>): QueryUse<Value, Failure>
  readonly name: string
  /** One host's way of reading. */
  layer<R>(read: (args: Args) => Read<Value, Failure, R>): Layer.Layer<never, never, R>
  /** Several hosts' ways, as members of the query. */
  hosts<Reads extends Readonly<Record<string, (args: Args) => Read<Value, Failure, unknown>>>>(
    reads: Reads,
  ): this & { readonly [Host in keyof Reads]: Layer.Layer<never, never, ServicesOf<ReturnType<Reads[Host]>>> }
}

/** One value, or a stream of them. */
export type Read<Value, Failure, R> = Effect.Effect<Value, Failure, R> | Stream.Stream<Value, Failure, R>
type ServicesOf<T> = Effect.Services<T> | Stream.Services<T>

/** A query with its arguments, for `watch`. */
export interface QueryUse<Value, Failure> {
  readonly watched: Subscription<QueryState<Value, Failure>>
}

export interface QueryState<Value, Failure> {
  /** The last value that was read, also after a failure. */
  readonly value: Value | undefined
  /** Why the last read failed. */
  readonly failure: Failure | null
  readonly loading: boolean
}

/** A subscription to a query: its state now and after every change. */
export const watch = <Value, Failure>(use: QueryUse<Value, Failure>): Subscription<QueryState<Value, Failure>> =>
  use.watched

/** Beyond this number of arguments, results that nobody watches are forgotten. */
const MAX_ENTRIES = 50

export function query<Args = {}, Value = void, Failure = never>(
  name: string,
  options: QueryOptions = {},
): Query<Args, Value, Failure> {
  type Hear = (value: Value) => void
  const Host = Context.Service<(args: Args, hear: Hear) => Effect.Effect<void, Failure>>(name)
  const layer = <R>(read: (args: Args) => Read<Value, Failure, R>) =>
    Layer.effect(
      Host,
      Effect.map(
        Effect.context<R>(),
        (services) => (args: Args, hear: Hear) => Effect.provideContext(hearing(read(args), hear), services),
      ),
    )

  const entriesOf = perItem((page: PageServices) => {
    const entries: Array<QueryEntry<Args, Value, Failure>> = []
    page.onInvalidate((invalid) => {
      if (!options.tags?.some((own) => invalid.some(({ tag }) => tag === own.tag))) return
      for (const entry of entries) entry.invalidate()
    })
    return entries
  })
  const entryOf = (page: PageServices, args: Args) => {
    const entries = entriesOf(page)
    const known = entries.find((entry) => same(entry.args, args))
    if (known) return known
    const forgotten = entries.length < MAX_ENTRIES ? -1 : entries.findIndex((entry) => !entry.isWatched)
    if (forgotten >= 0) entries.splice(forgotten, 1)
    const entry = new QueryEntry<Args, Value, Failure>(page, name, args, options, (hear) =>
      Host.use((read) => read(args, hear)),
    )
    entries.push(entry)
    return entry
  }
  const watching = subscription<QueryState<Value, Failure>, { args: Args }>(name, (emit, { args }) =>
    Page.use((page) => Effect.callback<never>(() => Effect.sync(entryOf(page, args).watch(emit)))),
  )

  const use = (...[args]: Call<Args>): QueryUse<Value, Failure> => ({ watched: watching({ args: args as Args }) })
  const self = Object.assign(Object.defineProperty(use, 'name', { value: name }), {
    layer,
    hosts: (reads: Readonly<Record<string, (args: Args) => Read<Value, Failure, unknown>>>) =>
      Object.assign(self, Object.fromEntries(Object.entries(reads).map(([host, read]) => [host, layer(read)]))),
  }) as Query<Args, Value, Failure>
  return self
}

const hearing = <Value, Failure, R>(
  read: Read<Value, Failure, R>,
  hear: (value: Value) => void,
): Effect.Effect<void, Failure, R> =>
  Stream.isStream(read) ? Stream.runForEach(read, (value) => Effect.sync(() => hear(value))) : Effect.map(read, hear)
