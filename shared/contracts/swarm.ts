import { numberOf, recordOf, textOf } from '../json/fields.ts'
import {
  flag,
  list,
  maybeFlag,
  maybeList,
  maybeRecord,
  oneOf,
  type Reader,
  recordReader,
  text,
} from '../json/readers.ts'
import type { LocalModelDownloadView, LocalModelVariantView } from './local-model.ts'

/** What the swarm client does: the model files it fetches and seeds, through whom, and how it is reached. */

/** Rates are bytes a second. */
export interface SwarmSeedingStatus {
  /** The person switched seeding on. */
  enabled: boolean
  pausedOnBattery: boolean
  activeTorrents: number
  connectedPeers: number
  uploadBytesPerSec: number
  uploadedBytesTotal: number
  /** The limits in MB/s; 0 is none. */
  maxUploadMbps: number
  maxDownloadMbps?: number
  /** Ask Hugging Face before the peers. */
  hfFirst: boolean
  driftmarkKeyConfigured: boolean
  /** The helper program was found. */
  binaryAvailable: boolean
  /** 0 while nothing is seeded. */
  listenPort?: number
  lanPeers?: number
  downloadBytesPerSec?: number
  pausedAll?: boolean
  discovery?: SwarmDiscovery
  trackers?: readonly SwarmTracker[]
  torrents?: readonly SwarmTransfer[]
  peers?: readonly SwarmPeer[]
}

/** How peers are found and how this machine is reached. */
export interface SwarmDiscovery {
  lsdEnabled: boolean
  lsdPort: number
  lsdAnnounces: number
  lsdPeerHits: number
  dhtEnabled: boolean
  dhtStatus: string
  dhtNodes: number
  dhtPeerHits: number
  stobaEnabled: boolean
  stobaStatus: string
  stobaRelays: number
  stobaBeacons: number
  stobaPeerHits: number
  /** The router forwards the port. */
  natMapped?: boolean
  natProtocol?: string
  externalPort?: number
  utpEnabled?: boolean
  holepunchAttempts?: number
  holepunchHits?: number
}

export interface SwarmTracker {
  /** Without the secrets that a tracker address can hold. */
  url: string
  tier: number
  protocol: 'udp' | 'http' | 'https'
  status: 'idle' | 'ok' | 'announcing' | 'error' | 'disabled'
  seeders: number
  leechers: number
  completed: number
  intervalSec: number
  /** 0 when unknown. */
  lastAnnounceMs: number
  nextAnnounceMs: number
}

export interface SwarmPeer {
  id: string
  torrentId: string
  endpoint: string
  isLan: boolean
  client: string
  protocol: string
  amChoking: boolean
  amInterested: boolean
  peerChoking: boolean
  peerInterested: boolean
  pipelineDepth: number
  downloadBytesPerSec: number
  uploadBytesPerSec: number
  downloadedBytes: number
  uploadedBytes: number
}

export type TorrentEdition = 'v2' | 'hybrid' | 'v1'

/** One model file that is fetched or seeded. */
export interface SwarmTransfer {
  id: string
  displayName: string
  filePath: string
  edition: TorrentEdition
  totalBytes: number
  /** Bytes whose pieces were checked. */
  verifiedBytes: number
  pieceLength: number
  pieceCount: number
  /** One bit for each piece that is here, the first in the highest bit of the first byte. */
  bitfieldHex: string
  activePieces: readonly SwarmActivePiece[]
  /** The check of the model file's header; `raw` when there is none for this file. */
  headerGate: 'admitted' | 'pending' | 'rejected' | 'raw'
  /** `unshared`: it's whole, and nobody else gets it. */
  state: 'downloading' | 'verifying' | 'seeding' | 'paused' | 'error' | 'unshared'
  downloadBytesPerSec: number
  uploadBytesPerSec: number
  uploadedBytes: number
  /** Where the bytes came from. Peers on the local network count as swarm too. */
  swarmBytes: number
  hfBytes: number
  lanBytes: number
  piecesRoot: string
  btih: string
  btmh: string
  sha256: string
  magnet: string
  seeders: number
  leechers: number
  connectedPeers: number
  lanPeers: number
  error: string
  files: readonly SwarmTransferFile[]
}

export interface SwarmActivePiece {
  index: number
  source: 'swarm' | 'hf'
  receivedBlocks: number
  totalBlocks: number
}

export interface SwarmTransferFile {
  path: string
  relativePath: string
  bytes: number
  sha256: string
  piecesRoot: string
  verified: boolean
}

/**
 * Reads what the swarm client does, from the snapshot of the models on this machine. A model that is being fetched and
 * that the client doesn't list yet gets a transfer of its own.
 */
export function decodeSwarmSeedingSnapshot(
  value: unknown,
  download: LocalModelDownloadView,
  variants: readonly LocalModelVariantView[],
): SwarmSeedingStatus {
  const status = readSeeding(value)
  const provisional = provisionalTransfer(download, variants)
  const { torrents = [], downloadBytesPerSec } = status
  if (!provisional || torrents.some(({ id }) => id === provisional.id)) {
    return { ...status, downloadBytesPerSec: downloadBytesPerSec ?? provisional?.downloadBytesPerSec }
  }
  return {
    ...status,
    torrents: [provisional, ...torrents],
    // What the client tells is the speed of its own transfers.
    downloadBytesPerSec: (downloadBytesPerSec ?? 0) + provisional.downloadBytesPerSec,
  }
}

const amount: Reader<number> = (value) => Math.max(0, numberOf(value) ?? 0)
const maybeAmount: Reader<number | undefined> = (value) => (numberOf(value) === undefined ? undefined : amount(value))
const maybeWhole: Reader<number | undefined> = (value) =>
  numberOf(value) === undefined ? undefined : Math.trunc(amount(value))

const readDiscovery = recordReader<SwarmDiscovery>({
  lsdEnabled: flag(),
  lsdPort: amount,
  lsdAnnounces: amount,
  lsdPeerHits: amount,
  dhtEnabled: flag(),
  dhtStatus: text('disabled'),
  dhtNodes: amount,
  dhtPeerHits: amount,
  stobaEnabled: flag(),
  stobaStatus: text('disabled'),
  stobaRelays: amount,
  stobaBeacons: amount,
  stobaPeerHits: amount,
  natMapped: maybeFlag,
  natProtocol: (value) => textOf(value)?.trim().toLowerCase() || undefined,
  externalPort: maybeWhole,
  utpEnabled: maybeFlag,
  holepunchAttempts: maybeWhole,
  holepunchHits: maybeWhole,
})

const readTracker = recordReader<SwarmTracker>({
  url: (value) => redactTrackerUrlForDisplay(text()(value)),
  tier: amount,
  protocol: oneOf(['udp', 'http', 'https'], 'udp'),
  status: oneOf(['idle', 'ok', 'announcing', 'error', 'disabled'], 'idle'),
  seeders: amount,
  leechers: amount,
  completed: amount,
  intervalSec: amount,
  lastAnnounceMs: amount,
  nextAnnounceMs: amount,
})

/** A tracker without a tier has that of its place in the list. */
function readTrackers(value: unknown): readonly SwarmTracker[] | undefined {
  return maybeList(recordOf)(value)
    ?.map((told, tier) => readTracker({ tier, ...told }))
    .filter(({ url }) => url !== '')
}

const readPeer = recordReader<SwarmPeer>({
  id: text(),
  torrentId: text(),
  endpoint: text(),
  isLan: flag(),
  client: (value) => textOf(value) || 'Unknown',
  protocol: (value) => textOf(value) || 'BEP 52 v2',
  amChoking: flag(),
  amInterested: flag(),
  peerChoking: flag(),
  peerInterested: flag(),
  pipelineDepth: amount,
  downloadBytesPerSec: amount,
  uploadBytesPerSec: amount,
  downloadedBytes: amount,
  uploadedBytes: amount,
})

const readActivePiece = recordReader<SwarmActivePiece>({
  index: amount,
  source: oneOf(['swarm', 'hf'], 'swarm'),
  receivedBlocks: amount,
  totalBlocks: (value) => Math.max(1, amount(value)),
})

const readFile = recordReader<SwarmTransferFile>({
  path: text(),
  relativePath: text(),
  bytes: amount,
  sha256: text(),
  piecesRoot: text(),
  verified: flag(true),
})

const readTransferFields = recordReader<SwarmTransfer>({
  id: (value) => text()(value).trim(),
  displayName: text(),
  filePath: text(),
  edition: oneOf(['v2', 'hybrid', 'v1'], 'v2'),
  totalBytes: amount,
  verifiedBytes: amount,
  pieceLength: amount,
  pieceCount: amount,
  bitfieldHex: text(),
  activePieces: list(maybeRecord(readActivePiece)),
  headerGate: oneOf(['admitted', 'pending', 'rejected', 'raw'], 'raw'),
  state: oneOf(['downloading', 'verifying', 'seeding', 'paused', 'error', 'unshared'], 'seeding'),
  downloadBytesPerSec: amount,
  uploadBytesPerSec: amount,
  uploadedBytes: amount,
  swarmBytes: amount,
  hfBytes: amount,
  lanBytes: amount,
  piecesRoot: text(),
  btih: text(),
  btmh: text(),
  sha256: text(),
  magnet: text(),
  seeders: amount,
  leechers: amount,
  connectedPeers: amount,
  lanPeers: amount,
  error: text(),
  files: list(maybeRecord(readFile)),
})

function readTransfer(value: unknown): SwarmTransfer | null {
  const transfer = readTransferFields(value)
  const { filePath } = transfer
  const id = transfer.id || filePath
  if (!id) return null
  const files = transfer.files.map((file) => ({
    ...file,
    path: file.path || filePath,
    relativePath: file.relativePath || lastPart(filePath),
  }))
  return { ...transfer, id, displayName: transfer.displayName || lastPart(filePath || id), files }
}

const lastPart = (path: string) => path.split(/[/\\]/).at(-1) ?? ''

const readSeeding = recordReader<SwarmSeedingStatus>({
  enabled: flag(true),
  pausedOnBattery: flag(),
  activeTorrents: amount,
  connectedPeers: amount,
  uploadBytesPerSec: amount,
  uploadedBytesTotal: amount,
  maxUploadMbps: (value) => maybeAmount(value) ?? 10,
  maxDownloadMbps: maybeAmount,
  hfFirst: flag(),
  driftmarkKeyConfigured: flag(),
  binaryAvailable: flag(),
  listenPort: maybeAmount,
  lanPeers: maybeAmount,
  downloadBytesPerSec: maybeAmount,
  pausedAll: maybeFlag,
  discovery: maybeRecord(readDiscovery),
  trackers: readTrackers,
  torrents: maybeList(readTransfer),
  peers: (value) =>
    maybeList(maybeRecord(readPeer))(value)
      ?.filter(({ endpoint }) => endpoint !== '')
      .map((peer) => ({ ...peer, id: peer.id || peer.endpoint })),
})

/** The address without what only its owner may see: a user and password, a key in the path, a query. */
export function redactTrackerUrlForDisplay(url: string): string {
  const address = url.trim()
  if (!address) return ''
  const [, scheme, authority = '', path = ''] = /^(.+?:\/\/)([^/?#]*)([^?#]*)/.exec(address) ?? []
  const host = authority.slice(authority.lastIndexOf('@') + 1)
  if (!scheme || !host) return '<redacted>'
  if (['', '/', '/announce', '/scrape'].includes(path)) return scheme + host + path
  return `${scheme}${host}/<redacted>${/\/(announce|scrape)$/.exec(path)?.[0] ?? ''}`
}

const PIECE_BYTES = 1_048_576
const MOST_PIECES = 256
/** The first bytes of a model file, by which it is recognised. */
const HEADER_BYTES = 65_536

function provisionalTransfer(
  download: LocalModelDownloadView,
  variants: readonly LocalModelVariantView[],
): SwarmTransfer | null {
  const { variantId: id, phase, downloadedBytes: verifiedBytes, source, swarmBytes = 0, hfBytes = 0 } = download
  if (!id || phase === 'idle') return null
  const variant = variants.find((known) => known.id === id)
  const filePath = variant?.fileName || id
  const totalBytes = download.totalBytes || (variant?.expectedBytes ?? 0)
  const pieceCount = Math.min(MOST_PIECES, Math.ceil(totalBytes / PIECE_BYTES))
  const done = totalBytes > 0 ? Math.min(pieceCount, Math.floor((verifiedBytes / totalBytes) * pieceCount)) : 0
  const isFetching = phase === 'downloading'
  return {
    id,
    displayName: variant?.name || id,
    filePath,
    edition: 'v2',
    totalBytes,
    verifiedBytes,
    pieceLength: PIECE_BYTES,
    pieceCount,
    bitfieldHex: bitfieldOf(done),
    activePieces:
      isFetching && done < pieceCount
        ? [{ index: done, source: source === 'huggingface' ? 'hf' : 'swarm', receivedBlocks: 1, totalBlocks: 2 }]
        : [],
    headerGate: verifiedBytes >= HEADER_BYTES ? 'admitted' : 'pending',
    state: phase,
    downloadBytesPerSec: isFetching ? download.bytesPerSec : 0,
    uploadBytesPerSec: 0,
    uploadedBytes: 0,
    swarmBytes,
    hfBytes,
    lanBytes: source === 'lan' ? swarmBytes : 0,
    piecesRoot: '',
    btih: '',
    btmh: '',
    sha256: '',
    magnet: '',
    seeders: download.seeders ?? 0,
    leechers: 0,
    connectedPeers: download.connectedPeers ?? 0,
    lanPeers: download.lanPeers ?? 0,
    error: '',
    files: [
      {
        path: filePath,
        relativePath: filePath,
        bytes: totalBytes,
        sha256: '',
        piecesRoot: '',
        verified: phase === 'verifying' && download.verifyPct >= 100,
      },
    ],
  }
}

/** The first `done` bits are set. */
function bitfieldOf(done: number): string {
  const rest = done % 8
  const last = rest > 0 ? ((0xff << (8 - rest)) & 0xff).toString(16).padStart(2, '0') : ''
  return 'ff'.repeat(Math.floor(done / 8)) + last
}
