import { rootOf, rootsAround } from './nodes.ts'

/**
 * Listens for the events of the whole document, and hears each one once, with the most precise target that the node can
 * see: outside a shadow root, the document names only the element that the root belongs to.
 */
export function listenAcrossRoots<Type extends keyof DocumentEventMap>(
  node: Node,
  type: Type,
  handler: (event: DocumentEventMap[Type]) => void,
  options: AddEventListenerOptions = {},
): void {
  const roots = rootsAround(node)
  let delivered: Event | null = null
  const deliver = (event: Event) => {
    if (delivered === event) return
    if (event.composed) delivered = event
    handler(event as DocumentEventMap[Type])
  }

  roots.forEach((root, index) => {
    const inner = roots[index - 1] as ShadowRoot | undefined
    const hear = (event: Event) => {
      const target = event.target as Node
      // What was handed into this root from outside is heard there.
      if (roots.indexOf(rootOf(target)) > index) return
      if (!(options.capture && inner && willHear(inner, event, rootOf(target) !== root))) deliver(event)
    }
    root.addEventListener(type, hear, options)
    if (options.capture && inner?.mode === 'closed') {
      // A closed root says nothing of the events on its way down that end at the element it belongs to.
      inner.host.addEventListener(type, (event) => event.target === inner.host && deliver(event), {
        signal: options.signal,
      })
    }
  })
}

/** Whether a root further in gets the event later on its way down. */
function willHear(inner: ShadowRoot, event: Event, isForeign: boolean): boolean {
  const isOnPath = event.composedPath().includes(inner)
  return event.target === inner.host ? inner.mode === 'closed' || isOnPath : isForeign && isOnPath
}
