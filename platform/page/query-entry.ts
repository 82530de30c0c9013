import { Effect, type Fiber } from 'effect'
import { set } from './message.ts'
import type { PageServices } from './page.ts'
import type { QueryOptions, QueryState } from './query.ts'

interface Reading {
  fiber: Fiber.Fiber<void> | null
}

/** What a query has read with certain arguments, and those who watch it. */
export class QueryEntry<Args, Value, Failure> {
  readonly args: Args
  readonly #options: QueryOptions
  readonly #start: (hear: (value: Value) => void, fail: (failure: Failure) => void) => Fiber.Fiber<void>
  readonly #watchers = new Set<(state: QueryState<Value, Failure>) => void>()
  #state: QueryState<Value, Failure> = { value: undefined, failure: null, loading: false }
  /** The read that is going on; what an older one still says is not heard. */
  #reading: Reading | null = null
  #freshUntil = 0
  #idle: ReturnType<typeof setTimeout> | undefined

  /** `read` tells every value to its argument. */
  constructor(
    page: PageServices,
    name: string,
    args: Args,
    options: QueryOptions,
    read: (hear: (value: Value) => void) => Effect.Effect<void, Failure, unknown>,
  ) {
    this.args = args
    this.#options = options
    this.#start = (hear, onFailure) =>
      page.run(`Query ${name}`, Effect.match(read(hear), { onSuccess: () => {}, onFailure }))
  }

  get isWatched(): boolean {
    return this.#watchers.size > 0
  }

  /** Tells the state now and after every change, until the returned function is called. */
  watch(emit: (state: QueryState<Value, Failure>) => void): () => void {
    clearTimeout(this.#idle)
    if (!this.#reading && Date.now() >= this.#freshUntil) this.#read()
    this.#watchers.add(emit)
    emit(this.#state)
    return () => {
      this.#watchers.delete(emit)
      if (!this.isWatched) this.#idle = setTimeout(() => this.#turnTo(null), this.#options.idleMs ?? 0)
    }
  }

  /** Reads again: at once when somebody waits for it, otherwise for the next watcher. */
  invalidate(): void {
    this.#freshUntil = 0
    if (this.isWatched) this.#read()
    else this.#turnTo(null)
  }

  #read() {
    const reading: Reading = { fiber: null }
    this.#turnTo(reading)
    reading.fiber = this.#start(
      (value) => {
        if (this.#reading !== reading) return
        this.#freshUntil = Date.now() + (this.#options.staleMs ?? 0)
        this.#change({ value, failure: null, loading: false })
      },
      (failure) => {
        if (this.#reading !== reading) return
        this.#freshUntil = 0
        this.#change({ failure, loading: false })
      },
    )
    reading.fiber.addObserver(() => {
      if (this.#reading === reading) this.#turnTo(null)
    })
  }

  #turnTo(reading: Reading | null) {
    const before = this.#reading
    this.#reading = reading
    before?.fiber?.interruptUnsafe()
    this.#change({ loading: reading !== null })
  }

  #change(changes: Partial<QueryState<Value, Failure>>) {
    const before = this.#state
    this.#state = set(before, changes)
    if (this.#state !== before) for (const emit of [...this.#watchers]) emit(this.#state)
  }
}
