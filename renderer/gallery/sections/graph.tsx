/*
 * Draws several sample graphs, each with its own view state, and an inspector for the node
 * selected in it. The samples are built once when the module loads; the component keeps only what
 * the user changes, filed under the sample's name. A change in a graph is sent with that name,
 * stored, and handed back to the same graph at the next view.
 */
import { component, set, tagged } from '#platform/page/index.ts'
import { type GraphEdge, type GraphNode, type GraphState, initialGraphState } from '../../ui/graph/graph.ts'
import { SplineGraphInspector } from '../../ui/graph/graph-inspector.tsx'
import { SplineGraph } from '../../ui/graph/spline-graph.tsx'
import { type GallerySection, Specimen } from '../section.tsx'

interface GraphsShape {
  props: {}
  /**
   * Whether the details are open is one flag for all graphs, unlike the selection, so opening them
   * in one inspector opens them in the others as well.
   */
  model: { states: Readonly<Record<string, GraphState>>; detailsOpen: boolean }
  messages: { Changed: { name: string; state: GraphState }; Opened: { open: boolean } }
  events: {}
}
const Msg = tagged<GraphsShape['messages']>()

/**
 * Seven rings against eight names: the eighth host is Helium-4 with the first ring again, and the
 * ninth is Studio with the second, so repeated names come with other rings.
 */
const rings = ['working', 'ok', 'idle', 'alert', 'warn', 'info', 'current'] as const
const you: GraphNode = { id: 'you', label: 'You', kind: 'person' }

/** `fans` tells for each neighbour of the centre how many nodes hang on it. */
function sample(...fans: ReadonlyArray<number>): { nodes: ReadonlyArray<GraphNode>; edges: ReadonlyArray<GraphEdge> } {
  const names = ['Studio', 'Laptop upstairs', 'Neon', 'Build server', 'Anna', 'Office', 'Carbon', 'Helium-4']
  // The remainder keeps the index inside the list, which makes the non-null assertion hold for any
  // number of hosts.
  const hosts = fans.map((_, index) => ({
    id: `h${index}`,
    label: names[index % names.length]!,
    ring: rings[index % rings.length],
  }))
  // A count of 0 adds nothing. For sample(3, 0, 2) the ids are h0-0, h0-1, h0-2, h2-0 and h2-1,
  // and task numbers start again at 1 for each host.
  const parts = fans.flatMap((count, host) =>
    Array.from({ length: count }, (_, index) => ({ id: `h${host}-${index}`, label: `Task ${index + 1}` })),
  )
  // A task finds its host by the part of its id before the dash, so h2-1 hangs on h2. Host ids
  // must therefore contain no dash themselves.
  return {
    nodes: [you, ...hosts, ...parts],
    edges: [
      ...hosts.map(({ id }) => ({ from: 'you', to: id })),
      ...parts.map(({ id }) => ({ from: id.split('-')[0]!, to: id })),
    ],
  }
}

/**
 * Each key serves as caption, as key of the stored state and as part of the test id, so renaming
 * one changes all three.
 */
const graphs = {
  few: { ...sample(0, 0, 0) },
  fans: { ...sample(3, 0, 2, 0, 1) },
  many: { ...sample(...Array.from({ length: 16 }, () => 0)) },
  working: { ...sample(...Array.from({ length: 9 }, () => 0)), running: true },
  compact: { ...sample(0, 0, 2, 0, 0), compact: true },
  tree: { ...sample(3, 0, 2), layout: 'tree' },
} as const

const Graphs = component<GraphsShape>('Graphs', {
  init: () => ({ states: {}, detailsOpen: false }),
  update: {
    // Copies the record and replaces one entry, which leaves the state of the other graphs as it
    // was.
    Changed: (model, { name, state }) => set(model, { states: { ...model.states, [name]: state } }),
    Opened: (model, { open }) => set(model, { detailsOpen: open }),
  },
  view: ({ model, send }) => (
    <>
      {Object.entries(graphs).map(([name, graph]) => {
        // A graph that has not changed yet has no entry, so the record can start empty.
        const state = model.states[name] ?? initialGraphState
        // Is undefined when no node has the selected id, and then no inspector is passed.
        const selected = graph.nodes.find(({ id }) => id === state.selectedId)
        return (
          <Specimen key={name} name={name}>
            <div
              style={`display:grid;width:${'compact' in graph ? 290 : 780}px;border:1px solid var(--vx-border);border-radius:12px;overflow:clip`}
            >
              <SplineGraph
                {...graph}
                label="Machines"
                testId={`graph-${name}`}
                state={state}
                onState={(state) => send(Msg.Changed({ name, state }))}
                inspector={
                  selected && (
                    <SplineGraphInspector
                      card={{
                        name: selected.label,
                        ring: { state: 'semantic' },
                        bullets: ['3 models', '12 tasks done'],
                        summary: 'It takes work from all your chats.',
                        action: { label: 'Pause' },
                      }}
                      menu={[{ value: 'forget', label: 'Forget', danger: true, onPick: () => {} }]}
                      details={[{ label: 'Address', value: '100.64.0.12' }]}
                      detailsOpen={model.detailsOpen}
                      onDetailsOpen={(open) => send(Msg.Opened({ open }))}
                    />
                  )
                }
              />
            </div>
          </Specimen>
        )
      })}
    </>
  ),
})

export const section: GallerySection = { title: 'Graph', view: () => <Graphs /> }
