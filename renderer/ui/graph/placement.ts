import type { Point } from '../headless/position/geometry.ts'
import type { Branch } from './branches.ts'
import type { GraphEdge, GraphNode } from './graph.ts'

/** Where everything stands, in pixels from the upper left corner. */
export interface GraphLayout {
  readonly kind: 'radial' | 'tree'
  readonly width: number
  readonly height: number
  readonly rootId: string | null
  readonly centre: Point
  /** Radii of the circles on which nodes stand. */
  readonly rings: ReadonlyArray<number>
  readonly nodes: ReadonlyArray<PlacedNode>
  readonly edges: ReadonlyArray<PlacedEdge>
}

export interface PlacedNode extends Point, NodeLabel {
  readonly node: GraphNode
  readonly depth: number
  readonly parentId: string | null
}

export interface NodeLabel {
  readonly labelSide: 'above' | 'below' | 'left' | 'right'
  /** Else it shows when one looks at the node. */
  readonly labelShown: boolean
  /** The room that it has, when that is little. */
  readonly labelWidth?: number
  /** How far it is moved towards the centre to stay in sight. */
  readonly labelShift?: number
}

export interface PlacedEdge extends GraphEdge {
  readonly id: string
  /** Of an SVG. */
  readonly path: string
}

/** A branch and all that hangs on it. */
export const subtree = (branch: Branch): ReadonlyArray<Branch> => [branch, ...branch.children.flatMap(subtree)]

/** A curve that leaves and arrives by way of two points which it doesn't touch. */
export const curve = (parent: Branch, child: Branch, ...points: ReadonlyArray<Point>): PlacedEdge => {
  const [start, ...others] = points.map(({ x, y }) => `${round(x)} ${round(y)}`)
  const [from, to] = [parent.node.id, child.node.id]
  return { id: `${from}->${to}`, from, to, path: `M${start}C${others.join(' ')}` }
}

export const round = (value: number): number => Math.round(value * 10) / 10
