import { Component, cloneElement, type Ref, type VNode } from 'preact'
import { attempt, report } from './report.ts'
import { same } from './same.ts'

export interface PortType<Args, Event = never, E extends Element = HTMLElement> {
  readonly name: string
  /** Runs when the element is in the document. */
  // biome-ignore lint/suspicious/noConfusingVoidType: many ports need nothing more
  readonly attach: (element: E, args: Args, emit: (event: Event) => void) => void | Attached<Args>
}

export interface Attached<Args> {
  /** Takes new arguments. */
  change?: (args: Args, before: Args) => void
  /** Undoes everything. */
  detach?: () => void
}

/** Imperative code bound to the life of an element. */
export const port = <Event = never, Args = {}, E extends Element = HTMLElement>(
  name: string,
  attach: PortType<Args, Event, E>['attach'],
): PortType<Args, Event, E> => ({ name, attach })

export type PortProps<Args, Event, E extends Element> = {
  readonly of: PortType<Args, Event, E>
  readonly on?: (event: Event) => void
  /** Exactly one element, or another port around it. */
  readonly children: VNode
} & ({} extends Args ? { readonly args?: Args } : { readonly args: Args })

/** Binds a port to the element that it holds, and adds none. */
export class Port<Args, Event, E extends Element> extends Component<PortProps<Args, Event, E>> {
  #element: E | null = null
  #bound: Bound<Args, Event, E> | null = null
  /** The reference that the caller gave the element, whose place ours takes. */
  #callersRef = this.props.children.ref

  readonly #mark = (element: E | null) => {
    if (!element) this.#detach() // it is still in the document
    this.#element = element
    setRef(this.#callersRef, element)
    setRef(this.props.ref, element) // of a port around this one
  }

  override render(): VNode {
    return cloneElement(this.props.children, { ref: this.#mark })
  }

  override componentDidMount(): void {
    this.#attach()
  }

  override componentDidUpdate(): void {
    const { of, args, children } = this.props
    if (children.ref !== this.#callersRef) {
      setRef(this.#callersRef, null)
      this.#callersRef = children.ref
      setRef(this.#callersRef, this.#element)
    }
    const bound = this.#bound
    if (bound?.of !== of) {
      this.#detach()
      this.#attach()
    } else if (!same(args, bound.args)) {
      const before = bound.args
      bound.args = args as Args
      attempt(`Port ${of.name}`, () => bound.hooks?.change?.(bound.args, before))
    }
  }

  #attach() {
    const { of, args } = this.props
    const element = this.#element
    if (!element) return report(`Port ${of.name}`, new Error('It holds no element.'))
    // Arguments may be left out only where `{}` will do.
    const bound: Bound<Args, Event, E> = { of, args: (args ?? {}) as Args }
    this.#bound = bound
    const emit = (event: Event) => {
      if (this.#bound === bound) this.props.on?.(event)
    }
    attempt(`Port ${of.name}`, () => {
      bound.hooks = of.attach(element, bound.args, emit) ?? undefined
    })
  }

  #detach() {
    const bound = this.#bound
    this.#bound = null
    if (bound) attempt(`Port ${bound.of.name}`, () => bound.hooks?.detach?.())
  }
}

interface Bound<Args, Event, E extends Element> {
  readonly of: PortType<Args, Event, E>
  args: Args
  hooks?: Attached<Args>
}

function setRef<E>(ref: Ref<E> | undefined, element: E | null) {
  if (typeof ref === 'function') ref(element)
  else if (ref) ref.current = element
}
