/** What a graph shows, and what its owner keeps of it. */

export interface GraphNode {
  readonly id: string
  readonly label: string
  readonly ring?: GraphRing
  readonly kind?: 'person' | 'agent' | 'thing'
  /** Nodes of a group stand side by side. */
  readonly group?: string
  /** What it is doing, in place of what its ring says. */
  readonly stateLabel?: string
  /** Shows its label only when one looks at it. */
  readonly quiet?: boolean
}

export type GraphRing = 'idle' | 'working' | 'ok' | 'alert' | 'warn' | 'info' | 'current'

export interface GraphEdge {
  readonly from: string
  readonly to: string
}

export interface GraphState {
  readonly selectedId: string | null
  /** Where the arrow keys go on from. */
  readonly focusedId: string | null
  readonly view: 'graph' | 'list'
  /** Filters the list. */
  readonly query?: string
}

export const initialGraphState: GraphState = { selectedId: null, focusedId: null, view: 'graph' }

export const stateLabel = ({ stateLabel, kind, ring = 'idle' }: GraphNode): string =>
  stateLabel ?? (kind === 'person' ? 'Person' : ringLabels[ring])

export const accessibleName = (node: GraphNode): string => `${node.label}, ${stateLabel(node)}`

const ringLabels: Readonly<Record<GraphRing, string>> = {
  idle: 'Idle',
  working: 'Working',
  ok: 'Running',
  alert: 'Failed',
  warn: 'Waiting',
  info: 'Subagent',
  current: 'Current',
}
