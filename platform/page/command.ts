import { Context, Effect, Exit, type Fiber, Layer } from 'effect'
import type { Answer, AnyMessage, Call } from './message.ts'
import type { PageServices } from './page.ts'
import type { QueryTag } from './query.ts'

/** What a new call does while one runs: it starts at once, takes its place, or waits for those before it. */
export type Mode = 'concurrent' | 'switch' | 'queue'

export interface CommandOptions {
  /** `concurrent` when left out. */
  readonly mode?: Mode
  /** The queries of these tags are read again when the command has ended. */
  readonly invalidates?: ReadonlyArray<QueryTag>
}

/** Calling a command makes the request; nothing runs yet. */
export interface Command<Args, Result> {
  (...args: Call<Args>): Run<Result>
  readonly name: string
}

/** One call of a command, as a handler returns it. */
export interface Run<Answer> {
  /** The command's name. */
  readonly run: string
  readonly args: unknown
  readonly options: CommandOptions
  readonly work: Effect.Effect<Answer, never, unknown>
  /** Turns the result into a message; null sends none. */
  readonly as: <B>(map: (result: Answer) => B) => Run<B>
}

/** A command defined together with its work. */
export function command<Args = {}, Result = void>(
  name: string,
  work: (args: Args) => Effect.Effect<Result, never, unknown>,
  options: CommandOptions = {},
): Command<Args, Result> {
  const call = (...[args]: Call<Args>) =>
    mappable({ run: name, args, options, work: Effect.suspend(() => work((args ?? {}) as Args)) })
  return Object.defineProperty(call, 'name', { value: name })
}

const mappable = <Answer>(call: Omit<Run<Answer>, 'as'>): Run<Answer> => ({
  ...call,
  as: (map) => mappable({ ...call, work: Effect.map(call.work, map) }),
})

/** A command whose work each kind of host provides. */
export interface HostCommand<Args, Result> extends Command<Args, Result> {
  /** One host's work. */
  layer<R>(work: (args: Args) => Effect.Effect<Result, never, R>): Layer.Layer<never, never, R>
  /** Several hosts' work, as members of the command. */
  hosts<Works extends Readonly<Record<string, (args: Args) => Effect.Effect<Result, never, unknown>>>>(
    works: Works,
  ): this & { readonly [Host in keyof Works]: Layer.Layer<never, never, Effect.Services<ReturnType<Works[Host]>>> }
}

/** A command whose work each kind of host provides. */
export function hostCommand<Args = {}, Result = void>(
  name: string,
  options?: CommandOptions,
): HostCommand<Args, Result> {
  type Work<R> = (args: Args) => Effect.Effect<Result, never, R>
  const Host = Context.Service<Work<never>>(name)
  const layer = <R>(work: Work<R>) =>
    Layer.effect(
      Host,
      Effect.map(Effect.context<R>(), (services) => (args: Args) => Effect.provideContext(work(args), services)),
    )
  const hosts = (works: Readonly<Record<string, Work<unknown>>>) =>
    Object.assign(self, Object.fromEntries(Object.entries(works).map(([host, work]) => [host, layer(work)])))
  const toHost = command<Args, Result>(name, (args) => Host.use((work) => work(args)), options)
  // The compiler can't follow the members that `hosts` adds.
  const self = Object.assign(toHost, { layer, hosts }) as HostCommand<Args, Result>
  return self
}

// biome-ignore lint/suspicious/noConfusingVoidType: a command may have no result
type Request = Run<AnyMessage | null | void>

interface Calls {
  readonly waiting: Array<Request>
  readonly running: Set<Fiber.Fiber<unknown>>
  /** Raised when the calls so far are dropped. */
  generation: number
}

/** The commands that one component has started. They run on to their end when the component is removed. */
export class RunningCommands {
  readonly #page: PageServices
  readonly #answer: Answer
  readonly #byName = new Map<string, Calls>()

  constructor(page: PageServices, answer: Answer) {
    this.#page = page
    this.#answer = answer
  }

  start(call: Request): void {
    const { mode = 'concurrent' } = call.options
    if (mode === 'switch') this.cancel(call.run)
    const calls = this.#callsOf(call.run)
    if (mode === 'concurrent' || calls.running.size === 0) this.#begin(call, calls)
    else calls.waiting.push(call)
  }

  /** Drops the running and waiting calls of a command: no answer of theirs arrives any more. */
  cancel(name: string): void {
    const calls = this.#callsOf(name)
    calls.generation++
    calls.waiting.length = 0
    for (const fiber of calls.running) fiber.interruptUnsafe()
  }

  #callsOf(name: string): Calls {
    const known = this.#byName.get(name)
    if (known) return known
    const calls: Calls = { waiting: [], running: new Set(), generation: 0 }
    this.#byName.set(name, calls)
    return calls
  }

  #begin(call: Request, calls: Calls) {
    const { generation } = calls
    const fiber = this.#page.run(`Command ${call.run}`, call.work)
    calls.running.add(fiber)
    fiber.addObserver((exit) => {
      if (Exit.isSuccess(exit)) this.#answer(exit.value, () => calls.generation === generation)
      if (call.options.invalidates) this.#page.invalidate(call.options.invalidates)
      const next = calls.waiting.shift()
      if (next) this.#begin(next, calls)
      calls.running.delete(fiber) // only now: what its answer asks for must not overtake those that wait
    })
  }
}
