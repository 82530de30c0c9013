/*
 * Puts the host's seeding status into short texts, and a ring, for the screen. The functions are
 * independent and keep no state; each takes what it needs from the status and has a fallback for
 * lists or numbers that are absent.
 */
import type { SwarmDiscovery, SwarmSeedingStatus, SwarmTransfer } from '#shared/contracts/swarm.ts'
import { countOf, formatBytesPerSec } from '../../base/format.ts'
import type { StatusRingProps } from '../../ui/primitives/status-ring.tsx'
import { joined } from '../transfer-texts.ts'

/** Counts a tracker as reached. */
export const isTrackerReached = ({ status }: { readonly status: string }) => status === 'ok' || status === 'announcing'

export function speedText({ downloadBytesPerSec, torrents = [], uploadBytesPerSec }: SwarmSeedingStatus): string {
  // A reported 0 is kept; the torrents are summed only when there is no total.
  const down = downloadBytesPerSec ?? torrents.reduce((sum, torrent) => sum + torrent.downloadBytesPerSec, 0)
  return `↓ ${formatBytesPerSec(down)}  ↑ ${formatBytesPerSec(uploadBytesPerSec)}`
}

/** What all transfers together are doing. */
export function summarise({ pausedAll, torrents = [] }: SwarmSeedingStatus): { text: string; ring: StatusRingProps } {
  const count = (...states: SwarmTransfer['state'][]) => torrents.filter(({ state }) => states.includes(state)).length
  const [fetching, seeding, failed] = [count('downloading', 'verifying'), count('seeding'), count('error')]
  // One paused file is enough if none is fetching or seeding, even beside failed ones.
  if (pausedAll || (count('paused') > 0 && fetching + seeding === 0)) {
    return { text: 'Paused', ring: { state: 'semantic', tone: 'warn' } }
  }
  // Verifying counts as downloading. Failures are named only when nothing is fetched or seeded.
  if (fetching > 0) {
    const text = [`Downloading ${fetching}`, ...(seeding > 0 ? [`Seeding ${seeding}`] : [])].join(' · ')
    return { text, ring: { state: 'working' } }
  }
  if (seeding > 0) return { text: `Seeding ${seeding}`, ring: { state: 'semantic', tone: 'ok' } }
  if (failed > 0) return { text: `Failed ${failed}`, ring: { state: 'semantic', tone: 'alert' } }
  return { text: 'Idle', ring: { state: 'idle' } }
}

/** Who else is there. Where the files don't know, the trackers do. */
export function peersText({ connectedPeers, torrents = [], trackers = [] }: SwarmSeedingStatus): string {
  // A sum of 0 also falls back to the trackers. Their highest number is taken, not their sum,
  // since several trackers may count the same peers.
  const known = (kind: 'seeders' | 'leechers') =>
    torrents.reduce((sum, torrent) => sum + torrent[kind], 0) ||
    Math.max(0, ...trackers.map((tracker) => tracker[kind]))
  const [seeders, leechers] = [known('seeders'), known('leechers')]
  return joined(
    countOf(connectedPeers, 'peer'),
    seeders > 0 && countOf(seeders, 'seeder'),
    leechers > 0 && countOf(leechers, 'leecher'),
  )
}

/** Where others reach this computer. */
export function portText({ discovery, listenPort = 0 }: SwarmSeedingStatus): string {
  // An external port of 0 counts as none, and the listening port is used.
  const port = discovery?.externalPort || listenPort
  return port > 0 ? `${port} · ${routerText(discovery)}` : 'Idle'
}

function routerText(discovery: SwarmDiscovery | undefined): string {
  if (!discovery?.natMapped) return 'Behind NAT'
  // A mapping by a missing or different protocol still reads as mapped.
  return { upnp: 'UPnP', 'nat-pmp': 'NAT-PMP' }[discovery.natProtocol ?? ''] ?? 'NAT mapped'
}
