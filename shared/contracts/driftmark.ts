import type { TorrentEdition } from './swarm.ts'

/** What the Driftmark catalogue of model files answers. `error` says why `ok` is false. */

export interface DriftmarkSearchResult {
  ok: boolean
  query: string
  /** `ok`, `unavailable`, `unreachable`, or what the catalogue says. */
  onlineOutcome: string
  /** Size of the index that is searched without the network. */
  offlineEntries: number
  results: readonly DriftmarkSearchHit[]
  error?: string
}

export interface DriftmarkSearchHit {
  repoId: string
  sizeLabel: string
  seeders: number
  btih: string
  btmh: string
  magnet: string
  webseed: string
  commit: string
  source: 'driftmark' | 'offline_index' | 'both'
}

export interface DriftmarkRepoInfo {
  ok: boolean
  repoId: string
  revision: string
  btih: string
  magnet: string
  webseed: string
  torrent: string
  seeders: number
  leechers: number
  files: readonly { path: string; sha256: string }[]
  error?: string
}

/** A torrent file on this machine, opened to fetch what it names. */
export interface InspectedTorrent {
  ok: boolean
  torrentPath: string
  name: string
  edition: TorrentEdition
  pieceLength: number
  totalBytes: number
  hasPieceLayers: boolean
  btih: string
  btmh: string
  files: readonly { path: string; bytes: number; piecesRoot: string }[]
}

/** How publishing went, or would go (`dryRun`). */
export interface SwarmPublishReport {
  ok: boolean
  dryRun: boolean
  submitted: boolean
  listingStatus: string
  repo: string
  revision?: string
  license?: string
  httpStatus?: number
  challengedBlocks?: number
  blockProofParts?: number
  torrentPath: string
  torrentBytes: number
  totalBytes: number
  pieceLength: number
  btih: string
  btmh: string
  files: readonly SwarmPublishedFile[]
  error?: string
}

export interface SwarmPublishedFile {
  path: string
  bytes: number
  sha256: string
  piecesRoot: string
  leaf0Sha256: string
  merkleProofDepth: number
  merkleProofVerified: boolean
}
