import type { GraphEdge, GraphNode } from './graph.ts'

/** A node with those that hang on it. */
export interface Branch {
  readonly node: GraphNode
  readonly depth: number
  readonly parent: Branch | null
  readonly children: ReadonlyArray<Branch>
}

/** The graph as a tree in which each node is as near to the root as it can be. Null for a graph without nodes. */
export function branchesOf(
  nodes: ReadonlyArray<GraphNode>,
  edges: ReadonlyArray<GraphEdge>,
  rootId: string | undefined,
): Branch | null {
  const ordered = inGroups(nodes)
  const rootNode = ordered.find(({ id }) => id === rootId) ?? ordered[0]
  if (!rootNode) return null

  const neighbours = neighboursById(edges)
  const left = new Map(ordered.map((node) => [node.id, node]))
  const take = (node: GraphNode, parent: GrowingBranch | null): GrowingBranch => {
    const branch: GrowingBranch = { node, depth: parent ? parent.depth + 1 : 0, parent, children: [] }
    left.delete(node.id)
    parent?.children.push(branch)
    return branch
  }

  const root = take(rootNode, null)
  const reached = [root]
  for (const branch of reached) {
    const near = neighbours.get(branch.node.id)
    if (near) for (const node of left.values()) if (near.has(node.id)) reached.push(take(node, branch))
  }
  for (const node of left.values()) take(node, root) // nothing leads there
  return root
}

interface GrowingBranch extends Branch {
  readonly children: Array<Branch>
}

/** Each node once, those of a group together, in the order in which the groups appear. */
function inGroups(nodes: ReadonlyArray<GraphNode>): ReadonlyArray<GraphNode> {
  const first = new Map<string, GraphNode>()
  for (const node of nodes) if (!first.has(node.id)) first.set(node.id, node)
  return [...Map.groupBy(first.values(), ({ group }) => group).values()].flat()
}

function neighboursById(edges: ReadonlyArray<GraphEdge>): ReadonlyMap<string, ReadonlySet<string>> {
  const neighbours = new Map<string, Set<string>>()
  const connect = (from: string, to: string) => neighbours.set(from, (neighbours.get(from) ?? new Set()).add(to))
  for (const { from, to } of edges) {
    connect(from, to)
    connect(to, from)
  }
  return neighbours
}
