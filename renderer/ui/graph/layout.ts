/*
 * Turns nodes and edges into a tree, decides whether labels may show, and hands both to the layout
 * of the chosen kind, which works out the positions.
 */
import { branchesOf } from './branches.ts'
import type { GraphEdge, GraphNode } from './graph.ts'
import { type GraphLayout, subtree } from './placement.ts'
import { radialLayout } from './radial-layout.ts'
import { treeLayout } from './tree-layout.ts'

export interface LayoutOptions {
  readonly rootId?: string
  readonly kind?: 'radial' | 'tree'
  readonly running?: boolean
  readonly compact?: boolean
  /** The width that there is. */
  readonly fitWidth?: number
}

/** While a larger graph works, labels would only flicker. */
const MOST_LABELS_RUNNING = 7

/**
 * Only the radial layout gets compact and fitWidth. Without a given width, a compact one is fitted
 * into 288 pixels, and any other takes the room it needs.
 */
export function layoutGraph(
  nodes: ReadonlyArray<GraphNode>,
  edges: ReadonlyArray<GraphEdge>,
  { rootId, kind = 'radial', running, compact = false, fitWidth = compact ? 288 : undefined }: LayoutOptions = {},
): GraphLayout {
  const root = branchesOf(nodes, edges, rootId)
  if (!root) return { kind, width: 0, height: 0, rootId: null, centre: { x: 0, y: 0 }, rings: [], nodes: [], edges: [] }
  const showsLabels = !running || subtree(root).length <= MOST_LABELS_RUNNING
  return kind === 'tree' ? treeLayout(root, showsLabels) : radialLayout(root, showsLabels, compact, fitWidth)
}
