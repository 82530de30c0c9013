import type { GraphState } from './graph.ts'
import type { GraphLayout, PlacedNode } from './placement.ts'

const arrows: Readonly<Record<string, readonly [x: number, y: number]>> = {
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
}

/** What a key makes of the state; undefined for a key that isn't meant for the graph. */
export function stateAfterKey(key: string, { nodes, rootId }: GraphLayout, state: GraphState): GraphState | undefined {
  const focused = nodes.find(({ node }) => node.id === state.focusedId)
  const selected = nodes.find(({ node }) => node.id === state.selectedId)
  if (rootId === null) return
  const focus = (focusedId: string) => ({ ...state, focusedId })
  if (key === 'Escape') return selected && { ...state, selectedId: null }
  if (key === 'Home') return focus(rootId)
  if (key === 'Enter' || key === ' ') return focused ? stateAfterPress(focused.node.id, state) : focus(rootId)
  const direction = arrows[key]
  if (!direction) return
  if (!focused) return focus(selected?.node.id ?? rootId)
  const isNeighbour = ({ node, parentId }: PlacedNode) => node.id === focused.parentId || parentId === focused.node.id
  const isSibling = ({ node, parentId }: PlacedNode) => parentId === focused.parentId && node.id !== focused.node.id
  const next =
    bestTowards(direction, focused, nodes.filter(isNeighbour)) ??
    bestTowards(direction, focused, nodes.filter(isSibling))
  return next ? focus(next.node.id) : state
}

/** Selects a node, or none when it was selected. */
export const stateAfterPress = (id: string, state: GraphState): GraphState => ({
  ...state,
  focusedId: id,
  selectedId: state.selectedId === id ? null : id,
})

/** The node that lies most nearly in a direction, and of two such nodes the nearer one. */
function bestTowards([x, y]: readonly [number, number], from: PlacedNode, candidates: ReadonlyArray<PlacedNode>) {
  const scored = candidates.flatMap((candidate) => {
    const [dx, dy] = [candidate.x - from.x, candidate.y - from.y]
    const distance = Math.hypot(dx, dy)
    const alignment = (dx * x + dy * y) / distance
    return alignment > 0.25 ? [{ candidate, score: alignment - distance / 100_000 }] : [] // not for NaN at the same place
  })
  return scored.sort((a, b) => b.score - a.score)[0]?.candidate
}
