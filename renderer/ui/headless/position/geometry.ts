/** Rectangles of the page, seen along either axis by the same code. */

export interface Point {
  readonly x: number
  readonly y: number
}

export interface Size {
  readonly width: number
  readonly height: number
}

export interface Rect extends Point, Size {}

export type Axis = 'x' | 'y'
export type Edge = 'top' | 'right' | 'bottom' | 'left'
export type Edges = Readonly<Record<Edge, number>>

export const edgesOf = { x: ['left', 'right'], y: ['top', 'bottom'] } as const
export const opposite = { top: 'bottom', right: 'left', bottom: 'top', left: 'right' } as const
export const axisOf = (edge: Edge): Axis => (edge === 'top' || edge === 'bottom' ? 'y' : 'x')
export const otherAxis = (axis: Axis): Axis => (axis === 'x' ? 'y' : 'x')

export const lengthOn = (axis: Axis, { width, height }: Size): number => (axis === 'x' ? width : height)
export const endOn = (axis: Axis, rect: Rect): number => rect[axis] + lengthOn(axis, rect)
export const centreOn = (axis: Axis, rect: Rect): number => rect[axis] + lengthOn(axis, rect) / 2

/** How far a rectangle lies beyond each edge of the bounds; negative where there is room. */
export const overflow = (
  rect: Rect,
  bounds: Rect,
  padding: Edges = { top: 0, right: 0, bottom: 0, left: 0 },
): Edges => ({
  top: bounds.y - rect.y + padding.top,
  right: endOn('x', rect) - endOn('x', bounds) + padding.right,
  bottom: endOn('y', rect) - endOn('y', bounds) + padding.bottom,
  left: bounds.x - rect.x + padding.left,
})

export function intersection(a: Rect, b: Rect): Rect {
  const [x, y] = [Math.max(a.x, b.x), Math.max(a.y, b.y)]
  const to = (axis: Axis) => Math.min(endOn(axis, a), endOn(axis, b))
  return { x, y, width: Math.max(0, to('x') - x), height: Math.max(0, to('y') - y) }
}

/** Where the two can't both be kept, the lower limit is. */
export const clamp = (low: number, value: number, high: number): number => Math.max(low, Math.min(value, high))
