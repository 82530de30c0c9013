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
  stobaEnabled?: boolean
  stobaStatus?: string
  stobaRelays?: number
  stobaBeacons?: number
  stobaPeerHits?: number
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
  state: 'downloading' | 'verifying' | 'seeding' | 'paused' | 'error'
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
