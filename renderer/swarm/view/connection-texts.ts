/*
 * Puts peers, trackers and the ways of discovery into short texts for the connection details.
 * Flags and their meanings come from one table of pairs, so the signs and their explanation can't
 * drift apart. The longer lines go through joined, which leaves out parts that are false or empty.
 */
import type { SwarmPeer, SwarmSeedingStatus, SwarmTracker } from '#shared/contracts/swarm.ts'
import { countOf, formatBytes, formatBytesPerSec } from '../../base/format.ts'
import { joined } from '../transfer-texts.ts'
import { isTrackerReached } from './swarm-facts.ts'

/** What those read who want to know why a transfer is slow. */

type Flags = Pick<SwarmPeer, 'amChoking' | 'amInterested' | 'isLan' | 'peerChoking' | 'peerInterested' | 'protocol'>

/** Four signs: what comes, what goes, the protocol's version, the network. A small letter waits for its turn. */
export const peerFlagString = (peer: Flags): string =>
  flagsOf(peer)
    .map(([flag]) => flag)
    .join('')

/**
 * One line for each sign, in the same order as the flag string.
 */
export const peerFlagMeaning = (peer: Flags): string =>
  flagsOf(peer)
    .map(([flag, meaning]) => `${flag} ${meaning}`)
    .join('\n')

function flagsOf({ amChoking, amInterested, isLan, peerChoking, peerInterested, protocol }: Flags) {
  // A hybrid peer counts as version 2, though its protocol text has no 'v2' in it.
  const isSecond = protocol.includes('v2') || protocol === 'Hybrid'
  // Interest is asked first: choking doesn't matter where nothing is wanted, and the sign is then
  // a dot.
  return [
    !amInterested ? ['.', 'has nothing for you'] : peerChoking ? ['d', 'lets you wait'] : ['D', 'sends to you'],
    !peerInterested ? ['.', 'wants nothing from you'] : amChoking ? ['u', 'waits for you'] : ['U', 'gets from you'],
    isSecond ? ['2', 'BitTorrent v2'] : ['1', 'BitTorrent v1'],
    isLan ? ['L', 'local network'] : ['W', 'internet'],
  ] as const
}

export const peerTraffic = (peer: SwarmPeer): string =>
  joined(
    peer.protocol,
    `${peer.pipelineDepth} blks`,
    `↓ ${formatBytesPerSec(peer.downloadBytesPerSec)}  ↑ ${formatBytesPerSec(peer.uploadBytesPerSec)}`,
    `${formatBytes(peer.downloadedBytes)} / ${formatBytes(peer.uploadedBytes)}`,
  )

/** By which ways others are found, and how many were. */
export function discoverySummary({ discovery: found, trackers = [] }: SwarmSeedingStatus): readonly string[] {
  // Without discovery data, or with a way switched off, the value is falsy and reads 'off' below.
  const ways = {
    'BEP 14 LSD':
      found?.lsdEnabled && `port ${found.lsdPort} · ${found.lsdAnnounces} announces · ${found.lsdPeerHits} hits`,
    DHT: found?.dhtEnabled && `${found.dhtStatus} · ${found.dhtNodes} nodes · ${found.dhtPeerHits} hits`,
    'NIP-STOBA':
      found?.stobaEnabled &&
      `kind 30200/30210 (${found.stobaRelays} relays · ${found.stobaBeacons} beacons · ${found.stobaPeerHits} btmh hits)`,
  }
  return [
    `Trackers: ${trackers.filter(isTrackerReached).length}/${trackers.length} active`,
    ...Object.entries(ways).map(([way, state]) => `${way}: ${state || 'off'}`),
  ]
}

export function trackerNews(tracker: SwarmTracker, now: number): string {
  // An interval of 0 shows as a dash. A last announce of 0 is left out, and so is a next one that
  // is already due.
  const { intervalSec, lastAnnounceMs, leechers, nextAnnounceMs, protocol, seeders } = tracker
  return joined(
    protocol,
    countOf(seeders, 'seeder'),
    countOf(leechers, 'leecher'),
    intervalSec > 0 ? `${intervalSec}s` : '—',
    lastAnnounceMs > 0 && `asked ${spanText(now - lastAnnounceMs)} ago`,
    nextAnnounceMs > now && `again in ${spanText(nextAnnounceMs - now)}`,
  )
}

function spanText(ms: number): string {
  // Rounding comes before the split, so 59,700 ms reads '1m 0s' and not '60s'. A time ahead of the
  // clock reads '0s', and hours stay in minutes: '60m 0s'.
  const seconds = Math.max(0, Math.round(ms / 1000))
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${seconds % 60}s`
}

/** For hashes, which nobody reads whole. */
export function shortenMiddle(value: string, head = 12, tail = 8): string {
  if (!value) return '—'
  // A text only a little too long stays whole: with 12 and 8, 23 signs are kept and 24 become 21.
  // The tail must be above 0, as slice(-0) returns the whole text.
  return value.length <= head + tail + 3 ? value : `${value.slice(0, head)}…${value.slice(-tail)}`
}
