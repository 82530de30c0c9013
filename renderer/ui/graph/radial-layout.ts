import type { Point } from '../headless/position/geometry.ts'
import type { Branch } from './branches.ts'
import { curve, type GraphLayout, type NodeLabel, round, subtree } from './placement.ts'

const DEGREE = Math.PI / 180
/** Up to so many nodes stand evenly round the centre; more stand at its sides, where their labels have room. */
const MOST_EVENLY = 8
const SIDE_REACH = 0.9
const RING_RADIUS = { normal: 132, compact: 96 }
const MARGIN = { normal: 28, compact: 10 }
/** Height that a node at a side takes for each unit of its weight. */
const SLOT = 26
const SMALLEST_FAN = 52
const SIBLING_GAP = { labelled: 30, bare: 18 }
const LABEL_GAP = 14
const LEAST_SIDE_LABEL = 48
/** Around a label that shows on demand is a frame. */
const FRAME = 18

/** Where a branch stands, from the centre. */
interface Spot extends Point {
  /** The way out, in radians: 0 to the right, growing clockwise. */
  readonly angle: number
  /** From its parent. */
  readonly distance: number
}

/** Around the root, whose children stand on a ring, each with a fan of its own children behind it. */
export function radialLayout(root: Branch, showsLabels: boolean, compact: boolean, fitWidth?: number): GraphLayout {
  const size = compact ? 'compact' : 'normal'
  const showsLabel = ({ node, parent }: Branch) => showsLabels && (!parent || !node.quiet)
  const branches = subtree(root)
  const ring = ringAround(root, RING_RADIUS[size], showsLabel)
  const spots = new Map<Branch, Spot>([[root, { x: 0, y: 0, angle: 0, distance: 0 }]])
  for (const [index, child] of root.children.entries())
    place(child, spots, ring.angles[index]!, ring.radius, showsLabel)
  const farthest = Math.max(...[...spots.values()].map(({ x, y }) => Math.hypot(x, y)))

  const drafts = branches.map((branch) => {
    const { x, y, angle } = spots.get(branch)!
    return { branch, x, y, text: branch.node.label, side: labelSide(branch, angle), isShown: showsLabel(branch) }
  })
  const half = fitWidth === undefined ? undefined : Math.max(96, fitWidth / 2) - 4
  const narrowing = half === undefined ? 1 : narrowingFor(drafts, half)
  const placed = drafts.map((draft) => {
    const x = draft.x * narrowing
    return { ...draft, x, label: half === undefined ? roomyLabel(draft) : fittedLabel({ ...draft, x }, half) }
  })

  const widest = compact ? 72 : 132
  const halfWidths = placed.map(({ x, label, text }) => {
    const width = label.labelShown ? (label.labelWidth ?? Math.min(widest, Math.ceil(6.6 * text.length) + 4)) : 0
    return Math.abs(x) + (isBeside(label.labelSide) ? LABEL_GAP + width : Math.max(12, width / 2))
  })
  const halfHeights = placed.map(({ y, label }) => Math.abs(y) + labelHeight(label))
  const needed = Math.ceil(Math.max(compact ? 64 : 96, ...halfWidths)) + MARGIN[size]
  const centre = {
    x: fitWidth === undefined ? needed : Math.min(needed, Math.floor(Math.max(192, fitWidth) / 2)),
    y: Math.ceil(Math.max(72, ...halfHeights)) + MARGIN[size],
  }

  return {
    kind: 'radial',
    width: 2 * centre.x,
    height: 2 * centre.y,
    rootId: root.node.id,
    centre,
    rings: farthest > ring.radius + 0.5 ? [ring.radius, Math.ceil(farthest)] : [ring.radius],
    nodes: placed.map(({ branch, x, y, label }) => ({
      node: branch.node,
      depth: branch.depth,
      parentId: branch.parent?.node.id ?? null,
      x: round(centre.x + x),
      y: round(centre.y + y),
      ...label,
    })),
    edges: branches.flatMap((branch) => (branch.parent ? edgeTo(branch, branch.parent, spots, narrowing, centre) : [])),
  }
}

// Places

type ShowsLabel = (branch: Branch) => boolean

/** The angles of the root's children, and how far out they stand. */
function ringAround({ children }: Branch, smallest: number, showsLabel: ShowsLabel) {
  const weights = children.map((child) => weight(child, showsLabel))
  const count = children.length
  const least = smallest + (children.some((child) => child.children.length > 0) ? 16 : 0)
  if (count <= MOST_EVENLY) {
    const start = count === 2 ? 180 : -90
    const needed = count > 1 ? (Math.max(...weights) * SLOT) / 2 / Math.sin(Math.PI / count) : 0
    return {
      angles: children.map((_, index) => (start + (index * 360) / count) * DEGREE),
      radius: Math.ceil(Math.max(least, needed)),
    }
  }

  // Clockwise: down the right side, then up the left one.
  const total = sum(weights)
  const middles = weights.map((weight, index) => sum(weights.slice(0, index)) + weight / 2)
  const right = sum(weights.filter((_, index) => middles[index]! < total / 2))
  const angles = middles.map((middle) => {
    const isRight = middle < total / 2
    const way = isRight ? middle / right : (middle - right) / (total - right)
    const angle = Math.asin(SIDE_REACH * (2 * way - 1))
    return isRight ? angle : Math.PI + angle
  })
  const needed = (SLOT * Math.max(right, total - right)) / (2 * SIDE_REACH)
  return { angles, radius: Math.ceil(Math.max(least, needed)) }
}

/** How many slots a child of the root takes with its fan. */
function weight({ children }: Branch, showsLabel: ShowsLabel): number {
  if (children.length === 0) return 1
  const { step, radius } = fan(children, showsLabel)
  const halfAngle = Math.min(Math.PI / 2, (step * (children.length - 1)) / 2)
  return Math.max(2, Math.ceil((2 * radius * Math.sin(halfAngle) + 18) / SLOT) + 1)
}

/** The angle between neighbours, and how far from their parent they stand so as not to touch. */
function fan(children: ReadonlyArray<Branch>, showsLabel: ShowsLabel) {
  if (children.length === 1) return { step: 0, radius: SMALLEST_FAN }
  const step = Math.min(30, 150 / (children.length - 1)) * DEGREE
  const gap = children.some(showsLabel) ? SIBLING_GAP.labelled : SIBLING_GAP.bare
  return { step, radius: Math.max(SMALLEST_FAN, gap / (2 * Math.sin(step / 2))) }
}

function place(branch: Branch, spots: Map<Branch, Spot>, angle: number, distance: number, showsLabel: ShowsLabel) {
  const { x, y } = spots.get(branch.parent!)!
  spots.set(branch, { x: x + distance * Math.cos(angle), y: y + distance * Math.sin(angle), angle, distance })
  const { children } = branch
  if (children.length === 0) return
  const { step, radius } = fan(children, showsLabel)
  for (const [index, child] of children.entries()) {
    place(child, spots, angle + (index - (children.length - 1) / 2) * step, radius, showsLabel)
  }
}

// Labels

type Side = NodeLabel['labelSide']

interface Draft extends Point {
  readonly text: string
  readonly side: Side
  readonly isShown: boolean
}

const isBeside = (side: Side) => side === 'left' || side === 'right'

/** Away from the edges: those of a branch go on outwards, a leaf has none there. */
function labelSide({ parent, children }: Branch, angle: number): Side {
  if (!parent) return 'below'
  const [across, down] = [Math.cos(angle), Math.sin(angle)]
  const isVertical = children.length > 0 ? Math.abs(across) >= 0.5 : Math.abs(across) < 0.2
  if (isVertical) return down < 0 ? 'above' : 'below'
  return across > 0 ? 'right' : 'left'
}

const roomyLabel = ({ side, isShown }: Draft): NodeLabel => ({ labelSide: side, labelShown: isShown })

/** By how much all nodes move towards the vertical axis, so that they and most of their labels fit. */
function narrowingFor(drafts: ReadonlyArray<Draft>, half: number): number {
  const beside = drafts.filter(({ x, side, isShown }) => isShown && isBeside(side) && Math.abs(x) > 0.01)
  const forLabels = beside.map(({ x, text }) => (half - LABEL_GAP - Math.min(96, textWidth(text))) / Math.abs(x))
  const farthest = Math.max(...drafts.map(({ x }) => Math.abs(x)))
  return Math.min(1, Math.max(0.6, Math.min(1, ...forLabels)), farthest > 0 ? (half - 12) / farthest : 1)
}

/** A label that has no room beside its node moves above or below it, and from there towards the centre. */
function fittedLabel({ x, y, text, side, isShown }: Draft, half: number): NodeLabel {
  const frame = isShown ? 0 : FRAME
  const need = textWidth(text) + frame
  const room = half - LABEL_GAP - Math.abs(x)
  if (isBeside(side) && room >= Math.min(need, LEAST_SIDE_LABEL + frame)) {
    return { labelSide: side, labelShown: isShown, labelWidth: Math.floor(Math.min(need, room)) }
  }
  const labelWidth = Math.floor(Math.min(need, 2 * half))
  const overflow = Math.abs(x) + labelWidth / 2 - half
  return {
    labelSide: isBeside(side) ? (y < 0 ? 'above' : 'below') : side,
    labelShown: isShown,
    labelWidth,
    ...(overflow > 0 && { labelShift: round(-Math.sign(x) * overflow) }),
  }
}

const textWidth = (text: string) => Math.min(132, Math.ceil(7.2 * text.length) + 12)

function labelHeight({ labelSide, labelShown, labelWidth }: NodeLabel): number {
  if (labelShown) return isBeside(labelSide) ? 12 : 34
  return labelWidth === undefined ? 12 : 40
}

// Edges

function edgeTo(branch: Branch, parent: Branch, spots: ReadonlyMap<Branch, Spot>, narrowing: number, centre: Point) {
  const [from, to] = [spots.get(parent)!, spots.get(branch)!]
  const pointFrom = ({ x, y }: Point, angle: number, reach: number, flatness = 1) => ({
    x: centre.x + (x + reach * Math.cos(angle)) * narrowing,
    y: centre.y + y + reach * Math.sin(angle) * flatness,
  })
  const reach = 0.42 * to.distance
  const isFirst = parent.parent === null
  return curve(
    parent,
    branch,
    pointFrom(from, 0, 0),
    isFirst ? pointFrom(from, to.angle, reach, 0.35) : pointFrom(from, from.angle, reach),
    pointFrom(to, to.angle, isFirst ? -reach : -0.6 * reach),
    pointFrom(to, 0, 0),
  )
}

const sum = (values: ReadonlyArray<number>) => values.reduce((total, value) => total + value, 0)
