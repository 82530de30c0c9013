import type { LocalModelSnapshot } from '#shared/contracts/local-model.ts'
import type { SwarmTransfer } from '#shared/contracts/swarm.ts'
import {
  normalizeSwarmSeedingSnapshot,
  type SwarmSummary,
  type SwarmSummaryTorrent,
  sanitizeSwarmDisplayName,
} from '#shared/contracts/swarm-summary.ts'

type Row = Omit<SwarmSummaryTorrent, 'btmh' | 'btih' | 'piecesRoot' | 'pieceCount'> &
  Partial<Pick<SwarmTransfer, 'btmh' | 'btih' | 'piecesRoot' | 'pieceCount'>>

/** What the account's other devices may know of the models that come and go here: names and figures, no paths or keys. */
export function summarizeSwarmForHost(snapshot: LocalModelSnapshot, updatedAtMs: number): SwarmSummary {
  const { download, swarmSeeding: seeding } = snapshot
  const known = (seeding?.torrents ?? []).flatMap(rowOf)
  const coming = downloadRow(snapshot)
  const isListed = known.some(
    ({ displayName, state }) =>
      isMoving(state) && sanitizeSwarmDisplayName(displayName).toLowerCase() === coming?.displayName.toLowerCase(),
  )
  const rows = coming && !isListed ? [...known, coming] : known
  const sum = (name: 'downloadBytesPerSec' | 'uploadBytesPerSec') => rows.reduce((total, row) => total + row[name], 0)
  const most = (name: 'connectedPeers' | 'lanPeers') =>
    Math.max(seeding?.[name] ?? 0, download.active ? (download[name] ?? 0) : 0)
  const { discovery, trackers = [] } = seeding ?? {}
  return normalizeSwarmSeedingSnapshot({
    ...seeding,
    activeTorrents: Math.max(seeding?.activeTorrents ?? 0, rows.length),
    downloadingCount: rows.filter(({ state }) => isMoving(state)).length,
    seedingCount: rows.filter(({ state }) => state === 'seeding').length,
    connectedPeers: most('connectedPeers'),
    lanPeers: most('lanPeers'),
    downloadBytesPerSec: Math.max(seeding?.downloadBytesPerSec ?? 0, sum('downloadBytesPerSec')),
    dhtNodes: discovery?.dhtNodes,
    lsdPeerHits: discovery?.lsdPeerHits,
    nipStobaPeerHits: discovery?.stobaPeerHits,
    trackersOk: trackers.filter(({ status }) => status === 'ok').length,
    trackersTotal: trackers.length,
    updatedAtMs,
    torrents: rows,
  })!
}

const isMoving = (state: Row['state']) => state === 'downloading' || state === 'verifying'

/** None for a file that stays with this computer. */
function rowOf(torrent: SwarmTransfer): Row | [] {
  const { btmh, displayName, filePath, piecesRoot, state, totalBytes, verifiedBytes } = torrent
  if (state === 'unshared') return []
  const isWhole = totalBytes > 0 && verifiedBytes >= totalBytes
  return {
    ...torrent,
    state,
    displayName: displayName || filePath,
    sourceMix: sourceMixOf(torrent),
    merkleVerified: isWhole && Boolean(piecesRoot || btmh),
  }
}

function sourceMixOf({ connectedPeers, hfBytes, lanBytes, lanPeers, swarmBytes }: SwarmTransfer): Row['sourceMix'] {
  if (hfBytes > 0) return swarmBytes > 0 || lanBytes > 0 ? 'swarm+hf' : 'hf'
  const isFromLan = lanBytes > 0 && swarmBytes <= lanBytes
  return isFromLan || (connectedPeers > 0 && lanPeers >= connectedPeers) ? 'lan' : 'swarm'
}

const sourceMixes = { lan: 'lan', swarm: 'swarm', 'swarm+hf': 'swarm+hf', huggingface: 'hf' } as const

/** A model of the catalogue that is just being fetched or checked. The swarm may list it, too. */
function downloadRow({ download, variants }: LocalModelSnapshot): Row | null {
  const { active, phase, source = 'swarm', variantId } = download
  if (!active || (phase !== 'downloading' && phase !== 'verifying')) return null
  const fileName = variants.find(({ id }) => id === variantId)?.fileName
  return {
    id: variantId ?? '',
    displayName: sanitizeSwarmDisplayName(fileName ?? variantId, 'local-model.gguf'),
    edition: 'v2',
    state: phase,
    totalBytes: download.totalBytes,
    verifiedBytes: download.downloadedBytes,
    downloadBytesPerSec: download.bytesPerSec,
    uploadBytesPerSec: 0,
    uploadedBytes: 0,
    seeders: download.seeders ?? 0,
    connectedPeers: download.connectedPeers ?? 0,
    sourceMix: sourceMixes[source],
    merkleVerified: false,
  }
}
