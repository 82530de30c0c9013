/*
 * Gives each branch a column by its depth and a height by the leaves below it, and joins it to its
 * parent with a curve. All heights have to be settled first, as the nodes, the centre and the
 * edges read them through the same function.
 */
import type { Branch } from './branches.ts'
import { curve, type GraphLayout, round, subtree } from './placement.ts'

const COLUMN = 200
const ROW = 28
const TOP = 28
const LEFT = 36
const LABEL_GAP = 14
const WIDEST_LABEL = 132

/** From left to right, each leaf in a row of its own. */
export function treeLayout(root: Branch, showsLabels: boolean): GraphLayout {
  let rows = 0
  const heights = new Map<Branch, number>()
  const settle = (branch: Branch): number => {
    const below = branch.children.map(settle)
    // Leaves take the rows in order, at 42, 70 and 98. A parent is halfway between its first and
    // last child, here at 70.
    const y = below.length > 0 ? (below[0]! + below.at(-1)!) / 2 : TOP + ROW * rows++ + ROW / 2
    heights.set(branch, y)
    return y
  }
  settle(root)
  const at = (branch: Branch) => ({ x: LEFT + COLUMN * branch.depth, y: round(heights.get(branch)!) })

  const branches = subtree(root)
  return {
    kind: 'tree',
    width: 2 * LEFT + COLUMN * Math.max(...branches.map(({ depth }) => depth)) + LABEL_GAP + WIDEST_LABEL,
    height: 2 * TOP + ROW * rows,
    rootId: root.node.id,
    centre: at(root),
    rings: [],
    nodes: branches.map((branch) => ({
      node: branch.node,
      depth: branch.depth,
      parentId: branch.parent?.node.id ?? null,
      ...at(branch),
      labelSide: branch.parent ? 'right' : 'below',
      labelShown: showsLabels && !branch.node.quiet,
    })),
    edges: branches.flatMap((branch) => {
      if (!branch.parent) return []
      const [start, end] = [at(branch.parent), at(branch)]
      // Both inner points share this x, so the curve is level at either end.
      const middle = (start.x + end.x) / 2
      return curve(branch.parent, branch, start, { x: middle, y: start.y }, { x: middle, y: end.y }, end)
    }),
  }
}
