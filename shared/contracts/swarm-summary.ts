/*
 * Defines the schemas of a swarm summary and builds one from a value of unknown shape.
 * `normalizeSwarmSeedingSnapshot` reads the totals, turns the rows into torrents, sorts them and
 * only then cuts the list. Its helpers replace what they can't read with zero, a default or
 * nothing, so a bad field doesn't cost the whole summary. Names and told ids go through the same
 * sanitizer, which takes out folders, addresses and catalogue keys.
 */
import { Schema } from 'effect'
import { recordOf, textOf } from '../json/fields.ts'
import { flag, maybeText, number, text } from '../json/schemas.ts'

/** What a computer tells the account's other devices of the model files that it fetches and seeds. */

const editions = ['v1', 'v2', 'hybrid'] as const
/** In the order in which they are listed. */
const states = ['downloading', 'verifying', 'seeding', 'paused', 'error'] as const
/** Where the bytes came from. */
const sourceMixes = ['lan', 'swarm', 'swarm+hf', 'hf'] as const

/** Rates are bytes a second. */
export const SwarmSummaryTorrent = Schema.Struct({
  id: text,
  displayName: text,
  edition: Schema.Literals(editions),
  state: Schema.Literals(states),
  totalBytes: number,
  verifiedBytes: number,
  downloadBytesPerSec: number,
  uploadBytesPerSec: number,
  uploadedBytes: number,
  seeders: number,
  connectedPeers: number,
  sourceMix: Schema.Literals(sourceMixes),
  btmh: maybeText,
  btih: maybeText,
  piecesRoot: maybeText,
  pieceCount: Schema.optional(number),
  merkleVerified: Schema.optional(flag),
})
export interface SwarmSummaryTorrent extends Schema.Schema.Type<typeof SwarmSummaryTorrent> {}

export const SwarmSummary = Schema.Struct({
  enabled: flag,
  pausedOnBattery: flag,
  pausedAll: flag,
  activeTorrents: number,
  downloadingCount: number,
  seedingCount: number,
  connectedPeers: number,
  lanPeers: number,
  downloadBytesPerSec: number,
  uploadBytesPerSec: number,
  uploadedBytesTotal: number,
  listenPort: number,
  dhtNodes: number,
  lsdPeerHits: number,
  /** Peers found through the beacons of Stoba nodes. */
  nipStobaPeerHits: Schema.optional(number),
  trackersOk: number,
  trackersTotal: number,
  updatedAtMs: number,
  torrents: Schema.Array(SwarmSummaryTorrent),
})
export interface SwarmSummary extends Schema.Schema.Type<typeof SwarmSummary> {}

/**
 * The cut comes after the sorting, so the rows that drop out are the least important ones.
 */
const MOST_TORRENTS = 24

/**
 * A summary without anything that must not leave a computer or be shown: names lose folders, addresses and keys. Null
 * when there is nothing to read.
 */
export function normalizeSwarmSeedingSnapshot(value: unknown): SwarmSummary | null {
  const told = recordOf(value)
  if (!told) return null
  const rows: readonly unknown[] = Array.isArray(told.torrents) ? told.torrents : []
  // Fields are copied by name and never spread from `told`, so anything else that was told, such
  // as a file path, stays out. A new field has to be added here as well as to the schema.
  return {
    enabled: Boolean(told.enabled),
    pausedOnBattery: Boolean(told.pausedOnBattery),
    pausedAll: Boolean(told.pausedAll),
    activeTorrents: wholeOf(told.activeTorrents),
    downloadingCount: wholeOf(told.downloadingCount),
    seedingCount: wholeOf(told.seedingCount),
    connectedPeers: wholeOf(told.connectedPeers),
    lanPeers: wholeOf(told.lanPeers),
    downloadBytesPerSec: wholeOf(told.downloadBytesPerSec),
    uploadBytesPerSec: wholeOf(told.uploadBytesPerSec),
    uploadedBytesTotal: wholeOf(told.uploadedBytesTotal),
    listenPort: wholeOf(told.listenPort),
    dhtNodes: wholeOf(told.dhtNodes),
    lsdPeerHits: wholeOf(told.lsdPeerHits),
    ...(told.nipStobaPeerHits !== undefined && { nipStobaPeerHits: wholeOf(told.nipStobaPeerHits) }),
    trackersOk: wholeOf(told.trackersOk),
    trackersTotal: wholeOf(told.trackersTotal),
    updatedAtMs: wholeOf(told.updatedAtMs),
    torrents: rows
      .flatMap((row, index) => readTorrent(row, index) ?? [])
      .sort(byImportance)
      .slice(0, MOST_TORRENTS),
  }
}

/**
 * Reads one row, or gives null if it isn't a record. `index` is the place in the list as told,
 * before sorting and with skipped rows counted.
 */
function readTorrent(value: unknown, index: number): SwarmSummaryTorrent | null {
  const told = recordOf(value)
  if (!told) return null
  const btmh = hexOf(told.btmh, 64)
  const btih = hexOf(told.btih, 40)
  const piecesRoot = hexOf(told.piecesRoot, 64)
  // A hash is the first choice, since it names the same content everywhere; a told id is cleaned
  // first, and the place in the list is the last resort.
  const id = btmh ?? btih ?? cleanId(told.id) ?? `swarm-${index + 1}`
  const totalBytes = wholeOf(told.totalBytes)
  const pieceCount = wholeOf(told.pieceCount)
  // An unknown edition, state or source gets a default. Checked bytes are capped at the total, but
  // a total of 0 counts as unknown and sets no cap. Hashes and piece counts that can't be read are
  // left out.
  return {
    id,
    displayName: sanitizeSwarmDisplayName(told.displayName, id),
    edition: editions.find((edition) => edition === told.edition) ?? 'v2',
    state: states.find((state) => state === told.state) ?? 'seeding',
    totalBytes,
    verifiedBytes: Math.min(wholeOf(told.verifiedBytes), totalBytes || Number.POSITIVE_INFINITY),
    downloadBytesPerSec: wholeOf(told.downloadBytesPerSec),
    uploadBytesPerSec: wholeOf(told.uploadBytesPerSec),
    uploadedBytes: wholeOf(told.uploadedBytes),
    seeders: wholeOf(told.seeders),
    connectedPeers: wholeOf(told.connectedPeers),
    sourceMix: sourceMixes.find((mix) => mix === told.sourceMix) ?? 'swarm',
    ...(btmh && { btmh }),
    ...(btih && { btih }),
    ...(piecesRoot && { piecesRoot }),
    ...(pieceCount > 0 && { pieceCount }),
    ...(typeof told.merkleVerified === 'boolean' && { merkleVerified: told.merkleVerified }),
  }
}

/**
 * Each `||` goes on to the next comparison only when the one before gives 0: state, then rate,
 * then size, then name. Rates, sizes and states are never NaN or missing here, because
 * `readTorrent` has filled them in.
 */
const byImportance = (a: SwarmSummaryTorrent, b: SwarmSummaryTorrent) =>
  states.indexOf(a.state) - states.indexOf(b.state) ||
  rateOf(b) - rateOf(a) ||
  b.totalBytes - a.totalBytes ||
  a.displayName.localeCompare(b.displayName)

/** The rate that matters in its state. */
const rateOf = ({ state, downloadBytesPerSec, uploadBytesPerSec }: SwarmSummaryTorrent) =>
  state === 'downloading' || state === 'verifying' ? downloadBytesPerSec : uploadBytesPerSec

/**
 * A whole number of at least 0, also from a string: `'3.7'` gives 3, while `-1`, `'abc'` and
 * infinity give 0.
 */
function wholeOf(value: unknown): number {
  const told = typeof value === 'string' ? Number(value) : value
  return typeof told === 'number' && Number.isFinite(told) && told > 0 ? Math.floor(told) : 0
}

/**
 * Accepts only the exact number of hex digits and lowers their case, so that one hash told in two
 * ways gives one id.
 */
function hexOf(value: unknown, digits: number): string | undefined {
  const hex = textOf(value)?.trim().toLowerCase()
  return hex?.length === digits && /^[\da-f]+$/.test(hex) ? hex : undefined
}

/** What the keys of the Driftmark catalogue begin with. */
export const DRIFTMARK_KEY_PREFIX = 'dmct_'
const keys = new RegExp(`${DRIFTMARK_KEY_PREFIX}[\\w.~+=-]+`, 'gi')
/**
 * Also catches the bare prefix, which `keys` leaves alone because it needs at least one more
 * character.
 */
const startsAsKey = (name: string) => name.toLowerCase().startsWith(DRIFTMARK_KEY_PREFIX)
/** The catalogue's own trackers know their users by the beginning of the path. */
const trackerPaths = /:6970\/[^/\s]+\/announce/gi

const LONGEST_NAME = 128
const LONGEST_ID = 96

/** The last part of a path or an address, without keys: a name to show. */
export function sanitizeSwarmDisplayName(value: unknown, fallback = 'model-shard'): string {
  const name = (textOf(value) ?? '')
    .replace(/[\r\n\0]+/g, ' ')
    .replace(trackerPaths, '')
    .replace(keys, '')
    .trim()
    .replace(/^[a-z][a-z\d+.-]*:\/\//i, '')
    .replace(/[?#].*/, '')
    .replaceAll('\\', '/')
    .replace(/^[a-z]:\//i, '/')
    .split('/')
    .map((part) => part.trim())
    .findLast((part) => part && !/^(?:\.{1,2}|announce)$/i.test(part) && !startsAsKey(part) && !/:6970\b/.test(part))
    ?.replace(keys, '')
    .replace(/:+/g, '_')
    .trim()
    .slice(0, LONGEST_NAME)
  // The steps after the choice of a part can still leave nothing, so the result is checked once
  // more.
  return name && !/^\.{1,2}$/.test(name) ? name : fallback
}

/**
 * Makes an id of word characters, dots and hyphens: `my model` becomes `my-model`. Undefined when
 * nothing usable is left, so that `readTorrent` goes on to the place in the list.
 */
function cleanId(value: unknown): string | undefined {
  const id = sanitizeSwarmDisplayName(value, '')
    .replace(/[^\w.-]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, LONGEST_ID)
  return id && !startsAsKey(id) ? id : undefined
}
