/*
 * Holds the state of the swarm picture and switches between the global pyramid and the graph of
 * local peers. In global mode a subscription asks for the pyramid when there is none, the request
 * runs a command, and its settled message stores the result or the error. The children get their
 * state from the model and report back through messages. What concerns transfers or leaving the
 * graph goes on to the owner as an event, and the transfers themselves come in as props.
 */
import { component, once, set, tagged } from '#platform/page/index.ts'
import type { SwarmSeedingStatus } from '#shared/contracts/swarm.ts'
import type { SwarmPyramid as Pyramid } from '#shared/swarm/pyramid.ts'
import { type GraphState, initialGraphState } from '../../ui/graph/graph.ts'
import { Tabs } from '../../ui/headless/tabs/tabs.tsx'
import { Button, buttonAttrs } from '../../ui/primitives/button.tsx'
import { type LoadedPyramid, RunSwarmLoadDriftmarkPyramid } from '../commands.ts'
import { swarmGroupHasTransfers } from './own-groups.ts'
import { SwarmPeerGraph } from './peer-graph.tsx'
import { SwarmPyramid } from './pyramid.tsx'
import './swarm-stage.css'

type Mode = 'global' | 'local'

interface SwarmStageShape {
  /**
   * Owned outside: the component reads these and never changes them, so a pause shows only once
   * new props arrive.
   */
  props: {
    seeding: SwarmSeedingStatus
    /** An action of the person is under way. */
    busy?: boolean
  }
  model: {
    mode: Mode
    peerGraph: GraphState
    /** Without one there is only this machine to show. */
    hasCatalogue: boolean
    /**
     * Null until the first load succeeds. After that a failed refresh leaves the last one in
     * place, so this and the error can both be set.
     */
    pyramid: Pyramid | null
    loading: boolean
    error: string | null
    hoveredId: string | null
    selectedId: string | null
  }
  /**
   * The Settled message carries what the load command returns; the others come from the view or
   * the subscription.
   */
  messages: {
    SwarmGraphModeSelected: { mode: Mode }
    SwarmDriftmarkPyramidRequested: {}
    SwarmDriftmarkPyramidSettled: LoadedPyramid
    SwarmDriftmarkPyramidHovered: { groupId: string | null }
    SwarmDriftmarkPyramidSelected: { groupId: string }
    SwarmGraphChanged: { state: GraphState }
    PausedAll: {}
    ResumedAll: {}
    SwarmGraphOpenedTransfer: { id: string }
  }
  /**
   * For the owner to act on. Nothing here waits for an answer.
   */
  events: {
    /** The person would rather read a list. */
    ClosedGraph: {}
    OpenedTransfer: { id: string }
    SteeredAll: { action: 'pauseAll' | 'resumeAll' }
  }
}
const Msg = tagged<SwarmStageShape['messages']>()
const Event = tagged<SwarmStageShape['events']>()

/** The swarm as a picture: that of the whole world, or this machine among its peers. */
export const SwarmStage = component<SwarmStageShape>('SwarmStage', {
  init: () => ({
    mode: 'global',
    peerGraph: initialGraphState,
    hasCatalogue: true,
    pyramid: null,
    loading: false,
    error: null,
    hoveredId: null,
    selectedId: null,
  }),
  keep: {
    // A fixed key, so the mode, the pyramid and the selection come back under the same name.
    as: () => 'swarm',
    // Loading and error both hold back the subscription below. If either came back as it was kept,
    // a stage without a pyramid would not ask for one by itself.
    restore: (model) => set(model, { loading: false, error: null, hoveredId: null }),
  },
  // The request sets loading, which withdraws this at once. An error withdraws it too, so a failed
  // load isn't repeated in a loop: the person has to press retry, which sends the same message.
  subscriptions: ({ mode, pyramid, loading, error }) => [
    mode === 'global' &&
      !pyramid &&
      !loading &&
      !error &&
      once('swarm/WantPyramid', Msg.SwarmDriftmarkPyramidRequested()),
  ],
  update: {
    SwarmGraphModeSelected: (model, { mode }) => set(model, { mode }),
    // Used for the first load, a retry and a refresh alike. The pyramid stays in the model
    // meanwhile, so a refresh doesn't empty the picture.
    SwarmDriftmarkPyramidRequested: (model) => [
      set(model, { loading: true, error: null }),
      RunSwarmLoadDriftmarkPyramid().as(Msg.SwarmDriftmarkPyramidSettled),
    ],
    SwarmDriftmarkPyramidSettled: (model, { pyramid, error, hasCatalogue }) => {
      // Without a catalogue the view drops the bar with the tabs, so staying in global mode would
      // leave no way over to the local peers.
      const mode = hasCatalogue ? model.mode : 'local'
      // A result without a pyramid keeps the former one. The error is taken as it comes, so a
      // success clears it with null.
      return set(model, { loading: false, error, hasCatalogue, mode, pyramid: pyramid ?? model.pyramid })
    },
    SwarmDriftmarkPyramidHovered: (model, { groupId }) => set(model, { hoveredId: groupId }),
    // Choosing the selected group again clears the selection: with 'a' selected, 'a' gives null
    // and 'b' gives 'b'.
    SwarmDriftmarkPyramidSelected: (model, { groupId }) =>
      set(model, { selectedId: groupId === model.selectedId ? null : groupId }),
    // The list isn't a state of this graph. The model is left as it was, so the kept state doesn't
    // say 'list' when the person returns to the picture.
    SwarmGraphChanged: (model, { state }) =>
      state.view === 'list' ? [model, Event.ClosedGraph()] : set(model, { peerGraph: state }),
    // Passed on without touching the model: the owner steers the transfers.
    PausedAll: (model) => [model, Event.SteeredAll({ action: 'pauseAll' })],
    ResumedAll: (model) => [model, Event.SteeredAll({ action: 'resumeAll' })],
    // The selection is cleared before the transfer opens, so it isn't still marked when the person
    // comes back to the graph.
    SwarmGraphOpenedTransfer: (model, { id }) => [
      set(model, { peerGraph: { ...model.peerGraph, selectedId: null } }),
      Event.OpenedTransfer({ id }),
    ],
  },
  // The mode decides which picture is drawn, and the bar depends on the catalogue alone. Whether a
  // group is the person's own is worked out from the current props on drawing, so it follows the
  // transfers without being stored.
  view: ({ model, props: { seeding, busy }, send }) => (
    <div class="vx-swarm-stage" data-testid="swarm-graph-shell" data-graph-mode={model.mode}>
      {model.hasCatalogue && (
        <div class="vx-swarm-stage-bar">
          <Modes mode={model.mode} onMode={(mode) => send(Msg.SwarmGraphModeSelected({ mode }))} />
          {model.mode === 'global' && (
            <PyramidBar {...model} onRefresh={() => send(Msg.SwarmDriftmarkPyramidRequested())} />
          )}
        </div>
      )}
      {model.mode === 'global' ? (
        <SwarmPyramid
          {...model}
          isMine={(group) => swarmGroupHasTransfers(group, seeding.torrents ?? [])}
          testId="swarm-driftmark-pyramid"
          onHover={(groupId) => send(Msg.SwarmDriftmarkPyramidHovered({ groupId }))}
          onSelect={(groupId) => send(Msg.SwarmDriftmarkPyramidSelected({ groupId }))}
          onRetry={() => send(Msg.SwarmDriftmarkPyramidRequested())}
        />
      ) : (
        <SwarmPeerGraph
          seeding={seeding}
          busy={busy}
          state={model.peerGraph}
          onState={(state) => send(Msg.SwarmGraphChanged({ state }))}
          onPauseAll={() => send(Msg.PausedAll())}
          onResumeAll={() => send(Msg.ResumedAll())}
          onOpenTransfer={(id) => send(Msg.SwarmGraphOpenedTransfer({ id }))}
        />
      )}
    </div>
  ),
})

const modes = [
  { value: 'global', label: 'Global Swarm' },
  { value: 'local', label: 'Local Peers' },
] as const

/**
 * The tabs follow the mode given and keep none of their own. The value they report is narrowed by
 * hand: 'local' stays, anything else counts as 'global'.
 */
const Modes = ({ mode, onMode }: { mode: Mode; onMode: (mode: Mode) => void }) => (
  <Tabs
    value={mode}
    tabs={modes}
    activateOnFocus
    onSelected={({ value }) => onMode(value === 'local' ? value : 'global')}
  >
    {({ list, tab }) =>
      list(
        <div class="vx-swarm-stage-modes" role="tablist" aria-label="Graph mode" data-testid="swarm-graph-mode">
          {modes.map(({ value, label }) =>
            tab(
              <button
                {...buttonAttrs({
                  color: 'secondary',
                  variant: value === mode ? 'soft' : 'ghost',
                  size: 'xs',
                })}
                type="button"
                data-testid={`swarm-graph-mode-${value}`}
              >
                <span class="vx-btn-inner">{label}</span>
              </button>,
              value,
            ),
          )}
        </div>,
      )
    }
  </Tabs>
)

interface PyramidBarProps extends Pick<SwarmStageShape['model'], 'pyramid' | 'loading' | 'error'> {
  readonly onRefresh: () => void
}

const PyramidBar = ({ pyramid, loading, error, onRefresh }: PyramidBarProps) => {
  // Before the first pyramid there are no totals and nothing to refresh. SwarmPyramid gets the
  // same loading and error, and the retry.
  if (!pyramid) return null
  // An error takes the place of these totals, while the refresh button stays for another try. The
  // locale is fixed, so 12345 peers read 12,345 on any system.
  const { categories, peers } = pyramid.totals
  return (
    <>
      {error ? (
        <span class="vx-swarm-stage-error" role="alert" title={error}>
          Refresh failed
        </span>
      ) : (
        <span data-testid="swarm-pyramid-stats">
          {`${categories} categories · ${peers.toLocaleString('en-US')} peers`}
        </span>
      )}
      <Button
        color="secondary"
        variant="ghost"
        size="xs"
        loading={loading}
        testId="swarm-pyramid-refresh"
        onClick={onRefresh}
      >
        {loading ? 'Refreshing…' : 'Refresh'}
      </Button>
    </>
  )
}
