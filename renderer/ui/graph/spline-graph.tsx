/*
 * Draws nodes joined by curves, either on a canvas that takes the keys for its nodes or as a list
 * of rows that a larger graph can filter. SplineGraph gets the layout from layoutsOf, looks up the
 * selected node in it and passes both on to Canvas or NodeList. It keeps no view state of its own:
 * keys and presses become a next GraphState, which goes out through onState and shows only once
 * the owner passes it back as state. Beside the canvas, Outline says the same graph in words, and
 * KeepInSight does the scrolling.
 */
import type { ComponentChildren } from 'preact'
import { derive, memo, Port, perItem, port } from '#platform/page/index.ts'
import { Input } from '../controls/input.tsx'
import { GlyphTile } from '../controls/rows/glyph-tile.tsx'
import { Row, RowList } from '../controls/rows/row.tsx'
import type { Point } from '../headless/position/geometry.ts'
import { Icon } from '../icons/icon.tsx'
import { StatusRing, type StatusRingProps } from '../primitives/status-ring.tsx'
import { accessibleName, type GraphEdge, type GraphNode, type GraphState, stateLabel } from './graph.ts'
import { stateAfterKey, stateAfterPress } from './keys.ts'
import { layoutGraph } from './layout.ts'
import type { GraphLayout, PlacedNode } from './placement.ts'

/** A larger graph can also be read as a list. */
const MOST_NODES_WITHOUT_LIST = 12

export interface SplineGraphProps {
  /** The layout is remembered for as long as this list is the same. */
  readonly nodes: ReadonlyArray<GraphNode>
  readonly edges: ReadonlyArray<GraphEdge>
  /** The node in the centre; the first when left out. */
  readonly rootId?: string
  readonly layout?: 'radial' | 'tree'
  /** Something in it is under way. */
  readonly running?: boolean
  /**
   * Goes to the layout, and marks the element as fitted even when no fitWidth is given.
   */
  readonly compact?: boolean
  /** The width that there is, in pixels. */
  readonly fitWidth?: number
  readonly state: GraphState
  /** What it shows. */
  readonly label: string
  /** The circle around the centre. */
  readonly halo?: boolean
  /** Beside the graph. */
  readonly rail?: ComponentChildren
  /** In its upper corner. */
  readonly corner?: ComponentChildren
  /** Shows while a node is selected. */
  readonly inspector?: ComponentChildren
  readonly className?: string
  readonly testId?: string
  /**
   * Gets the whole next state and not just what changed, so the owner can store it as it is.
   */
  readonly onState: (state: GraphState) => void
}

/** Nodes around a centre, joined by curves. */
export const SplineGraph = (props: SplineGraphProps) => {
  const { nodes, edges, compact = false, fitWidth, state, onState, testId = 'graph', className } = props
  // The list of nodes is the key as well as the first argument. An owner that builds a new array
  // for each draw gives up the remembered layout.
  const layout = layoutsOf(nodes)(nodes, edges, props.rootId, props.layout, props.running, compact, fitWidth)
  // An id that is no longer in the graph selects nothing: the inspector stays away and no node or
  // edge is marked as near.
  const selected = layout.nodes.find(({ node }) => node.id === state.selectedId)
  const isList = state.view === 'list'
  // Twelve nodes still do without the switch to the list, thirteen get it. In the list view the
  // switch shows at any size, as there would be no way back otherwise.
  const isLarge = layout.nodes.length > MOST_NODES_WITHOUT_LIST
  // The order matters: the computed layout has to come after the props, where `layout` is only the
  // wished-for kind. The same goes for testId, which has its default by now.
  const view = { ...props, testId, layout, selected, isLarge }
  return (
    <div
      class={className ? `vx-spline-graph ${className}` : 'vx-spline-graph'}
      data-layout={layout.kind}
      data-view={state.view}
      data-selected={selected ? 'true' : undefined}
      data-compact={compact ? 'true' : undefined}
      data-fit={compact || fitWidth !== undefined ? 'true' : undefined}
      data-nodes={layout.nodes.length}
      data-testid={testId}
    >
      {props.rail && <div class="vx-spline-graph-rail">{props.rail}</div>}
      <div class="vx-spline-graph-stage">
        {isList ? <NodeList {...view} /> : <Canvas {...view} />}
        {(isLarge || isList || props.corner) && (
          <div class="vx-spline-graph-corner">
            {props.corner}
            {(isLarge || isList) && (
              <GlyphTile
                icon={isList ? 'rings' : 'rows'}
                label={isList ? 'Graph' : 'List'}
                size="dock"
                testId={`${testId}-view`}
                onPress={() => onState({ ...state, view: isList ? 'graph' : 'list' })}
              />
            )}
          </div>
        )}
      </div>
      {selected && props.inspector && (
        <div class="vx-spline-graph-inspector" data-testid={`${testId}-inspector`}>
          {props.inspector}
        </div>
      )}
    </div>
  )
}

/**
 * The outer parameter serves only as the key; the inner function gets the same list again together
 * with what else the layout depends on.
 */
const layoutsOf = perItem((_: ReadonlyArray<GraphNode>) =>
  derive(
    (
      nodes: ReadonlyArray<GraphNode>,
      edges: ReadonlyArray<GraphEdge>,
      rootId: string | undefined,
      kind: 'radial' | 'tree' | undefined,
      running: boolean | undefined,
      compact: boolean,
      fitWidth: number | undefined,
    ) => layoutGraph(nodes, edges, { rootId, kind, running, compact, fitWidth }),
  ),
)

/**
 * `layout` is left out of the props because the views get the finished layout under that name.
 */
interface ViewProps extends Omit<SplineGraphProps, 'layout'> {
  readonly testId: string
  readonly layout: GraphLayout
  readonly selected: PlacedNode | undefined
  readonly isLarge: boolean
}

/**
 * The canvas is the one element here that takes the focus. Its nodes are pointed out to screen
 * readers through aria-activedescendant, so each needs an element id, and the key handler works on
 * the state instead of moving the focus.
 */
const Canvas = ({ layout, state, selected, label, halo = true, testId, onState }: ViewProps) => {
  // A tree has no rings and so no halo. Otherwise the halo's radius is 0.56 of the first ring, up
  // to 88: a ring of 100 gives 56, one of 200 gives 88 instead of 112.
  const { width, height, centre, rings, nodes, edges } = layout
  // KeepInSight finds nodes in the document by this id, so graphs on the same page need different
  // testIds.
  const nodeId = (id: string) => `${testId}-node-${id}`
  // A focused id may outlast its node. It counts only while the node is in the layout, so that
  // aria-activedescendant doesn't name an element that isn't there.
  const focusedId = nodes.some(({ node }) => node.id === state.focusedId) ? state.focusedId! : undefined
  const activeId = focusedId && nodeId(focusedId)
  // The selected node counts as near itself. With edges a–b and b–c, selecting a gives a and b,
  // and c is marked "false"; with nothing selected this is undefined and the nodes get no mark at
  // all.
  const near = selected && new Set([selected.node.id, ...neighbours(selected.node.id, edges)])
  return (
    <>
      <Port of={KeepInSight} args={{ centre, activeId }}>
        <div
          class="vx-spline-graph-canvas"
          role="application"
          // biome-ignore lint/a11y/noNoninteractiveTabindex: it takes the keys for its nodes
          tabIndex={0}
          aria-label={label}
          aria-roledescription="graph"
          aria-activedescendant={activeId}
          data-testid={`${testId}-canvas`}
          onKeyDown={(event) => {
            // Combinations with these keys are left to the browser and the program. Shift isn't
            // among them, so the graph's keys also work while it is held.
            if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey) return
            const next = stateAfterKey(event.key, layout, state)
            // No state means that the key isn't one for the graph, and the browser may do with it
            // what it usually does.
            if (!next) return
            // This comes before the comparison: a key that the graph takes but that changes
            // nothing must not scroll the canvas either.
            event.preventDefault()
            if (next !== state) onState(next)
          }}
        >
          <div class="vx-spline-graph-sheet" style={`width:${width}px;height:${height}px`}>
            <svg viewBox={`0 0 ${width} ${height}`} width={width} height={height} fill="none" aria-hidden="true">
              {halo && rings[0] !== undefined && (
                <circle
                  class="vx-spline-graph-halo"
                  cx={centre.x}
                  cy={centre.y}
                  r={Math.min(88, Math.round(0.56 * rings[0]))}
                />
              )}
              {edges.map(({ id, path, from, to }) => (
                <path
                  key={id}
                  class="vx-spline-graph-edge"
                  d={path}
                  data-near={selected && String(from === selected.node.id || to === selected.node.id)}
                />
              ))}
            </svg>
            {nodes.map((placed) => (
              <Node
                key={`node-${placed.node.id}`}
                elementId={nodeId(placed.node.id)}
                placed={placed}
                isSelected={placed === selected}
                isFocused={placed.node.id === focusedId}
                isNear={near?.has(placed.node.id)}
                onPress={() => onState(stateAfterPress(placed.node.id, state))}
              />
            ))}
          </div>
        </div>
      </Port>
      <Outline layout={layout} label={label} testId={testId} />
    </>
  )
}

interface NodeProps {
  readonly elementId: string
  readonly placed: PlacedNode
  readonly isSelected: boolean
  readonly isFocused: boolean
  /** Undefined while nothing is selected. */
  readonly isNear: boolean | undefined
  readonly onPress: () => void
}

/**
 * It has no tabIndex and no key handler, since the canvas around it does both. A pointer reaches
 * it directly through onClick.
 */
const Node = memo(({ elementId, placed, isSelected, isFocused, isNear, onPress }: NodeProps) => {
  const { node, x, y, parentId, labelWidth, labelShift } = placed
  // The centre is known by having no parent, not by its position or its id.
  const isCentre = parentId === null
  return (
    // biome-ignore lint/a11y/useSemanticElements lint/a11y/useFocusableInteractive lint/a11y/useKeyWithClickEvents: the canvas has the focus and takes the keys
    <div
      id={elementId}
      class="vx-spline-graph-node"
      role="button"
      style={`left:${x}px;top:${y}px`}
      aria-label={accessibleName(node)}
      aria-pressed={isSelected ? 'true' : 'false'}
      data-kind={node.kind ?? 'thing'}
      data-ring={node.ring ?? 'idle'}
      data-centre={isCentre ? 'true' : undefined}
      data-selected={isSelected ? 'true' : undefined}
      data-focused={isFocused ? 'true' : undefined}
      data-near={isNear === undefined ? undefined : String(isNear)}
      data-label-side={placed.labelSide}
      data-label={placed.labelShown ? 'shown' : 'demand'}
      data-testid={elementId}
      onClick={() => onPress()}
    >
      <StatusRing {...nodeRing(node)} size={isCentre ? 14 : 10} decorative />
      <span
        class="vx-spline-graph-label"
        style={{
          maxWidth: labelWidth === undefined ? undefined : `${labelWidth}px`,
          '--shift': labelShift === undefined ? undefined : `${labelShift}px`,
        }}
      >
        {node.label}
      </span>
    </div>
  )
})

/**
 * The order decides: a person is drawn as one whatever its ring says. "idle" and "working" are
 * states by themselves, "current" becomes an active ring, and what remains is passed on as a tone,
 * so a new kind of ring has to be a tone too or get a case here.
 */
function nodeRing({ kind, ring = 'idle' }: GraphNode): StatusRingProps {
  if (kind === 'person') return { state: 'person' }
  if (ring === 'idle' || ring === 'working') return { state: ring }
  return ring === 'current' ? { state: 'active', activeForm: 'ring' } : { state: 'semantic', tone: ring }
}

/** The graph in words, for screen readers. */
const Outline = memo(({ layout: { nodes, edges }, label, testId }: Pick<ViewProps, 'layout' | 'label' | 'testId'>) => {
  // Edges know only ids, so the labels are gathered once for all the sentences below.
  const labels = new Map(nodes.map(({ node }) => [node.id, node.label]))
  return (
    <ul class="vx-sr-only" aria-label={`${label} list`} data-testid={`${testId}-outline`}>
      {nodes.map(({ node, depth }) => {
        const near = neighbours(node.id, edges)
        // The full stop in front closes the node's name, and the one that ends the sentence is
        // added below. A node without edges gets just its name and that last stop.
        const connections = near.length > 0 ? `. Connects to ${near.map((id) => labels.get(id)).join(', ')}` : ''
        return (
          <li key={node.id} data-level={depth + 1}>
            {`${accessibleName(node)}${connections}.`}
          </li>
        )
      })}
    </ul>
  )
})

/**
 * Follows edges in both directions. Two edges between the same nodes give the neighbour twice;
 * Canvas puts the result in a set, while Outline names it as often as it comes.
 */
const neighbours = (id: string, edges: GraphLayout['edges']) =>
  edges.flatMap(({ from, to }) => (from === id ? to : to === id ? from : []))

const NodeList = ({ layout, state, selected, label, isLarge, testId, onState }: ViewProps) => {
  // The filter counts only where its field shows. A query left over in the state would otherwise
  // hide rows of a small graph with nothing there to clear it.
  const query = isLarge ? (state.query ?? '').trim().toLowerCase() : ''
  // An empty query is part of each label, so it lists them all. " AB " finds "Cable", as case and
  // outer spaces don't matter.
  const listed = layout.nodes.filter(({ node }) => node.label.toLowerCase().includes(query))
  return (
    <div class="vx-spline-graph-list" data-testid={`${testId}-list`}>
      {isLarge && (
        <Input
          value={state.query ?? ''}
          placeholder="Filter"
          ariaLabel={`Filter ${label.toLowerCase()}`}
          size="sm"
          startAdornment={<Icon name="search" size={14} />}
          testId={`${testId}-filter`}
          onInput={(query) => onState({ ...state, query })}
        />
      )}
      {listed.length === 0 && <p class="vx-spline-graph-empty">No matches</p>}
      <RowList label={label} dividers={false}>
        {listed.map((placed) => (
          <Row
            key={placed.node.id}
            title={placed.node.label}
            ring={{ ...nodeRing(placed.node), label: stateLabel(placed.node), decorative: false }}
            selected={placed === selected}
            testId={`${testId}-row-${placed.node.id}`}
            onSelect={() => onState(stateAfterPress(placed.node.id, state))}
          />
        ))}
      </RowList>
    </div>
  )
}

/** Shows the centre of a graph that is larger than its canvas, then the node that the keyboard has come to. */
const KeepInSight = port<never, { centre: Point; activeId: string | undefined }>(
  'ui/SplineGraph/KeepInSight',
  (canvas, args) => {
    // Both are replaced in change(), so that the observer, which is made only once, works with the
    // latest values.
    let { centre, activeId } = args
    const showActive = () => {
      // Without a focused node, or before its element is there, nothing scrolls.
      const active = activeId && canvas.ownerDocument.getElementById(activeId)
      if (active) active.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    }
    // An observer also reports once when it starts, which brings the centre into view at first.
    // With the centre at 500 and a canvas 300 wide it scrolls to 350. The active node comes after
    // that, so it wins where both don't fit.
    const resizes = new ResizeObserver(() => {
      canvas.scrollTo(centre.x - canvas.clientWidth / 2, centre.y - canvas.clientHeight / 2)
      showActive()
    })
    resizes.observe(canvas)
    return {
      change(next, before) {
        centre = next.centre
        activeId = next.activeId
        // A new centre by itself doesn't scroll; it is used at the next resize. This way a changed
        // layout doesn't take away the place that somebody has scrolled to.
        if (activeId !== before.activeId) showActive()
      },
      detach: () => resizes.disconnect(),
    }
  },
)
