import { type AllHTMLAttributes, cloneElement, type JSX, type VNode } from 'preact'
import { Port } from '#platform/page/index.ts'

/**
 * A widget of this folder draws nothing. It hands its caller functions, the parts, each of which takes an element that
 * the caller has drawn and returns it with the widget's attributes. All that a part does to an element, it does through
 * `amend`.
 */

/** Attributes that a part gives to an element. */
export type Attributes = AllHTMLAttributes<HTMLElement> & DataAttributes

/** Further attributes that the caller of a styled control gives to its element: `AttributesOf<'input'>`. */
export type AttributesOf<Tag extends keyof JSX.IntrinsicElements> = JSX.IntrinsicElements[Tag] & DataAttributes

interface DataAttributes {
  readonly [data: `data-${string}`]: string | undefined
}

/** Attributes that the caller has given to it. */
export interface OwnAttributes {
  readonly id?: string
  readonly class?: string
  readonly style?: string
  readonly disabled?: boolean
  readonly [name: string]: unknown
}

/**
 * The element with a part's attributes. Classes, styles and lists of ids are joined, the caller's first; of two handlers
 * for one event, the caller's runs first. Everything else is the part's, also what it leaves `undefined`.
 */
export function amend(element: VNode, attributes: (own: OwnAttributes) => Attributes): VNode {
  const held = heldByPort(element)
  if (held) return cloneElement(element, {}, amend(held, attributes))
  const { props } = ownElement(element)
  return cloneElement(element, joined(props, attributes(props)))
}

/**
 * Gives an element that `amend` has returned further attributes, by the same rules: those that depend on what else the
 * caller has drawn. Only until the widget's view returns.
 */
export function amendDrawn(element: VNode, attributes: Attributes): void {
  const { props } = ownElement(element)
  Object.assign(props, joined(props, attributes))
}

/** The element itself, without the ports around it. */
export function ownElement(element: VNode): VNode<OwnAttributes> {
  const held = heldByPort(element)
  if (held) return ownElement(held)
  if (typeof element.type === 'string') return element as VNode<OwnAttributes>
  throw new Error(`A part needs an element, not the component ${element.type.displayName ?? element.type.name}.`)
}

const heldByPort = ({ type, props }: VNode): VNode | null =>
  type === (Port as unknown) ? (props as { children: VNode }).children : null

function joined(own: OwnAttributes, added: Attributes): Attributes {
  const entries = Object.entries(added).map(([name, value]) => [name, join(name, own[name], value)])
  return Object.fromEntries(entries)
}

function join(name: string, own: unknown, added: unknown): unknown {
  if (typeof own === 'function' && typeof added === 'function') {
    return (event: Event) => {
      own(event)
      added(event)
    }
  }
  const joinTexts = textJoins[name]
  if (!joinTexts || !own) return added
  if (typeof own !== 'string') throw new Error(`A part can join the attribute ${name} only when it is a text.`)
  return typeof added === 'string' ? joinTexts(own, added) : own
}

// What parts are often made of

/** The value of an attribute that is there, and empty, while something holds. */
export const presentAttr = (holds: boolean | undefined): '' | undefined => (holds ? '' : undefined)

/** Those of some attributes that the element doesn't carry yet. */
export const withDefaultAttrs = (own: OwnAttributes, defaults: Attributes): Attributes =>
  Object.fromEntries(Object.entries(defaults).filter(([name]) => own[name] === undefined))

/** Names an element by another one, unless its caller has named it. */
export const labelledByFallback = (own: OwnAttributes, id: string | undefined): Attributes =>
  own['aria-label'] || own['aria-labelledby'] ? {} : { 'aria-labelledby': id }

export const toggleButtonAttrs = (pressed: boolean, disabled = false): Attributes => ({
  type: 'button',
  disabled,
  'aria-pressed': pressed ? 'true' : 'false',
  'aria-disabled': undefined,
  'data-pressed': presentAttr(pressed),
  'data-disabled': presentAttr(disabled),
})

export const separatorAttrs = (orientation: 'horizontal' | 'vertical'): Attributes => ({
  role: 'separator',
  'aria-orientation': orientation,
  'data-orientation': orientation,
})

export function appendStyle(style: string | undefined, added: string): string {
  return style?.trim() ? `${style.replace(/;\s*$/, '')};${added}` : added
}

/** Adds an id to a list of ids, once. */
export function addIdRef(list: string | undefined, id: string | undefined): string | undefined {
  const ids = list?.split(/[ \t\n\f\r]+/).filter(Boolean) ?? []
  if (!id || ids.includes(id)) return list
  return ids.length > 0 ? `${list} ${id}` : id
}

const textJoins: Readonly<Record<string, (own: string, added: string) => string | undefined>> = {
  class: (own, added) => `${own} ${added}`,
  style: appendStyle,
  'aria-controls': addIdRef,
  'aria-labelledby': addIdRef,
  'aria-describedby': addIdRef,
}

/** Out of sight, but read out by screen readers and still able to take focus. */
export const visuallyHiddenStyle =
  'position:absolute;width:1px;height:1px;padding:0;margin:-1px;overflow:hidden;clip:rect(0,0,0,0);white-space:nowrap;border:0'

export const noSelectStyle = '-webkit-user-select:none;user-select:none'
