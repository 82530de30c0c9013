import { Effect, PubSub, Stream } from 'effect'

/** For each event the arguments that it is emitted with. */
export type EventMap = Record<string, unknown[]>

/** What a stream carries of an event: its one argument, or the list of them when there are several. */
export type EventPayload<Arguments extends unknown[]> = Arguments extends []
  ? undefined
  : Arguments extends [infer Only]
    ? Only
    : Arguments

export interface EmittedEvent<Events extends EventMap, Name extends keyof Events = keyof Events> {
  event: Name
  payload: EventPayload<Events[Name]>
}

type Listener<Arguments extends unknown[]> = (...args: Arguments) => void

/**
 * Tells listeners at once and streams at their own pace. A stream that falls behind by more than `capacity` events
 * loses the oldest, so that nobody who listens can slow down the one who emits.
 */
export class TypedEventEmitter<Events extends EventMap> {
  readonly #listeners: { [Name in keyof Events]?: Set<Listener<Events[Name]>> } = {}
  readonly #published: PubSub.PubSub<EmittedEvent<Events>>

  constructor(capacity = 128) {
    this.#published = Effect.runSync(PubSub.sliding<EmittedEvent<Events>>(capacity))
  }

  /** Every event from the moment on that the stream runs. */
  get allEventsStream(): Stream.Stream<EmittedEvent<Events>> {
    return Stream.fromPubSub(this.#published)
  }

  eventStream<Name extends keyof Events>(event: Name): Stream.Stream<EventPayload<Events[Name]>> {
    const isAsked = (emitted: EmittedEvent<Events>): emitted is EmittedEvent<Events, Name> => emitted.event === event
    return this.allEventsStream.pipe(
      Stream.filter(isAsked),
      Stream.map((emitted) => emitted.payload),
    )
  }

  on<Name extends keyof Events>(event: Name, listener: Listener<Events[Name]>): this {
    this.#listeners[event] ??= new Set()
    this.#listeners[event].add(listener)
    return this
  }

  once<Name extends keyof Events>(event: Name, listener: Listener<Events[Name]>): this {
    const onlyOnce: Listener<Events[Name]> = (...args) => {
      this.off(event, onlyOnce)
      listener(...args)
    }
    return this.on(event, onlyOnce)
  }

  off<Name extends keyof Events>(event: Name, listener: Listener<Events[Name]>): this {
    this.#listeners[event]?.delete(listener)
    return this
  }

  removeListener<Name extends keyof Events>(event: Name, listener: Listener<Events[Name]>): this {
    return this.off(event, listener)
  }

  removeAllListeners(event?: keyof Events): this {
    const events = event === undefined ? Object.keys(this.#listeners) : [event]
    for (const name of events) delete this.#listeners[name]
    return this
  }

  listenerCount(event: keyof Events): number {
    return this.#listeners[event]?.size ?? 0
  }

  /** True when somebody listened. An error of a listener goes to the caller. */
  emit<Name extends keyof Events>(event: Name, ...args: Events[Name]): boolean {
    const payload = (args.length > 1 ? args : args[0]) as EventPayload<Events[Name]>
    Effect.runSync(PubSub.publish(this.#published, { event, payload }))
    const listeners = [...(this.#listeners[event] ?? [])]
    for (const listener of listeners) listener(...args)
    return listeners.length > 0
  }
}
