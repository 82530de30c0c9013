import type { Point } from './position/geometry.ts'

export type Rect = Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom'>

/**
 * Whether a pointer that has left a trigger is on its way to what the trigger opened: inside the target, or in the
 * triangle between the place where it left and the target's near edge.
 */
export function inSafeTriangle(point: Point, exit: Point, target: Rect, slack = 1): boolean {
  const { left, right, top, bottom } = target
  if (point.x >= left && point.x <= right && point.y >= top && point.y <= bottom) return true
  const topLeft = { x: left, y: top }
  const topRight = { x: right, y: top }
  const bottomLeft = { x: left, y: bottom }
  const bottomRight = { x: right, y: bottom }
  if (exit.x < left) return point.x <= left && inTriangle(point, moved(exit, -slack, 0), topLeft, bottomLeft)
  if (exit.x > right) return point.x >= right && inTriangle(point, moved(exit, slack, 0), topRight, bottomRight)
  if (exit.y < top) return point.y <= top && inTriangle(point, moved(exit, 0, -slack), topLeft, topRight)
  if (exit.y > bottom) return point.y >= bottom && inTriangle(point, moved(exit, 0, slack), bottomLeft, bottomRight)
  return false
}

/** Where one rectangle lies from another, as two words with a blank between: "right down", "left ", " up", " ". */
export function activationDirection(from: Rect, to: Rect, deadZone = 5): string {
  const right = (to.left + to.right - from.left - from.right) / 2
  const down = (to.top + to.bottom - from.top - from.bottom) / 2
  const word = (distance: number, ahead: string, back: string) =>
    Math.abs(distance) > deadZone ? (distance > 0 ? ahead : back) : ''
  return `${word(right, 'right', 'left')} ${word(down, 'down', 'up')}`
}

const moved = ({ x, y }: Point, dx: number, dy: number): Point => ({ x: x + dx, y: y + dy })

/** A point is inside when it lies on the same side of all three edges, or on one. */
function inTriangle(point: Point, a: Point, b: Point, c: Point): boolean {
  const side = (from: Point, to: Point) => (to.x - from.x) * (point.y - from.y) - (to.y - from.y) * (point.x - from.x)
  const sides = [side(a, b), side(b, c), side(c, a)]
  return !(sides.some((value) => value < 0) && sides.some((value) => value > 0))
}
