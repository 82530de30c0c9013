import {
  type Axis,
  axisOf,
  centreOn,
  clamp,
  type Edge,
  type Edges,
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
  readonly rtl: boolean
}

export interface AnchoredPosition extends Point {
  readonly side: Side
  readonly align: Align
  readonly availableWidth: number
  readonly availableHeight: number
  readonly anchorHidden: boolean
  /** Along the popup's edge. */
  readonly arrow: { readonly axis: Axis; readonly position: number; readonly uncentered: boolean } | null
  readonly transformOrigin: string
}

interface Placement {
  readonly side: Edge
  readonly align: Align
}

/** A place for the popup, and how far it was moved from its anchor to stay inside the boundary. */
interface Spot extends Placement, Point {
  readonly moved: Point
}

/** Finds the place beside the anchor where a popup fits best. */
export function computeAnchoredPosition(around: Surroundings, options: PlacementOptions): AnchoredPosition {
  const { anchor, popup, arrow, boundary, rtl } = around
  const { avoid, padding, sideOffset, sticky } = options
  const wanted: Placement = { side: physicalSide(options.side, rtl), align: options.align }
  const moves = {
    along: avoid.align !== 'none',
    across: sticky || avoid.side === 'shift',
    any: avoid.align !== 'none' || avoid.side === 'shift',
  }
  const movesFirst = avoid.side === 'shift' || avoid.align === 'shift' || wanted.align === 'center'

  const keepInside = (spot: Spot) => (moves.any ? moveInside(spot, around, options, moves) : spot)
  const reach = (placement: Placement) => {
    const spot = beside(placement, around, options)
    return movesFirst ? keepInside(spot) : spot
  }
  let spot = avoid.side === 'none' ? reach(wanted) : chooseSpot(wanted, reach, around, options)
  if (!movesFirst) spot = keepInside(spot)
  const nudge = nudgeForArrow(spot, around, options)
  if (nudge !== 0) spot = keepInside(shifted(spot, otherAxis(axisOf(spot.side)), nudge))

  const across = axisOf(spot.side)
  const along = otherAxis(across)
  const over = overflow({ ...spot, ...popup }, boundary, padding)
  const pointer = arrowOn(along, spot, around, options)
  const room = (axis: Axis) => {
    const length = lengthOn(axis, popup)
    const [start, end] = edgesOf[axis]
    const most = length - over[start] - over[end]
    if (moves.any && (axis === along ? moves.along : moves.across)) return most
    if (!moves.any && axis === along && spot.align === 'center') return length - 2 * Math.max(over[start], over[end])
    const growsTo = axis === across ? spot.side : endAwayFrom(spot.align, axis, rtl)
    return Math.min(length - over[growsTo], most)
  }
  const anchorOver = overflow(anchor, around.anchorClip)

  return {
    x: spot.x,
    y: spot.y,
    side: sideLike(options.side, spot.side, rtl),
    align: spot.align,
    availableWidth: room('x'),
    availableHeight: room('y'),
    anchorHidden: (['x', 'y'] as const).some((axis) =>
      edgesOf[axis].some((edge) => anchorOver[edge] >= Math.max(lengthOn(axis, anchor), Number.MIN_VALUE)),
    ),
    arrow: arrow && { axis: along, position: pointer.position, uncentered: pointer.offCentre !== 0 },
    transformOrigin: origin(),
  }

  /** The point of the popup that it grows from: the one that faces the anchor. */
  function origin(): string {
    const isAtEnd = spot.align === (isMirrored(along, rtl) ? 'start' : 'end')
    const isAligned = !arrow && spot.align !== 'center' && Math.abs(spot.moved[along]) <= 1
    const facing = isAligned ? (isAtEnd ? '100%' : '0%') : `${pointer.position + (arrow ? lengthOn(along, arrow) / 2 : 0)}px`
    const isOverAnchor = moves.across && across === 'y' && Math.abs(spot.moved.y) > sideOffset
    const edge = isOverAnchor
      ? `${centreOn('y', anchor) - spot.y}px`
      : isBefore(spot.side)
        ? `calc(100% + ${sideOffset}px)`
        : `${-sideOffset}px`
    return across === 'y' ? `${facing} ${edge}` : `${edge} ${facing}`
  }
}

// Sides

const physicalSide = (side: Side, rtl: boolean): Edge =>
  side === 'inline-start' ? (rtl ? 'right' : 'left') : side === 'inline-end' ? (rtl ? 'left' : 'right') : side

/** A side in the words in which it was asked for. */
function sideLike(asked: Side, side: Edge, rtl: boolean): Side {
  if (!asked.startsWith('inline') || axisOf(side) === 'y') return side
  return (side === 'left') === rtl ? 'inline-end' : 'inline-start'
}

const isBefore = (side: Edge) => side === 'top' || side === 'left'

/** Start and end change places where texts run from right to left. */
const isMirrored = (along: Axis, rtl: boolean) => rtl && along === 'x'

/** The end of the popup that can grow without moving the end that is lined up. */
const endAwayFrom = (align: Align, axis: Axis, rtl: boolean): Edge =>
  edgesOf[axis][align === (isMirrored(axis, rtl) ? 'start' : 'end') ? 0 : 1]

const otherEnd = { start: 'end', center: 'center', end: 'start' } as const

// Spots

const shifted = <At extends Point>(at: At, axis: Axis, by: number): At => ({ ...at, [axis]: at[axis] + by })

/** Beside the anchor, whether there is room or not. */
function beside({ side, align }: Placement, { anchor, popup, rtl }: Surroundings, options: PlacementOptions): Spot {
  const across = axisOf(side)
  const along = otherAxis(across)
  const spare = lengthOn(along, anchor) - lengthOn(along, popup)
  const sign = isMirrored(along, rtl) ? -1 : 1
  const fromCentre = { start: -1, center: 0, end: 1 }[align] * sign * (spare / 2)
  const offset = (align === 'end' ? -1 : 1) * sign * options.alignOffset
  return {
    side,
    align,
    moved: { x: 0, y: 0 },
    ...({
      [along]: anchor[along] + spare / 2 + fromCentre + offset,
      [across]: isBefore(side)
        ? anchor[across] - lengthOn(across, popup) - options.sideOffset
        : endOn(across, anchor) + options.sideOffset,
    } as Record<Axis, number>),
  }
}

/** Moves a spot into the boundary, but not away from the anchor, unless it is sticky. */
function moveInside(
  spot: Spot,
  { anchor, popup, arrow, boundary }: Surroundings,
  { padding, sideOffset, sticky }: PlacementOptions,
  moves: { readonly along: boolean; readonly across: boolean },
): Spot {
  const over = overflow({ ...spot, ...popup }, boundary, padding)
  const across = axisOf(spot.side)
  const place = (axis: Axis) => {
    const [start, end] = edgesOf[axis]
    const inside = (axis === across ? moves.across : moves.along)
      ? clamp(spot[axis] + over[start], spot[axis], spot[axis] - over[end])
      : spot[axis]
    if (sticky) return inside
    const arrowRoom = arrow && axis !== across ? (lengthOn(axis, arrow) + padding[start] + padding[end]) / 2 : 0
    const gap = (edge: Edge) => (edge === spot.side ? sideOffset : 0)
    return clamp(
      anchor[axis] - lengthOn(axis, popup) + arrowRoom - gap(start),
      inside,
      endOn(axis, anchor) - arrowRoom + gap(end),
    )
  }
  const [x, y] = [place('x'), place('y')]
  return { ...spot, x, y, moved: { x: x - spot.x, y: y - spot.y } }
}

// Choosing among several

/** The first placement without overflow, else the one with the least. */
function chooseSpot(
  wanted: Placement,
  reach: (placement: Placement) => Spot,
  { anchor, popup, boundary, rtl }: Surroundings,
  { avoid, padding }: PlacementOptions,
): Spot {
  const axis = axisOf(wanted.side)
  // A popup that has flipped stays there for another pixel, so that it doesn't tremble at the edge.
  const flipPadding = { ...mapEdges(padding, (value) => value + 1) }
  flipPadding[opposite[wanted.side]]++

  const overflowsOf = (spot: Spot): ReadonlyArray<number> => {
    const over = overflow({ ...spot, ...popup }, boundary, flipPadding)
    const along = otherAxis(axisOf(spot.side))
    const growsTo = spot.align === 'center' ? edgesOf[along][0] : endAwayFrom(spot.align, along, rtl)
    const isAnchorLonger = lengthOn(along, anchor) > lengthOn(along, popup)
    const first = isAnchorLonger ? opposite[growsTo] : growsTo
    return [
      ...(avoid.side === 'flip' ? [over[spot.side]] : []),
      ...(avoid.align === 'flip' ? [over[first], over[opposite[first]]] : []),
    ]
  }

  const tried: Array<{ readonly spot: Spot; readonly overflows: ReadonlyArray<number> }> = []
  const onWantedAxis = ({ side }: Placement) => axisOf(side) === axis
  for (const placement of [wanted, ...alternatives(wanted, avoid.fallbackAxisSide, rtl)]) {
    // The other axis is for when there is no room on this one.
    const hasRoom = tried.some(({ spot, overflows }) => onWantedAxis(spot) && overflows[0]! <= 0)
    if (avoid.align === 'flip' && !onWantedAxis(placement) && hasRoom) break
    const spot = reach(placement)
    const overflows = overflowsOf(spot)
    if (overflows.every((over) => over <= 0)) return spot
    tried.push({ spot, overflows })
  }
  const fitting = tried.filter(({ overflows }) => overflows[0]! <= 0)
  if (fitting.length > 0) return least(fitting, ({ overflows }) => overflows[1] ?? 0).spot
  const inQuestion =
    avoid.fallbackAxisSide === 'none'
      ? tried
      : tried.filter(({ spot }) => onWantedAxis(spot) || axisOf(spot.side) === 'y')
  return least(inQuestion, ({ overflows }) => overflows.reduce((sum, over) => sum + Math.max(0, over), 0)).spot
}

function alternatives({ side, align }: Placement, first: 'start' | 'end' | 'none', rtl: boolean) {
  const back = opposite[side]
  const isCentred = align === 'center'
  const ends: ReadonlyArray<Edge> = axisOf(side) === 'x' ? ['bottom', 'top'] : rtl ? ['left', 'right'] : ['right', 'left']
  const beside = first === 'none' ? [] : first === 'end' ? ends : ends.toReversed()
  const turned = (sides: ReadonlyArray<Edge>, to: Align) => sides.map((other) => ({ side: other, align: to }))
  return isCentred
    ? turned([back, ...beside], align)
    : [
        ...turned([side], otherEnd[align]),
        ...turned([back], align),
        ...turned([back], otherEnd[align]),
        ...turned(beside, align),
        ...turned(beside, otherEnd[align]),
      ]
}

const least = <Entry>(entries: ReadonlyArray<Entry>, measure: (entry: Entry) => number): Entry =>
  entries.reduce((best, entry) => (measure(entry) < measure(best) ? entry : best))

const mapEdges = ({ top, right, bottom, left }: Edges, map: (value: number) => number) => ({
  top: map(top),
  right: map(right),
  bottom: map(bottom),
  left: map(left),
})

// The arrow

/** Where the arrow points to the anchor's centre, as far as the popup's corners allow. */
function arrowOn(along: Axis, spot: Spot, { anchor, popup, arrow }: Surroundings, { arrowPadding }: PlacementOptions) {
  const length = arrow ? lengthOn(along, arrow) : 0
  const free = lengthOn(along, popup) - length
  const least = Math.min(arrow ? arrowPadding : 0, free / 2 - 1)
  const centred = centreOn(along, anchor) - spot[along] - length / 2
  const position = clamp(least, centred, free - least)
  return { position, offCentre: centred - position, reach: least + length / 2 }
}

/** Beside a tiny anchor, the popup itself has to move for its arrow to point there. */
function nudgeForArrow(spot: Spot, around: Surroundings, options: PlacementOptions): number {
  const along = otherAxis(axisOf(spot.side))
  const { offCentre, reach } = arrowOn(along, spot, around, options)
  return spot.align !== 'center' && lengthOn(along, around.anchor) < reach * 2 ? offCentre : 0
}
