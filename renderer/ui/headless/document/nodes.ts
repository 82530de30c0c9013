/** Finding one's way in a document, also where parts of it lie in shadow roots. */

export const isElementNode = (value: unknown): value is Element =>
  (value as Node | null | undefined)?.nodeType === Node.ELEMENT_NODE

/** Also for elements of another window, whose classes are not this window's. */
export const isHtmlElement = (value: unknown): value is HTMLElement =>
  isElementNode(value) && value instanceof (value.ownerDocument.defaultView ?? window).HTMLElement

/** The node around it; around a shadow root, the element that it belongs to. */
export const composedParent = (node: Node): Node | null => node.parentNode ?? (node as Partial<ShadowRoot>).host ?? null

export const rootOf = (node: Node): Document | ShadowRoot =>
  node.isConnected ? (node.getRootNode() as Document | ShadowRoot) : ownerOf(node)

/** The roots that a node lies in, the innermost first, the document last. */
export function rootsAround(node: Node): ReadonlyArray<Document | ShadowRoot> {
  const root = rootOf(node)
  const host = composedParent(root)
  return host ? [root, ...rootsAround(host)] : [root]
}

export const activeElementOf = (node: Node): Element | null => rootOf(node).activeElement ?? ownerOf(node).activeElement

/** What really has the focus, where the document names only the element whose shadow root it lies in. */
export function deepActiveElement(element: Element | null): Element | null {
  const inner = element?.shadowRoot?.activeElement
  return inner ? deepActiveElement(inner) : element
}

export const documentActiveElement = (document: Document): Element | null => deepActiveElement(document.activeElement)

/** Whether a node lies in the container or was handed into one of its slots. */
export function containsAcrossSlots(container: Element, node: Node | null): boolean {
  if (!node) return false
  if (container.contains(node)) return true
  const slotted = [...container.querySelectorAll('slot')].flatMap((slot) => slot.assignedElements({ flatten: true }))
  return slotted.some((element) => element.contains(node))
}

export const attrSelector = (name: string, value: string): string => `[${name}="${value.replace(/["\\]/g, '\\$&')}"]`

export const idSelector = (id: string): string => attrSelector('id', id)

export const findByAttr = (root: ParentNode, name: string, value: string): HTMLElement | null =>
  root.querySelector(attrSelector(name, value))

const ownerOf = (node: Node) => node.ownerDocument ?? (node as Document)
