/*
 * Shows one computer's last swarm summary at a time, with a list to switch between computers.
 * Hosts come in through props; those without a summary are filtered out, and hostToShow settles
 * which of the rest is displayed. The model holds only what belongs to the view: the choice, the
 * opened rows and a clock. Nothing is fetched here: a refresh is passed on as an event, and newer
 * figures can only arrive as new props.
 */
import { component, every, set, tagged } from '#platform/page/index.ts'
import type { SwarmSummary } from '#shared/contracts/swarm-summary.ts'
import { formatBytes, formatBytesPerSec } from '../../base/format.ts'
import { Advanced } from '../../ui/controls/rows/advanced.tsx'
import { Row, RowList } from '../../ui/controls/rows/row.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { StatusRing } from '../../ui/primitives/status-ring.tsx'
import { type AnyHost, hasTold, hostFreshnessLabel, hostToShow, type MonitoredHost } from './monitored-host.ts'
import { MonitoredTransfer } from './monitored-transfer.tsx'
import './monitor.css'

interface SwarmMonitorShape {
  props: { hosts: readonly AnyHost[] }
  model: {
    /**
     * Null until the person chooses. The id may name a host that is no longer listed; it is kept,
     * so the choice holds again if that host returns.
     */
    hostId: string | null
    /** A model file has the same id on all computers. */
    openTransfers: readonly string[]
    advancedOpen: boolean
    /**
     * Milliseconds since the epoch, to be compared with the hosts' lastSeenMs and updatedAtMs.
     * Labels use this value and not Date.now(), so that the whole view shares one moment.
     */
    now: number
  }
  messages: {
    SwarmReadOnlySelectedHost: { hostId: string }
    SwarmReadOnlyToggledRow: { id: string }
    ToggledAdvanced: { open: boolean }
    PressedRefresh: {}
    Ticked: {}
  }
  events: {
    /** The person wants to know how the computers are now. */
    WantedNews: {}
  }
}
const Msg = tagged<SwarmMonitorShape['messages']>()
const Event = tagged<SwarmMonitorShape['events']>()

/**
 * Also bounds how late a label can be: a host that passes the two minutes of silence in
 * hostFreshnessLabel turns stale at the next tick, about five seconds later at most.
 */
const CLOCK_MS = 5000

/** What the account's computers fetch and share, for pages that run on none of them. */
export const SwarmMonitor = component<SwarmMonitorShape>('SwarmMonitor', {
  // The clock starts at the current time, so that ages are right before the first tick.
  init: () => ({ hostId: null, openTransfers: [], advancedOpen: false, now: Date.now() }),
  keep: { as: () => '', restore: (model) => set(model, { now: Date.now() }) },
  // Ages grow even when no new props arrive; without the tick 'Updated 10s ago' would stand still
  // and a silent host would not turn stale.
  subscriptions: () => [every('swarm/MonitorClock', CLOCK_MS, Msg.Ticked)],
  update: {
    SwarmReadOnlySelectedHost: (model, { hostId }) => set(model, { hostId }),
    SwarmReadOnlyToggledRow: (model, { id }) => {
      const others = model.openTransfers.filter((open) => open !== id)
      // If filtering made the list shorter, the row was open and is now closed. From ['a', 'b'],
      // 'a' gives ['b'], while 'c' removes nothing and gives ['a', 'b', 'c'].
      return set(model, { openTransfers: others.length < model.openTransfers.length ? others : [...others, id] })
    },
    ToggledAdvanced: (model, { open }) => set(model, { advancedOpen: open }),
    // Leaves the model alone; the owner has to act on the event.
    PressedRefresh: (model) => [model, Event.WantedNews()],
    Ticked: (model, _, __, { now }) => set(model, { now }),
  },
  view: ({ model, props, send }) => {
    // The guard also narrows the type, so the parts below can read swarmSummary without checking
    // it.
    const hosts = props.hosts.filter(hasTold)
    // Falls back from the chosen host to the first one online, then to the first in the list. It
    // is undefined only when no host has told anything, which leads to the 'No desktops' note.
    const shown = hostToShow(hosts, model.hostId)
    return (
      <main class="vx-swarm-monitor" aria-label="Swarm" data-testid="app-swarm-readonly-view">
        {shown ? (
          <section
            aria-label={`${shown.label}, read-only`}
            data-host-id={shown.id}
            data-host-stale={String(hostFreshnessLabel(shown, model.now).isStale)}
            data-testid="swarm-readonly-monitor"
          >
            <Hosts
              hosts={hosts}
              shown={shown}
              now={model.now}
              onChoose={(hostId) => send(Msg.SwarmReadOnlySelectedHost({ hostId }))}
              onRefresh={() => send(Msg.PressedRefresh())}
            />
            <Totals summary={shown.swarmSummary} />
            <Transfers
              summary={shown.swarmSummary}
              openIds={model.openTransfers}
              onToggle={(id) => send(Msg.SwarmReadOnlyToggledRow({ id }))}
            />
            <Advanced
              open={model.advancedOpen}
              testId="swarm-readonly-advanced"
              onOpenChange={(open) => send(Msg.ToggledAdvanced({ open }))}
            >
              <Network summary={shown.swarmSummary} />
            </Advanced>
          </section>
        ) : (
          <Note text="No desktops" testId="swarm-readonly-empty" />
        )}
      </main>
    )
  },
})

/**
 * The text says it all, so the ring is marked as decorative, and role="status" lets screen readers
 * announce the note.
 */
const Note = ({ text, testId }: { text: string; testId: string }) => (
  <p class="vx-swarm-monitor-note" role="status" data-testid={testId}>
    <StatusRing decorative />
    {text}
  </p>
)

interface HostsProps {
  readonly hosts: readonly MonitoredHost[]
  readonly shown: MonitoredHost
  readonly now: number
  readonly onChoose: (hostId: string) => void
  readonly onRefresh: () => void
}

/**
 * Comparing host with shown by identity works because shown is taken from this very list; a copied
 * host would lose both its selection and its refresh button.
 */
const Hosts = ({ hosts, shown, now, onChoose, onRefresh }: HostsProps) => (
  <RowList label="Desktops" dividers={false} testId="swarm-readonly-host-switcher">
    {hosts.map((host) => {
      const { text, isStale } = hostFreshnessLabel(host, now)
      // With a single host there is nothing to switch to, so its row is neither selectable nor
      // marked as selected, and it has a fixed test id.
      const canChoose = hosts.length > 1
      return (
        <Row
          key={host.id}
          size="settings"
          title={host.label}
          subtitle={text}
          ring={{ state: 'semantic', tone: isStale ? 'warn' : 'ok' }}
          selected={canChoose && host === shown}
          testId={canChoose ? `swarm-readonly-host-pill-${host.id}` : 'swarm-readonly-host'}
          control={
            host === shown && (
              <Button
                color="secondary"
                variant="ghost"
                size="sm"
                uniform
                testId="swarm-readonly-refresh-btn"
                attrs={{ 'aria-label': 'Refresh' }}
                onClick={onRefresh}
              >
                <Icon name="refresh" size={14} />
              </Button>
            )
          }
          onSelect={canChoose ? () => onChoose(host.id) : undefined}
        />
      )
    })}
  </RowList>
)

/**
 * These are the host's own totals, not sums over the rows below. A stale host keeps showing its
 * last figures.
 */
const Totals = ({ summary }: { summary: SwarmSummary }) => (
  <dl class="vx-swarm-monitor-totals" aria-label="Totals" data-testid="swarm-readonly-hud">
    <div>
      <dt>Download</dt>
      <dd data-testid="swarm-readonly-throughput">{formatBytesPerSec(summary.downloadBytesPerSec)}</dd>
    </div>
    <div>
      <dt>Upload</dt>
      <dd>{formatBytesPerSec(summary.uploadBytesPerSec)}</dd>
    </div>
    <div>
      <dt>Peers</dt>
      <dd data-testid="swarm-readonly-peers">{summary.connectedPeers}</dd>
    </div>
  </dl>
)

interface TransfersProps {
  readonly summary: SwarmSummary
  readonly openIds: readonly string[]
  readonly onToggle: (id: string) => void
}

/**
 * enabled matters only for the empty list, where it tells an idle swarm from one that is turned
 * off. Transfers that exist are listed either way.
 */
const Transfers = ({ summary: { torrents, enabled }, openIds, onToggle }: TransfersProps) =>
  torrents.length === 0 ? (
    <Note text={enabled ? 'Swarm idle' : 'Seeding off'} testId="swarm-readonly-no-torrents" />
  ) : (
    <RowList label="Transfers" dividers={false} testId="swarm-readonly-list">
      {torrents.map((torrent) => (
        <MonitoredTransfer
          key={torrent.id}
          transfer={torrent}
          isOpen={openIds.includes(torrent.id)}
          onToggle={() => onToggle(torrent.id)}
        />
      ))}
    </RowList>
  )

/** How the computer finds others, and what holds it back. */
const Network = ({ summary }: { summary: SwarmSummary }) => {
  const { activeTorrents, downloadingCount, seedingCount, nipStobaPeerHits } = summary
  // Each line doubles as its key, so the texts have to differ; their fixed words see to that. A
  // count of 0 for NIP-STOBA is still shown, and only an undefined one leaves the line out.
  const lines = [
    `${activeTorrents} swarms (${downloadingCount} dl · ${seedingCount} seed)`,
    `${summary.lanPeers} LAN peers`,
    `Uploaded ${formatBytes(summary.uploadedBytesTotal)}`,
    `DHT · ${summary.dhtNodes} nodes`,
    `LSD · ${summary.lsdPeerHits} hits`,
    ...(nipStobaPeerHits === undefined ? [] : [`NIP-STOBA · ${nipStobaPeerHits} hits`]),
    `Trackers · ${summary.trackersOk}/${summary.trackersTotal}`,
    `Power · ${powerText(summary)}`,
  ]
  return (
    <ul class="vx-swarm-monitor-facts" data-testid="swarm-readonly-discovery-pills">
      {lines.map((line) => (
        <li key={line}>{line}</li>
      ))}
    </ul>
  )
}

/**
 * The order matters: a pause on battery is named first, even if pausedAll is set too. A swarm that
 * isn't enabled reads as 'Paused', and 'AC' is what remains when no flag holds it back.
 */
function powerText({ pausedOnBattery, pausedAll, enabled }: SwarmSummary): string {
  if (pausedOnBattery) return 'Battery Paused'
  return pausedAll || !enabled ? 'Paused' : 'AC'
}
