import path from 'node:path'
import { noDownload } from '#shared/contracts/local-model.ts'
import {
  decodeSwarmSeedingSnapshot,
  type SwarmPeer,
  type SwarmSeedingStatus,
  type SwarmTracker,
  type SwarmTransfer,
} from '#shared/contracts/swarm.ts'
import { redactMagnet, redactTrackerCredentials } from './redact-swarm.ts'

export interface HelperRows {
  readonly discovery: SwarmSeedingStatus['discovery']
  readonly trackers: readonly SwarmTracker[]
  readonly torrents: readonly SwarmTransfer[]
  readonly peers: readonly SwarmPeer[]
}

/** The lists in a line of the helper, without the secrets that magnet links and errors can hold. */
export function readHelperRows(record: unknown): HelperRows {
  const { discovery, peers = [], torrents = [], trackers = [] } = decodeSwarmSeedingSnapshot(record, noDownload, [])
  const shown = torrents.map((torrent) => ({
    ...torrent,
    files: torrent.files.length > 0 ? torrent.files : [onlyFileOf(torrent)],
    magnet: redactMagnet(torrent.magnet),
    error: redactTrackerCredentials(torrent.error),
  }))
  return { discovery, peers, trackers, torrents: shown }
}

/** What the helper shares is one file each, which it doesn't list again. */
const onlyFileOf = ({ filePath, piecesRoot, sha256, totalBytes, verifiedBytes }: SwarmTransfer) => ({
  path: filePath,
  relativePath: path.basename(filePath),
  bytes: totalBytes,
  sha256,
  piecesRoot,
  verified: totalBytes > 0 && verifiedBytes >= totalBytes,
})
