/*
 * Fetches pieces from one peer over its wire, and gives them out only after checking them. A fetch
 * cuts its pieces into blocks, which a fixed number of takers draw from one shared queue and copy
 * into one buffer per piece. Each block waits for the pace, then for the peer to unchoke, and is
 * asked for again when it comes back empty. One failed block fails the whole fetch.
 */
import { blocksOf, type FilePieces, type Piece } from '../file-pieces.ts'
import type { Pace } from '../pace.ts'
import type { Peer } from '../peers/peer.ts'
import type { PieceSource } from './piece-download.ts'

/** What a peer sent isn't what the torrent holds. */
export class WrongPieceError extends Error {}

/** So many requests are on their way at once. */
const PIPELINE = 64
const ANSWER_MS = 30_000
/** A peer that says no so often, though it serves others, doesn't have the piece. */
const MOST_REFUSALS = 3

interface Block {
  readonly piece: Piece
  readonly into: Buffer
  readonly offset: number
  readonly length: number
}

/** Pieces from one peer. Each comes from a single one, so that a wrong piece tells who sent it. */
export class PeerSource implements PieceSource {
  readonly kind = 'swarm'
  readonly #peer: Peer
  readonly #pieces: FilePieces
  readonly #pace: Pace
  /**
   * Bytes that have come for pieces in progress; an entry goes when its fetch ends, so other
   * pieces count as 0.
   */
  readonly #received = new Map<Piece, number>()

  constructor(peer: Peer, pieces: FilePieces, pace: Pace) {
    this.#peer = peer
    this.#pieces = pieces
    this.#pace = pace
    peer.wire.setTimeout(ANSWER_MS, true)
    peer.wire.interested()
  }

  has({ index }: Piece): boolean {
    const { peerChoking, peerPieces } = this.#peer.wire
    return !peerChoking && peerPieces.get(index)
  }

  received(piece: Piece): number {
    return this.#received.get(piece) ?? 0
  }

  async fetch(pieces: readonly Piece[], signal: AbortSignal): Promise<Buffer[]> {
    // The memory isn't cleared, so nothing of it may go out before all blocks are in and the piece
    // has been checked.
    const whole = pieces.map((piece) => Buffer.allocUnsafe(piece.bytes))
    const blocks = pieces.flatMap((piece, at) =>
      blocksOf(piece).map((block): Block => ({ piece, into: whole[at]!, ...block })),
    )
    const end = AbortSignal.any([signal, this.#peer.closed])
    const takeNext = async () => {
      for (let block = blocks.shift(); block; block = blocks.shift()) await this.#fetchBlock(block, end)
    }
    try {
      await Promise.all(Array.from({ length: PIPELINE }, takeNext))
    } finally {
      // After a failure the other takers would go on with the queue; emptied, it lets each stop
      // after its current block.
      blocks.length = 0
      for (const piece of pieces) this.#received.delete(piece)
    }
    return pieces.map((piece, at) => {
      if (!this.#pieces.isRight(piece, whole[at]!)) throw new WrongPieceError('The peer has sent a wrong piece.')
      // The check needs the whole piece, but the caller gets only the file's share: with before
      // 10, start 200 and end 250, that is bytes 10 to 59.
      return whole[at]!.subarray(piece.before, piece.before + piece.end - piece.start)
    })
  }

  async #fetchBlock({ piece, into, offset, length }: Block, signal: AbortSignal) {
    // Spent once per block, outside the loop, so asking again costs nothing more.
    await this.#pace.spend(length, signal)
    for (let refusals = 0; ; ) {
      await this.#unchoked(signal)
      const data = await this.#request(piece.index, offset, length, signal)
      if (data) {
        into.set(data, offset)
        this.#received.set(piece, this.received(piece) + length)
        return
      }
      // An aborted request may also come back empty, and must not count as a refusal.
      signal.throwIfAborted()
      // An empty answer from a peer that is choking doesn't count. Otherwise the fourth one for
      // the same block gives up.
      if (!this.#peer.wire.peerChoking && ++refusals > MOST_REFUSALS) throw new Error('The peer refuses the piece.')
    }
  }

  /** Resolves to nothing when the peer doesn't give the block, at least not now. */
  #request(piece: number, offset: number, length: number, signal: AbortSignal): Promise<Uint8Array | undefined> {
    const { wire } = this.#peer
    return new Promise((resolve, reject) => {
      const cancel = () => wire.cancel(piece, offset, length)
      signal.addEventListener('abort', cancel, { once: true })
      wire.request(piece, offset, length, (error, data) => {
        signal.removeEventListener('abort', cancel)
        // Only a timeout rejects; other errors resolve to nothing, and the caller decides whether
        // to ask again.
        if (error?.message === 'request has timed out') reject(new Error("The peer doesn't answer."))
        else resolve(data ?? undefined)
      })
    })
  }

  async #unchoked(signal: AbortSignal): Promise<void> {
    const { wire } = this.#peer
    signal.throwIfAborted()
    if (!wire.peerChoking) return
    await new Promise<void>((resolve, reject) => {
      // Whichever comes first takes both listeners away, so none pile up on a wire that chokes
      // often.
      const end = (settle: () => void) => {
        wire.off('unchoke', goOn)
        signal.removeEventListener('abort', stop)
        settle()
      }
      const goOn = () => end(resolve)
      const stop = () => end(() => reject(signal.reason))
      wire.on('unchoke', goOn)
      signal.addEventListener('abort', stop, { once: true })
    })
  }
}
