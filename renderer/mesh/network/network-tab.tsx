/*
 * Shows the mesh as a graph, as a list of shared models or as the account's own computers.
 * `NetworkTab` waits for the topology, draws the head with its counts and any pairing code, and
 * leaves the rest to `View`, which picks one of the three by `model.network.view`. Choices such as
 * the view, the graph's state and the open details are sent through `change` and come back in the
 * model, so none of these components keeps state.
 */
import { countOf } from '../../base/format.ts'
import { hasDesktopBridge } from '../../host-bridge/host-kind.ts'
import { Row } from '../../ui/controls/rows/row.tsx'
import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { SegmentedControl } from '../../ui/controls/segmented-control.tsx'
import { SplineGraph } from '../../ui/graph/spline-graph.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { LinkButton } from '../../ui/primitives/link-button.tsx'
import { isEarning } from '../earn/earn.ts'
import { Msg, type NetworkChoice } from '../page-shape.ts'
import type { MeshTopology } from '../records.ts'
import { Awaited, CodeToCopy, type Shown } from '../view/pieces.tsx'
import { NodeCard } from './node-card.tsx'

/**
 * These values are also the cases of `View`, which has no default, so a view added here needs a
 * case there.
 */
const views = [
  { value: 'graph', label: 'Graph' },
  { value: 'swarm', label: 'Swarm' },
  { value: 'fleets', label: 'Fleets' },
] as const

/** The computers of the network, those of the account, and the models that they share. */
export const NetworkTab = (here: Shown) => {
  const { model, send } = here
  const { network, topology } = model
  if (!topology) return <Awaited {...here} name="topology" />
  // The head counts different things: "online" refers to nodes of the mesh, "paired" to hosts,
  // online or not. The first number can therefore be larger or smaller than the last.
  const { hostedStobas, hosts, nodes } = topology
  // The pairing code is drawn outside `View`, so it stays in sight when the person switches
  // between the views.
  return (
    <div class="vx-mesh-stack" data-testid="mesh-tab-network">
      <div class="vx-mesh-head">
        <SegmentedControl
          size="sm"
          ariaLabel="Network view"
          options={views}
          value={network.view}
          testId="mesh-network-subview"
          onChange={(value) => {
            // The control reports a plain string. Looking it up gives a typed view, and a string
            // that isn't in the list sends nothing.
            const view = views.find((known) => known.value === value)?.value
            if (view) change(here, { view })
          }}
        />
        <p>
          {nodes.filter(({ online }) => online).length} online · {countOf(hostedStobas.length, 'stoba')} ·{' '}
          {hosts.length} paired
        </p>
      </div>
      {network.pairingCode && (
        <CodeToCopy
          title="Pairing code"
          detail="Enter in Desktop"
          code={network.pairingCode}
          testId="mesh-pairing-code"
          onDismiss={() => send(Msg.DismissedPairingCode())}
        />
      )}
      <View {...here} topology={topology} />
    </div>
  )
}

/**
 * Callers send just the fields that they change, which is why the choice is partial.
 */
const change = ({ send }: Shown, choice: Partial<NetworkChoice>) => send(Msg.ChangedNetwork({ choice }))

/**
 * The topology is passed beside the model because `NetworkTab` has already checked it, so the
 * views can rely on it being there.
 */
type ViewProps = Shown & { topology: MeshTopology }

const View = (props: ViewProps) => {
  switch (props.model.network.view) {
    case 'graph':
      return <Graph {...props} />
    case 'swarm':
      return <Swarm {...props} />
    case 'fleets':
      return <Fleets {...props} />
  }
}

/** A window that has no room beside the graph shows what it tells below it. */
const NARROW_PX = 720

/**
 * The graph gets its state from the model and reports each new state whole through `onState`, so
 * it has to be stored for a selection or other change to show. The root is the first node with the
 * role `hub`, or else the first node. `compact` is read from the window while drawing, so a new
 * width counts from the next redraw. `running` is undefined until the earning status or the
 * overview has told.
 */
const Graph = ({ topology: { edges, nodes }, ...here }: ViewProps) => {
  const { model, send } = here
  const { detailsOpen, graph } = model.network
  // Also ensures that there is a first node to fall back on as the root.
  if (nodes.length === 0) return <NoComputers {...here} detail="Pair Desktop to join" />
  // The id can outlive its node when a newer topology no longer has it. Then nothing is found and
  // no inspector is drawn.
  const selected = nodes.find(({ id }) => id === graph.selectedId)
  return (
    <SplineGraph
      label="Zadiz Urur"
      nodes={nodes}
      edges={edges}
      rootId={(nodes.find(({ role }) => role === 'hub') ?? nodes[0])?.id}
      layout="radial"
      running={isEarning(model)}
      compact={window.innerWidth < NARROW_PX}
      state={graph}
      inspector={
        selected && (
          <NodeCard
            node={selected}
            detailsOpen={detailsOpen}
            onDetails={(open) => change(here, { detailsOpen: open })}
            onTry={() => send(Msg.ClickedNodeAction({ id: selected.id }))}
          />
        )
      }
      onState={(state) => change(here, { graph: state })}
    />
  )
}

/**
 * The action is the opposite of what the model is doing now: `pause` while it is seeding, `resume`
 * otherwise. Work is named by model, such as `seed:x` for the id `x`, so one button shows as
 * loading while the others stay usable.
 */
const Swarm = ({ topology: { swarmModels }, model, send }: ViewProps) => {
  // Without the desktop bridge the list can still be read, but its rows have no button and an
  // invitation to install Desktop stands above it.
  const canSeed = hasDesktopBridge()
  return (
    <>
      {!canSeed && (
        <div class="vx-mesh-head" data-testid="mesh-swarm-desktop-cta">
          <h2>Desktop seeder</h2>
          <p>Install Desktop to seed</p>
          <LinkButton href="/" size="sm" testId="mesh-install-desktop-link">
            Install Desktop
          </LinkButton>
        </div>
      )}
      <SettingsSection
        title="Pinned models"
        rows={
          swarmModels.length > 0 ? (
            swarmModels.map(({ id, name, seeders, seeding, sizeLabel }) => (
              <Row
                key={id}
                size="settings"
                ring={{ state: seeding ? 'semantic' : 'idle' }}
                title={name}
                subtitle={`${sizeLabel}, ${countOf(seeders, 'seeder')}`}
                control={
                  canSeed && (
                    <Button
                      color="secondary"
                      variant="outline"
                      size="sm"
                      loading={model.working.includes(`seed:${id}`)}
                      testId={`mesh-swarm-seed-${id}`}
                      onClick={() =>
                        send(Msg.ClickedToggleSwarmSeed({ modelId: id, action: seeding ? 'pause' : 'resume' }))
                      }
                    >
                      {seeding ? 'Pause' : 'Seed'}
                    </Button>
                  )
                }
              />
            ))
          ) : (
            <Row size="settings" ring={{}} title="No swarm models" testId="mesh-network-swarm-empty" />
          )
        }
      />
    </>
  )
}

/**
 * The title is the name of the first fleet, or a general one if there is none, while the rows list
 * the hosts of the whole topology. With two of three hosts online the head reads "2 of 3 online".
 * Missing hardware or platform is filtered out of a row's subtitle, so no empty part is left
 * between the dots. "Synced" is just a label: the button can still be clicked to sync again.
 */
const Fleets = ({ topology: { fleets, hosts }, ...here }: ViewProps) => {
  const { model, send } = here
  // Looks at hosts, not nodes, so this view can be empty while the graph has computers to show.
  if (hosts.length === 0) return <NoComputers {...here} detail="Pair Desktop to sync" />
  const { fleetSynced } = model.network
  return (
    <>
      <div class="vx-mesh-head">
        <h2>{fleets[0]?.name ?? 'Private fleet'}</h2>
        <p>{`${hosts.filter(({ online }) => online).length} of ${hosts.length} online`}</p>
        <PairButton {...here} />
        <Button
          size="sm"
          loading={model.working.includes('fleet')}
          testId="mesh-fleet-sync-cta"
          onClick={() => send(Msg.ClickedSyncFleet())}
        >
          {fleetSynced ? 'Synced' : 'Sync'}
        </Button>
      </div>
      <SettingsSection
        title="Computers"
        hideTitle
        rows={hosts.map(({ hardware, hostId, label, online, platform, seededCount }) => (
          <Row
            key={hostId}
            size="settings"
            ring={online ? { state: 'semantic' } : { state: 'idle' }}
            title={label}
            subtitle={[hardware, platform, `${countOf(seededCount, 'model')} seeded`].filter(Boolean).join(' · ')}
            control={online ? 'Online' : 'Offline'}
          />
        ))}
      />
    </>
  )
}

/**
 * Stands in for both the graph and the fleets when they are empty; the caller's `detail` says what
 * pairing would bring there.
 */
const NoComputers = ({ detail, ...here }: Shown & { detail: string }) => (
  <SettingsSection
    title="Computers"
    hideTitle
    rows={
      <Row
        size="settings"
        ring={{}}
        title="No paired workstations"
        subtitle={detail}
        control={<PairButton {...here} solid />}
        testId="mesh-network-empty"
      />
    }
  />
)

/**
 * Solid where it is the only thing to do, in the empty state, and outlined beside the Sync button.
 * Both forms send the same message and share the work name 'pair'.
 */
const PairButton = ({ model, send, solid }: Shown & { solid?: boolean }) => (
  <Button
    {...(solid ? {} : ({ color: 'secondary', variant: 'outline' } as const))}
    size="sm"
    loading={model.working.includes('pair')}
    testId="mesh-pair-device"
    onClick={() => send(Msg.ClickedPairDevice())}
  >
    Pair device
  </Button>
)
