import { inSafeTriangle } from '../hover-intent.ts'
import { hoverOnly } from '../pointer.ts'
import type { Point } from '../position/geometry.ts'

export interface HoverArea {
  readonly popup: Element
  /** Whether a node lies in a button of the menu. */
  readonly isOnTrigger: (node: Node) => boolean
  /** Whether anybody wants to know at the moment. */
  readonly matters: () => boolean
  /** What the pointer passes over on its way to the popup doesn't notice it. */
  readonly hidesWay: () => boolean
  readonly left: () => void
  readonly returned: () => void
}

/**
 * Tells when the pointer leaves a menu that it has opened by resting on the button. On its way from there to the popup it
 * may pass over other things.
 */
export function watchHoverArea(area: HoverArea, signal: AbortSignal): void {
  const { popup, isOnTrigger } = area
  let leftTriggerAt: Point | null = null
  let isInside = true
  const leave = hoverOnly(({ target, clientX: x, clientY: y }) => {
    if (isOnTrigger(target as Node)) leftTriggerAt = { x, y }
  })
  const follow = hoverOnly((event) => {
    const { target, clientX: x, clientY: y } = event
    const wasInside = isInside
    isInside = !area.matters() || isOnTrigger(target as Node) || popup.contains(target as Node)
    if (isInside) {
      if (!wasInside) area.returned()
    } else if (leftTriggerAt && inSafeTriangle({ x, y }, leftTriggerAt, popup.getBoundingClientRect())) {
      isInside = wasInside
      if (area.hidesWay()) event.stopPropagation()
    } else {
      leftTriggerAt = null
      if (wasInside) area.left()
    }
  })
  document.addEventListener('pointerout', leave, { capture: true, passive: true, signal })
  document.addEventListener('pointermove', follow, { capture: true, passive: true, signal })
}
