/*
 * Draws this machine in the middle of a radial graph with an edge to each connected peer, and
 * beside it a card for the selected node. The seeding status feeds both: its peers become nodes
 * and edges, while the card looks the selected id up in the same status on each render. The
 * selection itself is the caller's, coming in as `state` and going out through `onState`.
 */
import { perItem } from '#platform/page/index.ts'
import type { SwarmPeer, SwarmSeedingStatus } from '#shared/contracts/swarm.ts'
import { countOf, formatBytes, formatBytesPerSec } from '../../base/format.ts'
import type { GraphNode, GraphState } from '../../ui/graph/graph.ts'
import { InspectorCard } from '../../ui/graph/inspector-card.tsx'
import { SplineGraph } from '../../ui/graph/spline-graph.tsx'

export interface SwarmPeerGraphProps {
  readonly seeding: SwarmSeedingStatus
  readonly state: GraphState
  /** An action is under way. */
  readonly busy?: boolean
  readonly testId?: string
  readonly onState: (state: GraphState) => void
  readonly onPauseAll: () => void
  readonly onResumeAll: () => void
  readonly onOpenTransfer: (transferId: string) => void
}

/** This machine and the peers with which it shares models. */
export const SwarmPeerGraph = (props: SwarmPeerGraphProps) => {
  const { seeding, state, testId = 'swarm-graph', onState } = props
  const peers = seeding.peers ?? noPeers
  return (
    <>
      <SplineGraph
        {...graphOf(peers)}
        {...roomIn(window.innerWidth)}
        label="Swarm"
        rootId={you.id}
        layout="radial"
        running={peers.some(isActive)}
        state={state}
        inspector={<NodeCard {...props} />}
        testId={testId}
        onState={onState}
      />
      {peers.length === 0 && <p class="vx-swarm-stage-none">{nobody}</p>}
    </>
  )
}

const nobody = 'Nobody is connected yet.'
/**
 * One shared array, so that a status without peers hands `graphOf` the same argument on every
 * render.
 */
const noPeers: readonly SwarmPeer[] = []
/**
 * Its id ties the parts together: the graph is rooted at it, the edges start from it, and
 * `NodeCard` tells by it that the own card is wanted.
 */
const you: GraphNode = { id: 'you', label: 'You', kind: 'person', ring: 'current' }
const isActive = (peer: SwarmPeer) => peer.downloadBytesPerSec > 0 || peer.uploadBytesPerSec > 0
const nameOf = ({ client }: SwarmPeer) => client || 'Peer'

const graphOf = perItem((peers: readonly SwarmPeer[]) => ({
  nodes: [
    you,
    ...peers.map((peer): GraphNode => {
      const { ring, label } = stateOf(peer)
      return { id: peer.id, label: nameOf(peer), group: peer.isLan ? 'lan' : 'wan', ring, stateLabel: label }
    }),
  ],
  edges: peers.map(({ id }) => ({ from: you.id, to: id })),
}))

/**
 * Activity goes before the kind of network: a local peer that moves data is 'working', and turns
 * 'ok' only once both rates are 0.
 */
function stateOf(peer: SwarmPeer) {
  if (isActive(peer)) return { ring: 'working', label: 'Transferring' } as const
  return peer.isLan
    ? ({ ring: 'ok', label: 'Local network' } as const)
    : ({ ring: 'idle', label: 'Connected' } as const)
}

/**
 * Up to 560 px the graph gets the window's width less 48, but at least 288: a window of 500 gives
 * 452, one of 320 gives 288 and not 272. From 561 on nothing is set.
 */
const NARROW_PX = 560
const SIDES_PX = 48
const LEAST_PX = 288

/** A narrow window gets a graph that fits it. */
const roomIn = (windowPx: number) =>
  windowPx <= NARROW_PX ? { compact: true, fitWidth: Math.max(LEAST_PX, windowPx - SIDES_PX) } : {}

/** What there is to know of the selected node, and the one thing to do with it. */
const NodeCard = ({ seeding, state, ...props }: SwarmPeerGraphProps) => {
  // Has to come before the search, since this machine isn't in the list of peers.
  if (state.selectedId === you.id) return <OwnCard seeding={seeding} {...props} />
  const { peers = [], torrents = [] } = seeding
  const peer = peers.find(({ id }) => id === state.selectedId)
  // Nothing is selected, or the selected peer has left since: then there is no card.
  if (!peer) return null
  // A peer may belong to no listed transfer. The card then says just that it is connected, and has
  // no button.
  const transfer = torrents.find(({ id }) => id === peer.torrentId)
  // 'ok' goes to the ring as a semantic tone, the other two as states of their own.
  const { ring, label } = stateOf(peer)
  const sharing = isActive(peer) ? 'Sharing a transfer with you now.' : 'Shares a transfer with you.'
  return (
    <InspectorCard
      testId="swarm-node-card"
      name={nameOf(peer)}
      ring={ring === 'ok' ? { state: 'semantic', tone: ring, label } : { state: ring, label }}
      bullets={[
        peer.isLan ? 'Local network' : 'Internet',
        ...ratesOf(peer),
        `${formatBytes(peer.downloadedBytes + peer.uploadedBytes)} moved`,
      ]}
      summary={transfer ? sharing : 'Connected to you.'}
      action={transfer && { label: 'Show transfer', onPress: () => props.onOpenTransfer(transfer.id) }}
    />
  )
}

const OwnCard = ({ seeding, busy, onPauseAll, onResumeAll }: Omit<SwarmPeerGraphProps, 'state'>) => {
  // A count of 0 or none at all gives way to the length of the list, so the card doesn't deny
  // peers that are drawn.
  const { pausedAll, peers = [], torrents = [], connectedPeers } = seeding
  return (
    <InspectorCard
      testId="swarm-node-card"
      name="You"
      ring={{ state: 'active', label: 'You' }}
      bullets={[
        countOf(connectedPeers || peers.length, 'peer'),
        countOf(torrents.length, 'transfer'),
        ...ratesOf(seeding),
      ]}
      summary={
        pausedAll
          ? 'Every transfer is paused.'
          : peers.length > 0
            ? 'This machine shares with every peer shown.'
            : nobody
      }
      action={
        torrents.length > 0
          ? {
              label: pausedAll ? 'Resume all' : 'Pause all',
              disabled: busy,
              onPress: pausedAll ? onResumeAll : onPauseAll,
            }
          : undefined
      }
    />
  )
}

/**
 * Serves a single peer as well as the whole status, which carry the same two rates. A missing
 * download rate reads as 0.
 */
const ratesOf = (rates: Pick<SwarmSeedingStatus, 'downloadBytesPerSec' | 'uploadBytesPerSec'>) => [
  `${formatBytesPerSec(rates.downloadBytesPerSec ?? 0)} down`,
  `${formatBytesPerSec(rates.uploadBytesPerSec)} up`,
]
