import type { ComponentChildren } from 'preact'
import { component, port, share } from '#platform/page/index.ts'
import { composedParent, rootsAround } from './document/nodes.ts'

/** Whether texts around an element run from right to left; arrow keys and sliders follow them. */

export const isRtl = (element: Element): boolean => getComputedStyle(element).direction === 'rtl'

/** Calls `changed` with the direction at once, and whenever it has become another. */
export function watchDirection(
  element: Element,
  changed: (rtl: boolean) => void,
): { readonly read: () => void; readonly stop: () => void } {
  let last: boolean | undefined
  const read = () => {
    const rtl = isRtl(element)
    if (rtl !== last) changed(rtl)
    last = rtl
  }
  read()
  element.addEventListener('focusin', read)
  const roots = rootsAround(element)
  for (const root of roots) observe(root, element, read)
  return {
    read,
    stop() {
      element.removeEventListener('focusin', read)
      for (const root of roots) unobserve(root, read)
    },
  }
}

/** Reports the direction of the element that holds it. */
export const TrackDirection = port<{ rtl: boolean }>('ui/TrackDirection', (element, _, emit) => ({
  detach: watchDirection(element, (rtl) => emit({ rtl })).stop,
}))

/** Sets the direction for the widgets below, which then don't ask the document. */
export const Direction = share<{ rtl: boolean }>('Direction')

interface DirectionProviderShape {
  props: { direction?: 'ltr' | 'rtl'; children?: ComponentChildren }
  model: {}
  messages: {}
  events: {}
}

export const DirectionProvider = component<DirectionProviderShape>('DirectionProvider', {
  init: () => ({}),
  update: {},
  shares: { as: Direction, value: (_, { direction }) => ({ rtl: direction === 'rtl' }) },
  view: ({ props }) => props.children,
})

// One observer serves all watchers of a root

interface Observed {
  readonly observer: MutationObserver
  readonly elements: Map<() => void, Element>
}
const observed = new Map<Node, Observed>()

function observe(root: Node, element: Element, read: () => void) {
  const known = observed.get(root) ?? createObserver(root)
  observed.set(root, known)
  known.elements.set(read, element)
}

function unobserve(root: Node, read: () => void) {
  const { elements, observer } = observed.get(root)!
  elements.delete(read)
  if (elements.size > 0) return
  observer.disconnect()
  observed.delete(root)
}

function createObserver(root: Node): Observed {
  const elements: Observed['elements'] = new Map()
  const observer = new MutationObserver((records) => {
    const changed = new Set(records.map(({ target }) => target))
    for (const [read, element] of elements) if (liesIn(element, changed)) read()
  })
  observer.observe(root, { subtree: true, attributeFilter: ['dir', 'style', 'class'] })
  return { observer, elements }
}

const liesIn = (node: Node | null, nodes: ReadonlySet<Node>): boolean =>
  node !== null && (nodes.has(node) || liesIn(composedParent(node), nodes))
