import { Component, type ComponentChildren, type FunctionComponent, type RefObject, type VNode } from 'preact'
import { propsDiffer, steadyCallbacks } from './callbacks.ts'
import type { Run } from './command.ts'
import { Instance, type Place } from './instance.ts'
import type { AnyShape, Shape, Tagged } from './message.ts'
import type { Share, Tell } from './share.ts'
import type { Subscription } from './subscription.ts'

export interface Definition<S extends Shape> {
  /** The first model; runs once per instance. */
  readonly init: (props: Inputs<S>) => S['model']
  /** One handler per message tag. */
  readonly update: Handlers<S>
  /** Draws the model; pure. */
  readonly view: (here: Here<S>) => ComponentChildren
  readonly subscriptions?: (
    model: S['model'],
    props: Inputs<S>,
  ) => ReadonlyArray<Subscription<Message<S> | null> | false | null | undefined>
  /** What components below may read, and the message that brings their reports. */
  readonly shares?: Offer<S>
  /** Shared values of components above, by the name under which they are found among the props. */
  readonly reads?: { readonly [Name in keyof SharedOf<S>]: Share<NonNullable<SharedOf<S>[Name]>> }
  /** What components above learn of this one. `id` is the one that its view gets. */
  readonly reports?: ReadonlyArray<
    readonly [to: Share, report: (model: S['model'], props: Inputs<S>, id: Here<S>['id']) => unknown]
  >
  /** Lets the last model outlive the instance, under the component's name and `as`. */
  readonly keep?: {
    readonly as: (props: Inputs<S>) => string
    readonly restore: (model: S['model']) => S['model']
  }
}

export interface Offer<S extends Shape> {
  readonly as: Share
  readonly value: (model: S['model'], props: Inputs<S>) => unknown
  // biome-ignore lint/suspicious/noExplicitAny: the reports have the type that `as` declares
  readonly collect?: (reports: ReadonlyArray<any>) => Message<S> | null
}

type SharedOf<S extends Shape> = S extends { shared: infer Shared } ? Shared : {}

/** Props as handlers and views see them: the caller's, and the shared values that the component reads. */
export type Inputs<S extends Shape> = S['props'] & SharedOf<S>

export type Message<S extends Shape> = Tagged<S['messages']>

/** Any part of an update table. */
export type Handlers<S extends Shape, Tag extends keyof S['messages'] = keyof S['messages']> = {
  readonly [T in Tag]: (
    model: S['model'],
    payload: Readonly<S['messages'][T]>,
    props: Inputs<S>,
    fresh: Fresh,
  ) => Next<S>
}

/** The time (epoch ms) and new ids for one message. */
export interface Fresh {
  readonly now: number
  uuid(): string
}

/** The next model, alone or followed by requests. */
export type Next<S extends Shape> = S['model'] | WithRequests<S>

export type WithRequests<S extends Shape> = readonly [
  S['model'],
  ...ReadonlyArray<Request<S> | false | null | undefined>,
]

/** What a handler may ask for, carried out in the order listed: an event to the parent, a command, … */
export type Request<S extends Shape> =
  | Tagged<S['events']>
  // biome-ignore lint/suspicious/noConfusingVoidType: a command may have no result
  | Run<Message<S> | null | void>
  | Cancel
  | Focus
  | Tell

export interface Cancel {
  readonly cancel: string
}

export interface Focus {
  readonly focus: string
}

/** Drops the running and waiting calls of a command that this component has made. */
export const cancel = (command: (...args: never) => Run<unknown>): Cancel => ({ cancel: command.name })

/** Focuses the element marked with `ref(name)`, once the new model is drawn. */
export const focus = (name: string): Focus => ({ focus: name })

export interface Here<S extends Shape> {
  readonly model: S['model']
  readonly props: Inputs<S>
  /** The same function at every drawing. */
  readonly send: (message: Message<S>) => void
  /** An element id of this instance's own. */
  readonly id: (name: string) => string
  /** Marks an element for `focus(name)`. */
  // biome-ignore lint/suspicious/noExplicitAny: any element may be marked
  readonly ref: (name: string) => RefObject<any>
}

/** Events become optional callback props: event `Stopped` is `onStopped`. */
export type EventProps<S extends Shape> = {
  readonly [T in keyof S['events'] & string as `on${T}`]?: (event: Readonly<S['events'][T]>) => void
}

export interface ComponentType<S extends Shape> extends FunctionComponent<S['props'] & EventProps<S>> {
  readonly definition: Definition<S>
}

export function component<S extends Shape>(name: string, definition: Definition<S>): ComponentType<S> {
  // From here on, all components are alike.
  const anyDefinition = definition as unknown as Definition<AnyShape>
  class Drawn extends Instance {
    static override displayName = name
    static definition = anyDefinition
    constructor(props: AnyShape['props'], place: Place) {
      super(name, anyDefinition, props, place)
    }
  }
  // To those who draw it, a class is no other than the function they see.
  return Drawn as unknown as ComponentType<S>
}

/** A pure view, drawn again only when a prop other than its callbacks changes. */
export function memo<P extends object>(view: (props: P) => ComponentChildren): (props: P) => VNode {
  class Remembered extends Component<P> {
    static override displayName = view.name
    readonly #steady = steadyCallbacks(() => this.props)
    override shouldComponentUpdate(next: P) {
      return propsDiffer(this.props, next)
    }
    override render() {
      return view(this.#steady<P>(this.props))
    }
  }
  return Remembered as unknown as (props: P) => VNode
}
