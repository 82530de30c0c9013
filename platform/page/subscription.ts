import { Effect } from 'effect'
import type { Answer, AnyMessage, Call } from './message.ts'
import { isModalOpen } from './modal.ts'
import type { PageServices } from './page.ts'
import { attempt, report } from './report.ts'
import { same } from './same.ts'

/** Something that a component listens to as long as it is in the component's list. */
export interface Subscription<Event> {
  readonly name: string
  readonly args: unknown
  readonly start: (emit: (heard: unknown) => void) => Started
  /** What the component gets for something that `start` emitted. */
  readonly read: (heard: unknown) => Event
  /** Turns what is heard into a message; null sends none. */
  readonly as: <B>(map: (event: Event) => B) => Subscription<B>
}

/** The clean-up, or an effect (for example `Stream.runForEach`) that runs until the subscription stops. */
// biome-ignore lint/suspicious/noConfusingVoidType: some have nothing to clean up
type Started = void | (() => void) | Effect.Effect<unknown, never, unknown>

/** Declares a kind of subscription. One with the same name and equal arguments as before runs on. */
export const subscription =
  <Event, Args = {}>(name: string, start: (emit: (event: Event) => void, args: Args) => Started) =>
  (...[args]: Call<Args>): Subscription<Event> =>
    mappable({ name, args, start: (emit) => start(emit, (args ?? {}) as Args), read: (heard) => heard as Event })

const mappable = <Event>(source: Omit<Subscription<Event>, 'as'>): Subscription<Event> => ({
  ...source,
  as: (map) => mappable({ ...source, read: (heard) => map(source.read(heard)) }),
})

/** Sends one message when it enters the list. */
export const once = <M>(name: string, message: M): Subscription<M> =>
  subscription<void>(name, (emit) => emit())().as(() => message)

/** Sends a message again and again, for the first time after `ms`. */
export const every = <M>(name: string, ms: number, message: () => M): Subscription<M> =>
  subscription<void, { ms: number }>(name, (emit) => {
    const timer = setInterval(emit, ms)
    return () => clearInterval(timer)
  })({ ms }).as(message)

export interface Heard<Event> {
  readonly event: Event
  /** Whether a modal element is open, so that shortcuts of the page behind it should rest. */
  readonly modalOpen: boolean
}

export interface ListenOptions extends AddEventListenerOptions {
  /** Needed only when one component listens to the same event twice. */
  readonly key?: string
}

export const onWindow = <Type extends keyof WindowEventMap, M>(
  type: Type,
  message: (heard: Heard<WindowEventMap[Type]>) => M,
  options?: ListenOptions,
): Subscription<M> => listen<WindowEventMap[Type]>('page/onWindow', () => window, type, options).as(message)

export const onDocument = <Type extends keyof DocumentEventMap, M>(
  type: Type,
  message: (heard: Heard<DocumentEventMap[Type]>) => M,
  options?: ListenOptions,
): Subscription<M> => listen<DocumentEventMap[Type]>('page/onDocument', () => document, type, options).as(message)

const listen = <E extends Event>(name: string, target: () => EventTarget, type: string, options?: ListenOptions) =>
  subscription<Heard<E>, { type: string; options?: ListenOptions }>(name, (emit) => {
    const listener = (event: Event) => emit({ event: event as E, modalOpen: isModalOpen() })
    target().addEventListener(type, listener, options)
    return () => target().removeEventListener(type, listener, options)
  })({ type, options })

/** The subscriptions of one component that run at the moment. */
export class RunningSubscriptions {
  readonly #page: PageServices
  readonly #send: Answer
  #running: ReadonlyArray<Running> = []

  constructor(page: PageServices, send: Answer) {
    this.#page = page
    this.#send = send
  }

  /** Stops what has left the list, then starts what is new in it. */
  follow(list: ReadonlyArray<Subscription<AnyMessage | null> | false | null | undefined>): void {
    const before = this.#running
    const next: Array<Running> = []
    for (const subscription of list) {
      if (!subscription) continue
      const isIt = ({ now }: Running) => now.name === subscription.name && same(now.args, subscription.args)
      if (next.some(isIt)) {
        report(`Subscription ${subscription.name}`, new Error('It is in the list twice with the same arguments.'))
        continue
      }
      const running = before.find(isIt)
      if (running) running.now = subscription
      next.push(running ?? { now: subscription, stop: null })
    }
    this.#running = next
    for (const running of before) if (!next.includes(running)) running.stop?.()
    for (const running of next) if (!running.stop) this.#start(running)
  }

  #start(running: Running) {
    const { name, start } = running.now
    const what = `Subscription ${name}`
    let cleanUp = () => {}
    let stopped = false
    running.stop = () => {
      stopped = true
      attempt(what, cleanUp)
    }
    attempt(what, () => {
      const started = start((heard) => {
        if (stopped) return
        attempt(what, () => this.#send(running.now.read(heard), () => !stopped))
      })
      if (Effect.isEffect(started)) {
        const fiber = this.#page.run(what, started)
        cleanUp = () => fiber.interruptUnsafe()
      } else if (started) cleanUp = started
    })
  }
}

interface Running {
  /** The newest subscription of this name and these arguments. */
  now: Subscription<AnyMessage | null>
  stop: (() => void) | null
}
