/*
 * Hands each published event to the subscriptions open at that moment. Each has a queue of its
 * own, which publishing fills without waiting and the subscriber's stream empties whole with each
 * pull. Closing marks the queues as ended, and a stream ends once its queue is empty.
 */
import { type Array as Arr, Cause, Effect, Stream } from 'effect'
import type { EngineEvent } from '../contract/events.ts'
import type { Events } from '../parts.ts'

/** From this many waiting events on, a slow subscriber gets the pieces of a text joined. */
const joinFrom = 1000

/** `close` ends all subscriptions after their last event. */
export function makeEvents(): Events & { readonly close: () => void } {
  const subscriptions = new Set<Subscription>()
  let closed = false
  return {
    publish(type, data) {
      const event = { type, data } as EngineEvent
      for (const subscription of subscriptions) subscription.add(event)
    },
    subscribe: () =>
      Stream.fromPull(
        Effect.map(
          Effect.acquireRelease(
            Effect.sync(() => {
              const subscription = new Subscription()
              // A late subscription still gets its first event and then ends; nothing would wake
              // it otherwise.
              if (closed) subscription.end()
              else subscriptions.add(subscription)
              return subscription
            }),
            (subscription) => Effect.sync(() => subscriptions.delete(subscription)),
          ),
          (subscription) => subscription.take,
        ),
      ).pipe(Stream.scoped),
    close() {
      closed = true
      for (const subscription of subscriptions) subscription.end()
    },
  }
}

class Subscription {
  #waiting: EngineEvent[] = [{ type: 'server.connected', data: {} }]
  #ended = false
  #wake = () => {}

  add(event: EngineEvent): void {
    // Only the last waiting event may take in the new one, so the order stays. Events that can't
    // be joined still make the queue longer than the limit.
    const joined = this.#waiting.length >= joinFrom ? join(this.#waiting.at(-1)!, event) : undefined
    if (joined) this.#waiting[this.#waiting.length - 1] = joined
    else this.#waiting.push(event)
    this.#wake()
  }

  end(): void {
    this.#ended = true
    this.#wake()
  }

  /** Waits until there is something, then gives all of it. */
  readonly take: Effect.Effect<Arr.NonEmptyReadonlyArray<EngineEvent>, Cause.Done> = Effect.suspend(() => {
    const [first, ...rest] = this.#waiting
    if (first) {
      this.#waiting = []
      return Effect.succeed([first, ...rest] as const)
    }
    // Looked at only when the queue is empty, so what was added before the end is still given.
    if (this.#ended) return Cause.done()
    return Effect.andThen(
      Effect.callback<void>((resume) => {
        // It puts the idle function back first, so that further events don't resume the same wait
        // again. Once resumed, `take` runs from its start and finds the event or the end.
        this.#wake = () => {
          this.#wake = () => {}
          resume(Effect.void)
        }
      }),
      this.take,
    )
  })
}

/** One event for two pieces of the same text. */
function join(last: EngineEvent, next: EngineEvent): EngineEvent | undefined {
  if (last.type !== 'session.text.delta' && last.type !== 'session.reasoning.delta') return undefined
  // Pieces "ab" and "c" of one message become "abc"; a piece of another message or of the other
  // kind stays an event of its own.
  if (next.type !== last.type || next.data.messageID !== last.data.messageID) return undefined
  return { type: last.type, data: { ...last.data, delta: last.data.delta + next.data.delta } }
}
