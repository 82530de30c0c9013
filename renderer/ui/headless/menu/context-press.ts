import { port } from '#platform/page/index.ts'
import { isMacPlatform } from '../document/platform.ts'
import type { Point } from '../position/geometry.ts'

/** How a press opens a context menu. */

const LONG_PRESS_MS = 500
/** A finger that moves further scrolls. */
const LONG_PRESS_REACH_PX = 10

/** Tells where a finger has rested. */
export const WatchLongPress = port<Point>('ui/WatchLongPress', (area, _, emit) => {
  const stopped = new AbortController()
  const options = { passive: true, signal: stopped.signal }
  let from: Point = { x: 0, y: 0 }
  let timer = 0
  const cancel = () => clearTimeout(timer)
  area.addEventListener(
    'touchstart',
    (event) => {
      cancel()
      const [touch, another] = event.touches
      if (!touch || another) return
      event.stopPropagation() // an area around this one has a menu of its own
      from = { x: touch.clientX, y: touch.clientY }
      timer = window.setTimeout(() => emit(from), LONG_PRESS_MS)
    },
    options,
  )
  area.addEventListener(
    'touchmove',
    ({ touches: [touch, another] }) => {
      const moved = touch ? Math.max(Math.abs(touch.clientX - from.x), Math.abs(touch.clientY - from.y)) : 0
      if (another || moved > LONG_PRESS_REACH_PX) cancel()
    },
    options,
  )
  // Some browsers ask for the menu themselves.
  for (const type of ['touchend', 'touchcancel', 'contextmenu']) area.addEventListener(type, cancel, options)
  return {
    detach() {
      cancel()
      stopped.abort()
    },
  }
})

/**
 * Follows the mouse button that has opened a context menu, if it is still down. Where the menus of the system do so, it
 * also chooses the item on which it comes up.
 */
export function followContextPress(press: MouseEvent, popupId: string, released: (outside: boolean) => void): void {
  if (press.buttons === 0) return
  const end = (release: MouseEvent) => {
    const target = release.target as Element
    const isInside = document.getElementById(popupId)?.contains(target) === true
    const hasMoved = Math.max(Math.abs(release.clientX - press.clientX), Math.abs(release.clientY - press.clientY)) > 1
    const item = target.closest('[data-value]:not(a, [aria-haspopup])')
    if (isMacPlatform() && isInside && hasMoved) clickByMouse(item)
    released(!isInside)
  }
  document.addEventListener('mouseup', end, { once: true })
}

/** For an item on which a press ends that has begun elsewhere. */
export const clickByMouse = (item: Element | null): void => {
  item?.dispatchEvent(new PointerEvent('click', { bubbles: true, cancelable: true, pointerType: 'mouse' }))
}
