/** One object for each line of output. Readers treat what is absent as zero, empty or unknown. */

export interface TrackerRecord {
  url: string
  tier: number
  protocol: string
  status: 'ok' | 'announcing' | 'error' | 'disabled' | 'idle'
  seeders: number
  leechers: number
  completed: number
  intervalSec: number
  lastAnnounceMs: number
  nextAnnounceMs: number
}

export interface PeerRecord {
  id: string
  torrentId?: string
  endpoint: string
  isLan: boolean
  client: string
  protocol: string
  amChoking: boolean
  amInterested: boolean
  peerChoking: boolean
  peerInterested: boolean
  /** Requests that are on their way. */
  pipelineDepth: number
  downloadBytesPerSec: number
  uploadBytesPerSec: number
  downloadedBytes: number
  uploadedBytes: number
}

export interface DiscoveryRecord {
  lsdEnabled: boolean
  lsdPort: number
  lsdAnnounces: number
  lsdPeerHits: number
  dhtEnabled: boolean
  dhtStatus: string
  dhtNodes: number
  dhtPeerHits: number
  stobaEnabled: false
  stobaStatus: string
}

export interface ActivePieceRecord {
  index: number
  source: 'hf' | 'swarm'
  receivedBlocks: number
  totalBlocks: number
}

/** Whether the beginning of the file is that of a model; `raw` when nobody asked. */
export type HeaderGate = 'admitted' | 'pending' | 'rejected' | 'raw'

/** How a download stands. */
export interface FetchRecord {
  phase: 'downloading' | 'downloaded'
  downloadedBytes: number
  verifiedBytes: number
  totalBytes: number
  bytesPerSec: number
  /** Where the bytes come from; `lan` when all peers are in the local network. */
  source: 'lan' | 'swarm' | 'swarm+hf' | 'huggingface'
  paused: boolean
  headerGate: HeaderGate
  swarmBytes: number
  hfBytes: number
  lanBytes: number
  connectedPeers: number
  lanPeers: number
  seeders: number
  leechers: number
  btih: string
  btmh: string
  piecesRoot: string
  pieceLength: number
  pieceCount: number
  bitfieldHex: string
  activePieces: readonly ActivePieceRecord[]
  peers: readonly PeerRecord[]
  trackers: readonly TrackerRecord[]
}

/** A file that is shared. */
export interface SharedFileRecord {
  id: string
  displayName: string
  filePath: string
  edition: 'v2'
  totalBytes: number
  verifiedBytes: number
  pieceLength: number
  pieceCount: number
  bitfieldHex: string
  headerGate: HeaderGate
  state: 'seeding' | 'verifying' | 'paused' | 'error'
  uploadBytesPerSec: number
  uploadedBytes: number
  piecesRoot: string
  btmh: string
  magnet: string
  leechers: number
  connectedPeers: number
  lanPeers: number
  error: string
}

type Acknowledgement =
  'paused' | 'resumed' | 'paused_torrent' | 'resumed_torrent' | 'verified' | 'reannounced' | 'limited' | 'dl_limited'

/** What happens while files are shared. */
export type SeedRecord =
  | {
      event: 'telemetry'
      listenPort: number
      activeTorrents: number
      connectedPeers: number
      lanPeers: number
      uploadBytesPerSec: number
      uploadedBytesTotal: number
      paused: boolean
      natMapped: false
      utpEnabled: false
      discovery: DiscoveryRecord
      trackers: readonly TrackerRecord[]
      torrents: readonly SharedFileRecord[]
      peers: readonly PeerRecord[]
    }
  | {
      event: 'added'
      path: string
      btmh: string
      piecesRoot: string
      bytes: number
      pieceLength: number
      listenPort: number
      activeTorrents: number
    }
  | { event: 'detached'; path: string; activeTorrents: number }
  | { event: Acknowledgement; key?: string }

/** The one answer of a command about the catalogue or a torrent file. */
export type CatalogueRecord = TorrentReport | PublishPreview

export interface TorrentReport {
  ok: true
  name: string
  edition: 'v1' | 'v2' | 'hybrid'
  pieceLength: number
  totalBytes: number
  hasPieceLayers: boolean
  btih: string
  btmh: string
  files: readonly { path: string; bytes: number; piecesRoot: string }[]
}

/** What would be published. */
export interface PublishPreview {
  ok: true
  dryRun: true
  submitted: false
  listingStatus: 'dry_run'
  repo: string
  quant?: string
  revision?: string
  license?: string
  torrentPath: string
  torrentBytes: number
  totalBytes: number
  pieceLength: number
  btih: ''
  btmh: string
  files: readonly {
    path: string
    bytes: number
    sha256: string
    piecesRoot: string
    /** Digest of the first block, and whether it leads to the root. */
    leaf0Sha256: string
    merkleProofDepth: number
    merkleProofVerified: boolean
  }[]
}

export const writeRecord = (record: FetchRecord | SeedRecord | CatalogueRecord): void => {
  process.stdout.write(`${JSON.stringify(record)}\n`)
}
