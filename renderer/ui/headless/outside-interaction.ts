import { listenAcrossRoots } from './document/listen-across-roots.ts'
import { isElementNode } from './document/nodes.ts'
import { type InteractionType, isOnScrollbar, pointerKind } from './pointer.ts'

export interface OutsideInteraction {
  readonly open: () => boolean
  /** Whether a node belongs to the popup: lies in it, or in its trigger. */
  readonly inside: (node: Node) => boolean
  readonly pressed: (type: InteractionType, target: Node) => void
  /** The focus has moved out. */
  readonly focused?: (target: Node) => void
  /** Other buttons than the main one count too. */
  readonly anyButton?: () => boolean
}

/** Tells a popup of presses beside it, and of focus that leaves it, until the signal is aborted. */
export function watchOutsideInteraction(popup: Element, signal: AbortSignal, watcher: OutsideInteraction): void {
  const { open, inside, pressed, focused, anyButton } = watcher
  const options = { capture: true, signal }
  const isOutside = ({ target }: Event) => target !== null && !inside(target as Node)
  /** A finger that then scrolls is no press: only the click at its end tells. */
  let isTouching = false

  listenAcrossRoots(
    popup,
    'pointerdown',
    (event) => {
      isTouching = false
      if (!open() || !event.isPrimary || !isOutside(event) || (event.button !== 0 && !anyButton?.())) return
      if (event.pointerType === 'touch') isTouching = true
      else if (!(isElementNode(event.target) && isOnScrollbar(event.target, event))) {
        pressed(pointerKind(event.pointerType), event.target as Node)
      }
    },
    options,
  )
  listenAcrossRoots(
    popup,
    'click',
    (event) => {
      if (isTouching && open() && isOutside(event)) pressed('touch', event.target as Node)
      isTouching = false
    },
    options,
  )
  if (focused)
    listenAcrossRoots(popup, 'focusin', (event) => open() && isOutside(event) && focused(event.target as Node), options)
}

/** Whether a press that began on a popup's trigger has ended elsewhere. */
export function releasedOutside(
  { target, clientX, clientY }: MouseEvent,
  inside: (node: Node) => boolean,
  popup: Element | null,
): boolean {
  if (!target || inside(target as Node)) return false
  if (!popup) return true
  const { left, right, top, bottom } = popup.getBoundingClientRect()
  return clientX < left || clientX > right || clientY < top || clientY > bottom
}
