import {
  type Axis,
  axisOf,
  centreOn,
  clamp,
  type Edge,
  edgesOf,
  endOn,
  lengthOn,
  opposite,
  otherAxis,
  overflow,
  type Point,
  type Rect,
  type Size,
} from './geometry.ts'
import type { Align, PlacementOptions, Side } from './placement.ts'

/** What there is on the page, all in the same coordinates. */
export interface Surroundings {
  readonly anchor: Rect
  readonly popup: Size
  readonly arrow: Size | null
  /** Where the popup may lie. */
  readonly boundary: Rect
  /** Where the anchor can be seen. */
  readonly anchorClip: Rect
  /** Texts run from right to left. */
  readonly rtl: boolean
}

export interface AnchoredPosition extends Point {
  readonly side: Side
  readonly align: Align
  readonly availableWidth: number
  readonly availableHeight: number
  readonly anchorHidden: boolean
  readonly arrow: { readonly axis: Axis; readonly position: number; readonly uncentered: boolean } | null
  readonly transformOrigin: string
}

type Given = Surroundings & PlacementOptions

interface Placement {
  readonly side: Edge
  readonly align: Align
}

/** A place for the popup, and how far it was moved from its anchor to stay inside the boundary. */
interface Spot extends Placement, Point {
  readonly moved: Point
}

/** Finds the place beside the anchor where a popup fits best. */
export function computeAnchoredPosition(surroundings: Surroundings, options: PlacementOptions): AnchoredPosition {
  const given = { ...surroundings, ...options }
  const { anchor, arrow, rtl } = given
  const spot = findSpot(given)
  const along = otherAxis(axisOf(spot.side))
  const { position, offCentre } = pointer(spot, given)
  return {
    x: spot.x,
    y: spot.y,
    side: inWordsOf(options.side, spot.side, rtl),
    align: spot.align,
    availableWidth: roomOn('x', spot, given),
    availableHeight: roomOn('y', spot, given),
    anchorHidden: isOutside(anchor, given.anchorClip),
    arrow: arrow && { axis: along, position, uncentered: offCentre !== 0 },
    transformOrigin: transformOrigin(spot, given),
  }
}

function findSpot(given: Given): Spot {
  const { side, align, avoid, rtl } = given
  const wanted: Placement = { side: edgeOf(side, rtl), align }
  const movesFirst = avoid.side === 'shift' || avoid.align === 'shift' || align === 'center'
  const reach = (placement: Placement) => {
    const spot = beside(placement, given)
    return movesFirst ? moveInside(spot, given) : spot
  }
  const chosen = avoid.side === 'none' ? reach(wanted) : choose(wanted, reach, given)
  const spot = movesFirst ? chosen : moveInside(chosen, given)

  // Beside a tiny anchor, the popup itself has to move for its arrow to point there.
  const along = otherAxis(axisOf(spot.side))
  const { offCentre, firstTip } = pointer(spot, given)
  const isTiny = align !== 'center' && lengthOn(along, given.anchor) < firstTip * 2
  return isTiny && offCentre !== 0 ? moveInside({ ...spot, [along]: spot[along] + offCentre }, given) : spot
}

/** Beside the anchor, whether there is room or not. */
function beside({ side, align }: Placement, { anchor, popup, rtl, sideOffset, alignOffset }: Given): Spot {
  const across = axisOf(side)
  const along = otherAxis(across)
  const spare = lengthOn(along, anchor) - lengthOn(along, popup)
  const lineUp = { start: 0, center: spare / 2, end: spare }[mirrored(align, along, rtl)]
  const offset = (align === 'end') === isMirrored(along, rtl) ? alignOffset : -alignOffset
  const at = {
    [along]: anchor[along] + lineUp + offset,
    [across]: isBefore(side)
      ? anchor[across] - lengthOn(across, popup) - sideOffset
      : endOn(across, anchor) + sideOffset,
  } as Record<Axis, number>
  return { ...at, side, align, moved: { x: 0, y: 0 } }
}

// Staying inside the boundary

/** Whether a popup may be moved along an axis: along the anchor's edge, and towards the anchor or away from it. */
const mayMoveOn = (axis: Axis, { side }: Placement, { avoid, sticky }: PlacementOptions): boolean =>
  axis === axisOf(side) ? sticky || avoid.side === 'shift' : avoid.align !== 'none'

const mayMove = ({ avoid }: PlacementOptions) => avoid.align !== 'none' || avoid.side === 'shift'

/** Moves a spot into the boundary, but not away from the anchor, unless it is sticky. */
function moveInside(spot: Spot, given: Given): Spot {
  if (!mayMove(given)) return spot
  const { anchor, popup, arrow, boundary, padding, sideOffset, sticky } = given
  const over = overflow({ ...spot, ...popup }, boundary, padding)
  const place = (axis: Axis) => {
    const [start, end] = edgesOf[axis]
    const inside = mayMoveOn(axis, spot, given)
      ? clamp(spot[axis] + over[start], spot[axis], spot[axis] - over[end])
      : spot[axis]
    if (sticky) return inside
    const hasArrow = arrow && axis !== axisOf(spot.side)
    const arrowRoom = hasArrow ? (lengthOn(axis, arrow) + padding[start] + padding[end]) / 2 : 0
    const first = anchor[axis] - lengthOn(axis, popup) + arrowRoom
    const last = endOn(axis, anchor) - arrowRoom
    return clamp(first - (spot.side === start ? sideOffset : 0), inside, last + (spot.side === end ? sideOffset : 0))
  }
  const [x, y] = [place('x'), place('y')]
  return { ...spot, x, y, moved: { x: x - spot.x, y: y - spot.y } }
}

// Choosing among several placements

interface Try {
  readonly spot: Spot
  /** Beyond the edges that matter, the most important first. */
  readonly over: ReadonlyArray<number>
}

/** The first placement without overflow, else the one with the least. */
function choose(wanted: Placement, reach: (placement: Placement) => Spot, given: Given): Spot {
  const { avoid } = given
  const isOnAxis = ({ side }: Placement) => axisOf(side) === axisOf(wanted.side)
  const tries: Array<Try> = []
  for (const placement of [wanted, ...alternatives(wanted, given)]) {
    // The other axis is for when there is no room on this one.
    const hasRoom = tries.some(({ spot, over }) => isOnAxis(spot) && over[0]! <= 0)
    if (avoid.align === 'flip' && hasRoom && !isOnAxis(placement)) break
    const spot = reach(placement)
    const over = overflowsAt(spot, wanted, given)
    if (over.every((value) => value <= 0)) return spot
    tries.push({ spot, over })
  }
  const fitting = tries.filter(({ over }) => over[0]! <= 0)
  if (fitting.length > 0) return least(fitting, ({ over }) => over[1] ?? 0).spot
  const eligible = tries.filter(
    ({ spot }) => avoid.fallbackAxisSide === 'none' || isOnAxis(spot) || axisOf(spot.side) === 'y',
  )
  return least(eligible, ({ over }) => over.reduce((sum, value) => sum + Math.max(0, value), 0)).spot
}

function alternatives({ side, align }: Placement, { avoid, rtl }: Given): ReadonlyArray<Placement> {
  const along = otherAxis(axisOf(side))
  const ends = isMirrored(along, rtl) ? edgesOf[along] : edgesOf[along].toReversed()
  const others = { none: [], end: ends, start: ends.toReversed() }[avoid.fallbackAxisSide]
  const aligned = (sides: ReadonlyArray<Edge>, to: Align) => sides.map((edge) => ({ side: edge, align: to }))
  if (align === 'center') return aligned([opposite[side], ...others], align)
  const turned = align === 'start' ? 'end' : 'start'
  return [
    { side, align: turned },
    { side: opposite[side], align },
    { side: opposite[side], align: turned },
    ...aligned(others, align),
    ...aligned(others, turned),
  ]
}

function overflowsAt(spot: Spot, wanted: Placement, { anchor, popup, boundary, padding, avoid, rtl }: Given) {
  // One pixel more than needed, and another one for a popup that has flipped: it must not tremble at the edge.
  const kept = (edge: Edge) => padding[edge] + (edge === opposite[wanted.side] ? 2 : 1)
  const bounds = { top: kept('top'), right: kept('right'), bottom: kept('bottom'), left: kept('left') }
  const over = overflow({ ...spot, ...popup }, boundary, bounds)
  const along = otherAxis(axisOf(spot.side))
  const growsTo = spot.align === 'center' ? edgesOf[along][0] : openEnd(spot.align, along, rtl)
  const first = lengthOn(along, anchor) > lengthOn(along, popup) ? opposite[growsTo] : growsTo
  return [
    ...(avoid.side === 'flip' ? [over[spot.side]] : []),
    ...(avoid.align === 'flip' ? [over[first], over[opposite[first]]] : []),
  ]
}

const least = <Entry>(entries: ReadonlyArray<Entry>, measure: (entry: Entry) => number): Entry =>
  entries.reduce((best, entry) => (measure(entry) < measure(best) ? entry : best))

// What the style sheet wants to know

/** How large the popup may become. */
function roomOn(axis: Axis, spot: Spot, given: Given): number {
  const { popup, boundary, padding, rtl } = given
  const over = overflow({ ...spot, ...popup }, boundary, padding)
  const [start, end] = edgesOf[axis]
  const length = lengthOn(axis, popup)
  const all = length - over[start] - over[end]
  const isAcross = axis === axisOf(spot.side)
  if (mayMove(given) && mayMoveOn(axis, spot, given)) return all
  if (!mayMove(given) && !isAcross && spot.align === 'center') return length - 2 * Math.max(over[start], over[end])
  return Math.min(length - over[isAcross ? spot.side : openEnd(spot.align, axis, rtl)], all)
}

/** The arrow's place on the popup's edge: it points to the anchor's centre, as far as the corners allow. */
function pointer(spot: Spot, { anchor, popup, arrow, arrowPadding }: Given) {
  const along = otherAxis(axisOf(spot.side))
  const length = arrow ? lengthOn(along, arrow) : 0
  const free = lengthOn(along, popup) - length
  const first = Math.min(arrow ? arrowPadding : 0, free / 2 - 1)
  const centred = centreOn(along, anchor) - spot[along] - length / 2
  const position = clamp(first, centred, free - first)
  return { position, offCentre: centred - position, tip: position + length / 2, firstTip: first + length / 2 }
}

/** The point of the popup that faces the anchor: it grows from there. */
function transformOrigin(spot: Spot, given: Given): string {
  const { anchor, arrow, sideOffset, rtl } = given
  const across = axisOf(spot.side)
  const along = otherAxis(across)
  const isLinedUp = !arrow && spot.align !== 'center' && Math.abs(spot.moved[along]) <= 1
  const facing = isLinedUp
    ? { start: '0%', center: '50%', end: '100%' }[mirrored(spot.align, along, rtl)]
    : `${pointer(spot, given).tip}px`
  const liesOverAnchor = across === 'y' && mayMoveOn('y', spot, given) && Math.abs(spot.moved.y) > sideOffset
  const edge = isBefore(spot.side) ? `calc(100% + ${sideOffset}px)` : `${-sideOffset}px`
  const depth = liesOverAnchor ? `${centreOn('y', anchor) - spot.y}px` : edge
  return across === 'y' ? `${facing} ${depth}` : `${depth} ${facing}`
}

function isOutside(anchor: Rect, clip: Rect): boolean {
  const over = overflow(anchor, clip)
  const isBeyond = (axis: Axis) => {
    const length = lengthOn(axis, anchor)
    return edgesOf[axis].some((edge) => (length > 0 ? over[edge] >= length : over[edge] > 0))
  }
  return isBeyond('x') || isBeyond('y')
}

// Sides and ends, also where texts run from right to left

const isBefore = (side: Edge) => side === 'top' || side === 'left'

const edgeOf = (side: Side, rtl: boolean): Edge =>
  side === 'inline-start' ? (rtl ? 'right' : 'left') : side === 'inline-end' ? (rtl ? 'left' : 'right') : side

function inWordsOf(asked: Side, side: Edge, rtl: boolean): Side {
  if (!asked.startsWith('inline') || axisOf(side) === 'y') return side
  return edgeOf('inline-start', rtl) === side ? 'inline-start' : 'inline-end'
}

const isMirrored = (axis: Axis, rtl: boolean) => rtl && axis === 'x'

const mirrored = (align: Align, axis: Axis, rtl: boolean): Align =>
  isMirrored(axis, rtl) ? ({ start: 'end', center: 'center', end: 'start' } as const)[align] : align

/** Where a popup that is lined up at one end can grow. */
const openEnd = (align: Align, axis: Axis, rtl: boolean): Edge =>
  edgesOf[axis][mirrored(align, axis, rtl) === 'end' ? 0 : 1]
