import { registerModal } from '#platform/page/index.ts'
import { isElementNode } from '../document/nodes.ts'
import { topmost } from './layers.ts'

/** While a dialog or a menu is open, the rest of the page is out of reach. */
export interface PageHidingLayer {
  /** Stays available, with all that it holds. */
  readonly node: Element
  /** Stay available too, such as the button of a menu. */
  readonly also?: ReadonlyArray<Element>
  /** The rest can't be used at all. Otherwise it is only hidden from screen readers. */
  readonly inert?: boolean
}

const layers: Array<PageHidingLayer> = []
let marking: Marking | null = null

export function addPageHidingLayer(layer: PageHidingLayer): () => void {
  const unregister = registerModal(layer.node)
  layers.push(layer)
  markAnew()
  return () => {
    unregister()
    layers.splice(layers.indexOf(layer), 1)
    markAnew()
  }
}

/** Whether an element can't be used because of what is open, even if it has only just come into the page. */
export function isBlocked(element: Element): boolean {
  marking?.catchUp()
  return element.closest('[inert]') !== null
}

function markAnew() {
  marking?.undo()
  const top = topmost(layers)
  marking = top && hideOutside(top, topmost(layers.filter(({ inert }) => inert))?.node ?? null)
}

/** What speaks up by itself has to be heard, whatever is open. */
const liveRegions = '[aria-live], [role="alert"], [role="status"], [role="log"], output'

interface Marking {
  /** Takes in changes of the page that observers haven't been told of yet. */
  catchUp(): void
  undo(): void
}

interface Mark {
  readonly name: 'inert' | 'aria-hidden'
  readonly before: string | null
}

/** Marks all elements around the layer. Those outside of `inertAround` become inert, the others hidden. */
function hideOutside({ node, also = [] }: PageHidingLayer, inertAround: Element | null): Marking {
  const marks = new Map<Element, Mark>()
  /** The live regions of the last marking. */
  let live: ReadonlySet<Node> = new Set()
  /** Everything that holds something available. */
  let around: ReadonlySet<Node> = new Set()

  const mark = () => {
    live = new Set(document.querySelectorAll(liveRegions))
    const available = new Set<Node>([node, ...also, ...live])
    around = new Set([...available].flatMap((element) => [...ancestors(element)]))
    const hidden = new Map(
      [...childrenBeside(document.body, available, around)].map((element) => [
        element,
        inertAround && !inertAround.contains(element) ? ('inert' as const) : ('aria-hidden' as const),
      ]),
    )
    for (const [element, { name }] of marks) if (hidden.get(element) !== name) unmark(element)
    for (const [element, name] of hidden) {
      const before = element.getAttribute(name)
      if (marks.has(element) || element.hasAttribute('inert') || (before !== null && before !== 'false')) continue
      marks.set(element, { name, before })
      element.setAttribute(name, name === 'inert' ? '' : 'true')
    }
  }
  const unmark = (element: Element) => {
    const { name, before } = marks.get(element)!
    if (before === null) element.removeAttribute(name)
    else element.setAttribute(name, before)
    marks.delete(element)
  }

  // A reply may stream in behind the dialog. Only few changes matter.
  const holdsLiveRegion = (element: Element) =>
    element.matches(liveRegions) || element.querySelector(liveRegions) !== null
  const matters = ({ type, target, addedNodes, removedNodes }: MutationRecord) =>
    type === 'attributes'
      ? live.has(target) !== (target as Element).matches(liveRegions)
      : around.has(target) ||
        [...addedNodes, ...removedNodes].some(
          (node) => isElementNode(node) && (marks.has(node) || holdsLiveRegion(node)),
        )
  const follow = (records: ReadonlyArray<MutationRecord>) => {
    if (records.some(matters)) mark()
  }
  const observer = new MutationObserver(follow)

  mark()
  observer.observe(document.body, { childList: true, subtree: true, attributeFilter: ['role', 'aria-live'] })
  return {
    catchUp: () => follow(observer.takeRecords()),
    undo: () => {
      observer.disconnect()
      for (const element of marks.keys()) unmark(element)
    },
  }
}

function* ancestors(node: Node): Generator<Node> {
  for (let parent = node.parentNode; parent; parent = parent.parentNode) yield parent
}

/** The outermost elements that neither are nor hold anything available. */
function* childrenBeside(parent: Element, available: ReadonlySet<Node>, around: ReadonlySet<Node>): Generator<Element> {
  for (const child of parent.children) {
    if (available.has(child) || child.matches('script')) continue
    if (around.has(child)) yield* childrenBeside(child, available, around)
    else yield child
  }
}
