import { inSafeTriangle, type Point } from '../hover-intent.ts'

export interface HoverArea {
  readonly popup: Element
  readonly trigger: () => Element | null
  /** Whether anybody wants to know at the moment. */
  readonly matters: () => boolean
  readonly left: () => void
  readonly returned: () => void
}

/**
 * Tells when the pointer leaves a menu that it has opened by resting on the button. On its way from there to the popup it
 * may pass over other things.
 */
export function watchHoverArea({ popup, trigger, matters, left, returned }: HoverArea, signal: AbortSignal): void {
  let leftTriggerAt: Point | null = null
  let isInside = true
  const isOnTrigger = (target: EventTarget | null) => trigger()?.contains(target as Node) === true
  const leave = ({ target, clientX: x, clientY: y }: MouseEvent) => {
    if (isOnTrigger(target)) leftTriggerAt = { x, y }
  }
  const follow = ({ target, clientX: x, clientY: y }: MouseEvent) => {
    if (!matters()) return
    const wasInside = isInside
    isInside = isOnTrigger(target) || popup.contains(target as Node)
    if (isInside) {
      if (!wasInside) returned()
    } else if (leftTriggerAt && inSafeTriangle({ x, y }, leftTriggerAt, popup.getBoundingClientRect())) {
      isInside = wasInside
    } else {
      leftTriggerAt = null
      if (wasInside) left()
    }
  }
  document.addEventListener('mouseout', leave, { capture: true, passive: true, signal })
  document.addEventListener('mousemove', follow, { capture: true, passive: true, signal })
}
