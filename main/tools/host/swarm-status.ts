/*
 * Turns the live seeding status into plain JSON records for an agent, one for the whole swarm and
 * one for a single torrent. Both functions only read what they are handed and keep nothing between
 * calls. The summary reshapes the torrents and copies named tracker fields, while the lookup hands
 * on the torrent it found unchanged, together with its connected peers.
 */
import path from 'node:path'
import type { SwarmSeedingStatus, SwarmTransfer } from '#shared/contracts/swarm.ts'
import type { JsonRecord } from '#shared/json/fields.ts'

/**
 * Has no lists; describeSwarm fills those in as empty ones.
 */
const nothingSeeded: SwarmSeedingStatus = {
  enabled: false,
  pausedOnBattery: false,
  binaryAvailable: false,
  driftmarkKeyConfigured: false,
  hfFirst: false,
  activeTorrents: 0,
  connectedPeers: 0,
  uploadBytesPerSec: 0,
  uploadedBytesTotal: 0,
  maxUploadMbps: 0,
}

/** How much is fetched and shared now, with whom, and which files. */
export function describeSwarm(
  swarm: SwarmSeedingStatus = nothingSeeded,
  { includePeers = true, includeTorrents = true } = {},
): JsonRecord {
  // What remains in `figures` is spread after the fixed zeros below, so real values replace them
  // and an absent figure still shows as 0 or false.
  const { trackers = [], torrents = [], peers = [], ...figures } = swarm
  return {
    ok: true,
    pausedAll: false,
    lanPeers: 0,
    downloadBytesPerSec: 0,
    maxDownloadMbps: 0,
    ...figures,
    totalBytes: torrents.reduce((total, torrent) => total + torrent.totalBytes, 0),
    trackers: trackers.map(({ url, status, seeders, leechers }) => ({ url, status, seeders, leechers })),
    ...(includeTorrents && { torrents: torrents.map(describeTorrent) }),
    ...(includePeers && { peers }),
  }
}

const describeTorrent = (torrent: SwarmTransfer) => {
  const { id, displayName, state, totalBytes, verifiedBytes, seeders, leechers, connectedPeers, error } = torrent
  const { uploadBytesPerSec, downloadBytesPerSec, uploadedBytes } = torrent
  // 2 of 3 bytes gives 67. A total of 0 gives 0 instead of NaN, and rounding can show 100 shortly
  // before the last byte is verified.
  const progressPct = totalBytes > 0 ? Math.min(100, Math.round((verifiedBytes / totalBytes) * 100)) : 0
  return {
    id,
    displayName,
    state,
    totalBytes,
    verifiedBytes,
    progressPct,
    seeders,
    leechers,
    connectedPeers,
    uploadBytesPerSec,
    downloadBytesPerSec,
    uploadedBytes,
    ...(error && { error }),
  }
}

/** Finds one by any of its names, also by a part of one. */
export function inspectTorrent(
  { torrents = [], peers = [] }: Partial<SwarmSeedingStatus> = {},
  query: string,
): JsonRecord {
  const wanted = query.trim().toLowerCase()
  const namesOf = ({ id, btmh, btih, piecesRoot, sha256, displayName, filePath }: SwarmTransfer) =>
    [id, btmh, btih, piecesRoot, sha256, displayName, filePath].map((name) => name.toLowerCase())
  // Exact names are tried on all torrents first, so a full name wins over a partial match that
  // stands earlier in the list.
  const torrent =
    torrents.find((each) => [...namesOf(each), path.basename(each.filePath).toLowerCase()].includes(wanted)) ??
    torrents.find((each) => namesOf(each).some((name) => name.includes(wanted)))
  if (torrent) {
    // Empty hashes are dropped, or a peer with an empty torrentId would count as connected.
    const ids = [torrent.id, torrent.btmh, torrent.btih].filter(Boolean)
    const connected = peers.filter(({ torrentId }) => ids.includes(torrentId))
    return { ok: true, found: true, torrent, peers: connected, magnet: torrent.magnet }
  }
  return {
    ok: false,
    found: false,
    query,
    error: `No active or seeded torrent matching "${query}".`,
    availableTorrents: torrents.map(({ id, displayName, state, btmh, btih }) => ({
      id,
      displayName,
      state,
      btmh,
      btih,
    })),
  }
}
