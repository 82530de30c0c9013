/*
 * Turns the live state of a `Transfer` into a plain record for whoever shows the download.
 * `record` reads the transfer, its plan, its pieces and its crowd anew at each call, and falls
 * back to empty or zero values while those don't exist yet. Only the speed is remembered between
 * calls, as the last sample and the smoothed figure, so how often `record` is called shapes the
 * speed it reports.
 */
import { BLOCK_BYTES } from '../merkle.ts'
import type { Pace } from '../pace.ts'
import type { Peer } from '../peers/peer.ts'
import { peerRecord } from '../peers/peer-record.ts'
import type { ActivePieceRecord, FetchRecord } from '../records.ts'
import type { Transfer } from './transfer.ts'

/** How much the newest figure counts in a speed, so that it doesn't jump. */
const NEWEST_SHARE = 0.3

/** Tells how a download stands, again and again. */
export class Progress {
  readonly #transfer: Transfer
  readonly #pace: Pace
  /**
   * Bytes of all sources at the last sample that counted. `#measure` replaces it only when enough
   * time has gone by.
   */
  #last = { at: performance.now(), bytes: 0 }
  #speed = 0

  constructor(transfer: Transfer, pace: Pace) {
    this.#transfer = transfer
    this.#pace = pace
  }

  record(phase: FetchRecord['phase'] = 'downloading'): FetchRecord {
    const { request, plan, received, length, totalBytes, headerGate, crowd } = this.#transfer
    const peers = crowd?.peers ?? []
    const trackers = crowd?.gatherings.flatMap((gathering) => gathering.trackers) ?? []
    // The leading 0 keeps `Math.max` from giving minus infinity when there are no trackers.
    const most = (name: 'seeders' | 'leechers') => Math.max(0, ...trackers.map((tracker) => tracker[name]))
    const seeding = peers.filter((peer) => this.#hasAll(peer)).length
    const edition = plan?.info.edition ?? 'v2'
    return {
      phase,
      downloadedBytes: length,
      verifiedBytes: length,
      totalBytes,
      bytesPerSec: this.#measure(),
      source: this.#source(),
      paused: this.#pace.isPaused,
      headerGate,
      swarmBytes: received.swarm + received.lan,
      hfBytes: received.hf,
      lanBytes: received.lan,
      connectedPeers: peers.length,
      lanPeers: peers.filter(({ isLan }) => isLan).length,
      seeders: Math.max(seeding, most('seeders')),
      leechers: Math.max(peers.length - seeding, most('leechers')),
      btih: plan?.info.btih ?? '',
      btmh: plan?.info.btmh ?? '',
      piecesRoot: plan?.file.piecesRoot?.toString('hex') ?? request.piecesRoot,
      pieceLength: plan?.info.pieceLength ?? 0,
      pieceCount: plan?.pieces.list.length ?? 0,
      bitfieldHex: this.#bitfield(),
      activePieces: this.#activePieces(),
      peers: peers.map((peer) => peerRecord(peer, edition)),
      trackers,
    }
  }

  #measure(): number {
    const { hf, swarm, lan } = this.#transfer.received
    const now = { at: performance.now(), bytes: hf + swarm + lan }
    const seconds = (now.at - this.#last.at) / 1000
    // Calls within 50 ms give the old speed and leave the sample alone, so their bytes count at
    // the next measuring instead of getting lost.
    if (seconds > 0.05) {
      const newest = (now.bytes - this.#last.bytes) / seconds
      // A speed of 0 takes the newest figure whole. Otherwise, with 100 before and 200 now, it
      // becomes 0.3 * 200 + 0.7 * 100 = 130.
      this.#speed = this.#speed === 0 ? newest : NEWEST_SHARE * newest + (1 - NEWEST_SHARE) * this.#speed
      this.#last = now
    }
    return Math.round(this.#speed)
  }

  #source(): FetchRecord['source'] {
    const { hf, swarm, lan } = this.#transfer.received
    // Also the answer before any byte has come.
    if (swarm + lan === 0) return 'huggingface'
    if (hf > 0) return 'swarm+hf'
    return swarm > 0 ? 'swarm' : 'lan'
  }

  #hasAll({ wire }: Peer): boolean {
    // False without a plan, so nobody counts as a seeder until the pieces are known.
    return this.#transfer.plan?.pieces.list.every(({ index }) => wire.peerPieces.get(index)) ?? false
  }

  /** The pieces that are there, most significant bit first. */
  #bitfield(): string {
    const { plan, download, length } = this.#transfer
    const pieces = plan?.pieces.list ?? []
    const first = pieces[0]?.index ?? 0
    const bits = Buffer.alloc(Math.ceil(pieces.length / 8))
    const mark = (at: number) => {
      // Piece 9 is bit 1 of byte 1: 9 >> 3 = 1, and 0x80 >> 1 = 0x40.
      bits[at >> 3]! |= 0x80 >> (at & 7)
    }
    for (const [at, { end }] of pieces.entries()) {
      // `length` covers an unbroken beginning, so no later piece can be within it either.
      if (end > length) break
      mark(at)
    }
    // These are marked on top of that beginning. Indexes count from the torrent's first piece,
    // bits from the file's.
    for (const { index } of download?.early ?? []) mark(index - first)
    return bits.toString('hex')
  }

  #activePieces(): ActivePieceRecord[] {
    const first = this.#transfer.plan?.pieces.list[0]?.index ?? 0
    return (this.#transfer.download?.active ?? []).map(({ piece, source }) => ({
      index: piece.index - first,
      source: source.kind,
      receivedBlocks: Math.floor(source.received(piece) / BLOCK_BYTES),
      totalBlocks: Math.ceil(piece.bytes / BLOCK_BYTES),
    }))
  }
}
