import { Context, Effect, Layer, PubSub, Stream } from 'effect'

export interface TavikMessage {
  readonly topic: string
  readonly payload: unknown
}

type Observer = (payload: unknown) => void
/** Hands its own value on to the next handler, or ends the chain with it. */
type WaterfallHandler = (value: unknown, next: (value: unknown) => Promise<unknown>) => unknown
type SerialHandler = (payload: unknown) => Promise<void> | void

/** A reader that is further behind loses the oldest messages. */
const capacity = 256

/**
 * Lets the agent's modules hear of each other. Everybody who is told something gets a copy of their own, so nobody changes
 * what others see. What registers a handler gives the function that removes it.
 */
export class TavikEventBus {
  readonly #hub: PubSub.PubSub<TavikMessage>
  readonly #observers = new Handlers<Observer>()
  readonly #waterfalls = new Handlers<WaterfallHandler>()
  readonly #serials = new Handlers<SerialHandler>()

  constructor(hub = Effect.runSync(PubSub.sliding<TavikMessage>(capacity))) {
    this.#hub = hub
  }

  /** Without a topic, all messages. */
  eventStream(topic?: string): Stream.Stream<TavikMessage> {
    return Stream.fromPubSub(this.#hub).pipe(Stream.filter((message) => topic === undefined || message.topic === topic))
  }

  onEmit(topic: string, observer: Observer): () => void {
    return this.#observers.add(topic, observer)
  }

  /** Never fails: what can't be copied reaches nobody. */
  emit(topic: string, payload: unknown): void {
    Effect.runSync(Effect.ignore(this.emitEffect(topic, payload)))
  }

  /** Fails for what can't be copied. */
  emitEffect(topic: string, payload: unknown): Effect.Effect<void, Error> {
    return Effect.try({
      try: () => structuredClone(payload),
      catch: (error) => (error instanceof Error ? error : new Error(String(error))),
    }).pipe(
      Effect.flatMap((copy) => PubSub.publish(this.#hub, { topic, payload: copy })),
      Effect.andThen(Effect.sync(() => this.#tellObservers(topic, payload))),
    )
  }

  onWaterfall(topic: string, handler: WaterfallHandler): () => void {
    return this.#waterfalls.add(topic, handler)
  }

  /** The value that the handlers make of the first one, each out of what the one before it hands on. */
  async runWaterfall(topic: string, initial: unknown): Promise<unknown> {
    const handlers = this.#waterfalls.of(topic)
    const runFrom = async (index: number, value: unknown): Promise<unknown> => {
      const handler = handlers[index]
      return handler ? handler(value, (next) => runFrom(index + 1, next)) : value
    }
    return runFrom(0, initial)
  }

  onSerial(topic: string, handler: SerialHandler): () => void {
    return this.#serials.add(topic, handler)
  }

  /** One handler after the other; the first that fails ends it. */
  async runSerial(topic: string, payload: unknown): Promise<void> {
    for (const handler of this.#serials.of(topic)) await handler(payload)
  }

  #tellObservers(topic: string, payload: unknown): void {
    for (const observe of this.#observers.of(topic)) {
      try {
        observe(structuredClone(payload))
      } catch {
        // The next one still hears of it.
      }
    }
  }
}

export class TavikEventBusService extends Context.Service<TavikEventBusService, TavikEventBus>()(
  '@vantrelinc/agent/TavikEventBusService',
) {
  static readonly layer = Layer.sync(this, () => new TavikEventBus())
}

class Handlers<Handler> {
  readonly #byTopic = new Map<string, readonly { readonly handler: Handler }[]>()

  add(topic: string, handler: Handler): () => void {
    const registration = { handler }
    this.#byTopic.set(topic, [...(this.#byTopic.get(topic) ?? []), registration])
    return () => {
      const others = this.#byTopic.get(topic)?.filter((other) => other !== registration) ?? []
      if (others.length > 0) this.#byTopic.set(topic, others)
      else this.#byTopic.delete(topic)
    }
  }

  /** As they are now: who comes or goes meanwhile changes nothing. */
  of(topic: string): readonly Handler[] {
    return (this.#byTopic.get(topic) ?? []).map(({ handler }) => handler)
  }
}
