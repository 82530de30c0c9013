import { isElementNode } from '../document/nodes.ts'
import { watchOutsideInteraction } from '../outside-interaction.ts'
import { isTopmostOverlay } from '../overlay/layers.ts'
import type { InteractionType } from '../pointer.ts'

interface PageWatcher {
  readonly triggerId: () => string | null
  readonly listens: () => boolean
  readonly pressed: (by: InteractionType) => void
  /** The focus has gone to the page. */
  readonly focused: () => void
}

/** Tells of what a person does beside a dialog that leaves the page usable. */
export function watchPageBeside(
  portal: HTMLElement,
  popup: Element,
  signal: AbortSignal,
  { triggerId, listens, pressed, focused }: PageWatcher,
): void {
  // What has come into the page since, such as a notice or another popup, isn't the page that was left.
  const added = new WeakSet<Node>()
  const observer = new MutationObserver((records) => {
    for (const { addedNodes } of records) for (const node of addedNodes) added.add(node)
  })
  observer.observe(document.body, { childList: true, subtree: true })
  signal.addEventListener('abort', () => observer.disconnect())

  const isNew = (node: Node | null): boolean => node !== null && (added.has(node) || isNew(node.parentNode))
  const isTrigger = (node: Node) =>
    isElementNode(node) &&
    node.closest(`[aria-controls~="${CSS.escape(popup.id)}"], #${CSS.escape(triggerId() ?? '-')}`)
  watchOutsideInteraction(popup, signal, {
    open: () => listens() && isTopmostOverlay(portal),
    inside: (node) => popup.contains(node) || !!isTrigger(node) || (!portal.contains(node) && isNew(node)),
    pressed,
    focused,
  })
}
