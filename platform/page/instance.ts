import { Component, type ComponentChildren, createRef, type RefObject } from 'preact'
import { propsDiffer, steadyCallbacks } from './callbacks.ts'
import { RunningCommands } from './command.ts'
import type { Definition, Inputs, Request } from './component.tsx'
import { handle } from './handlers.ts'
import { focusAfterDraw, post, requestDraw } from './loop.ts'
import type { Answer, AnyMessage, AnyShape } from './message.ts'
import { findOffering, Offering } from './offering.ts'
import type { PageServices } from './page.ts'
import { attempt, report } from './report.ts'
import type { Share } from './share.ts'
import { RunningSubscriptions } from './subscription.ts'

/** A mounted program, as its components see it. */
export interface Program {
  readonly page: PageServices
  /** Models that outlive their instances, by component and the text of its `keep`. */
  readonly kept: Map<string, object>
  /** The component that was mounted; null until it is there. */
  root: Instance | null
}

/** Where a component stands; handed down the tree. */
export interface Place {
  readonly program: Program
  /** The nearest shared value above. */
  readonly offering: Offering | null
}

/** Takes the place of a component that could not make its first model. */
const NOTHING: Definition<AnyShape> = { init: () => ({}), update: {}, view: () => null }

let instances = 0

/** One component in the page, from its first drawing until it is removed. */
export abstract class Instance extends Component<AnyShape['props']> {
  readonly #name: string
  readonly #number = ++instances
  readonly #place: Place
  readonly #commands: RunningCommands
  readonly #subscriptions: RunningSubscriptions
  readonly #offering: Offering | null
  readonly #refs = new Map<string, RefObject<HTMLElement | null>>()
  readonly #steady = steadyCallbacks(() => this.props)
  #definition: Definition<AnyShape>
  #model: object
  #inputs: Inputs<AnyShape>
  /** The props that the inputs were made of. */
  #seenProps: AnyShape['props']
  /** The model and inputs that all but the view has followed. */
  #followed: readonly [model: object, inputs: object] | null = null
  #stopReading: ReadonlyArray<(() => void) | undefined> = []
  #isRemoved = false
  #isBrokenBelow = false

  constructor(name: string, definition: Definition<AnyShape>, props: AnyShape['props'], place: Place) {
    super(props)
    this.#name = name
    this.#definition = definition
    this.#place = place
    place.program.root ??= this
    this.#commands = new RunningCommands(place.program.page, this.#answer)
    this.#subscriptions = new RunningSubscriptions(place.program.page, this.#answer)
    this.#seenProps = props
    this.#inputs = this.#readInputs()
    this.#model = this.#firstModel()
    const { shares } = this.#definition
    this.#offering = shares ? new Offering(shares.as, place.offering, this.receive, shares.collect) : null
  }

  #firstModel(): object {
    const { init, keep } = this.#definition
    try {
      const kept = keep && this.#place.program.kept.get(this.#keptAs(keep))
      return kept ? keep.restore(kept) : init(this.#inputs)
    } catch (error) {
      if (this.#place.program.root === this) throw error
      report(`The first model of ${this.#name}`, error)
      this.#definition = NOTHING
      return {}
    }
  }

  // Messages

  readonly receive = (message: AnyMessage): void => {
    if (this.#isRemoved) return
    const what = `${this.#name} at ${message._tag}`
    attempt(what, () => {
      const fresh = { now: Date.now(), uuid: () => crypto.randomUUID() }
      const [model, requests] = handle(this.#definition.update, message, this.#model, this.#inputs, fresh)
      const isNew = model !== this.#model
      this.#model = model
      for (const request of requests) attempt(what, () => this.#carryOut(request))
      if (!isNew) return
      this.#follow()
      this.#redraw()
    })
  }

  #carryOut(request: Request<AnyShape>) {
    if ('_tag' in request) {
      const { _tag, ...event } = request
      const callback = this.props[`on${_tag}`]
      if (typeof callback === 'function') callback(event)
    } else if ('run' in request) this.#commands.start(request)
    else if ('cancel' in request) this.#commands.cancel(request.cancel)
    else if ('focus' in request) focusAfterDraw(() => this.#refs.get(request.focus)?.current?.focus())
    else {
      const above = this.#find(request.tell)
      if (above) post(() => above.receive(request.message), 'frame')
    }
  }

  readonly #send = (message: AnyMessage) => post(() => this.receive(message), 'event')

  /** Hears what commands and subscriptions send. */
  readonly #answer: Answer = (message, isWanted) => {
    if (message) post(() => isWanted() && this.receive(message), 'frame')
  }

  // What follows from the model, the props and the shared values, apart from the view

  #follow() {
    const [model, inputs] = this.#followed ?? []
    if (model === this.#model && inputs === this.#inputs) return
    this.#followed = [this.#model, this.#inputs]
    attempt(`${this.#name} with its new model`, () => {
      const { keep, reports = [], subscriptions } = this.#definition
      if (keep) this.#place.program.kept.set(this.#keptAs(keep), this.#model)
      this.#offer()
      for (const [to, report] of reports) this.#find(to)?.report(this, report(this.#model, this.#inputs, this.#id))
      if (subscriptions) this.#subscriptions.follow(subscriptions(this.#model, this.#inputs))
    })
  }

  #keptAs({ as }: { readonly as: (props: Inputs<AnyShape>) => string }) {
    return `${this.#name} ${as(this.#inputs)}`
  }

  #offer() {
    const { shares } = this.#definition
    if (this.#offering && shares) this.#offering.value = shares.value(this.#model, this.#inputs)
  }

  #find(share: Share) {
    return findOffering(share, this.#place.offering)
  }

  #readInputs(): Inputs<AnyShape> {
    const { reads = {} } = this.#definition
    const shared = Object.entries(reads).map(([name, share]) => [name, this.#find(share)?.value ?? null])
    return { ...this.#steady(this.props), ...Object.fromEntries(shared) }
  }

  readonly #readAgain = () => {
    this.#inputs = this.#readInputs()
    this.#redraw()
  }

  // Drawing

  #redraw() {
    this.forceUpdate()
    requestDraw()
  }

  override getChildContext(): Place {
    return { program: this.#place.program, offering: this.#offering ?? this.#place.offering }
  }

  override shouldComponentUpdate(next: AnyShape['props']): boolean {
    return propsDiffer(this.props, next)
  }

  override render(): ComponentChildren {
    if (this.props !== this.#seenProps) {
      this.#seenProps = this.props
      this.#inputs = this.#readInputs()
    }
    if (this.#isBrokenBelow) {
      this.#isBrokenBelow = false
      return null
    }
    try {
      this.#offer() // those below read it in this same drawing
      return this.#definition.view({
        model: this.#model,
        props: this.#inputs,
        send: this.#send,
        id: this.#id,
        ref: this.#ref,
      })
    } catch (error) {
      if (this.#place.program.root === this && !this.#followed) throw error
      report(`The view of ${this.#name}`, error)
      return null
    }
  }

  readonly #id = (name: string) => `${this.#name}-${this.#number}-${name}`

  readonly #ref = (name: string) => {
    const ref = this.#refs.get(name) ?? createRef<HTMLElement>()
    this.#refs.set(name, ref)
    return ref
  }

  override componentDidMount(): void {
    const { reads = {} } = this.#definition
    this.#stopReading = Object.values(reads).map((share) => this.#find(share)?.read(this.#readAgain))
    this.#follow()
  }

  override componentDidUpdate(): void {
    this.#follow()
  }

  /** A pure view below has thrown. */
  override componentDidCatch(error: unknown): void {
    report(`A view in ${this.#name}`, error)
    this.#isBrokenBelow = true
    this.#redraw()
  }

  override componentWillUnmount(): void {
    this.#isRemoved = true
    this.#subscriptions.follow([])
    for (const stop of this.#stopReading) stop?.()
    for (const [to] of this.#definition.reports ?? []) this.#find(to)?.withdrawReport(this)
  }
}
