import type { Pace } from '../pace.ts'
import { Gathering } from '../peers/gathering.ts'
import type { Network } from '../peers/network.ts'
import type { Peer } from '../peers/peer.ts'
import { PeerSource, WrongPieceError } from './peer-source.ts'
import type { PieceDownload } from './piece-download.ts'
import { learnPlan, type Topic, type TorrentPlan, type Wanted } from './torrent-plan.ts'

export interface CrowdOptions {
  readonly pace: Pace
  readonly signal: AbortSignal
  readonly figures: Gathering['options']['figures']
  readonly onBytes: (bytes: number, peer: Peer) => void
}

const HOPE_MS = 500
/** So long after the web server has failed, somebody should have come. */
const PATIENCE_MS = 60_000
/** Each peer gets its next work while it is still busy. */
const TASKS_PER_PEER = 2

/** All peers that may have the file, of one torrent or several. */
export class Crowd {
  readonly gatherings: readonly Gathering[]
  readonly #topics: readonly Topic[]
  readonly #options: CrowdOptions
  #webFailure: { readonly error: unknown; readonly sinceMs: number } | undefined

  constructor(network: Network, topics: readonly Topic[], options: CrowdOptions) {
    this.#topics = topics
    this.#options = options
    this.gatherings = topics.map(({ btih, btmh, trackers, peers, torrent }) => {
      const gathering = new Gathering(network, {
        infoHashes: [btmh, btih].filter(Boolean).map((hash) => Buffer.from(hash, 'hex').subarray(0, 20)),
        trackers,
        isPrivate: torrent?.info.isPrivate,
        looksForPeers: true,
        figures: options.figures,
        handshake: {},
      })
      for (const peer of peers) gathering.add(peer)
      return gathering
    })
  }

  get peers(): Peer[] {
    return this.gatherings.flatMap(({ peers }) => [...peers])
  }

  /** Resolves when somebody has told what the torrent is made of. The other torrents aren't needed from then on. */
  async learn(wanted: Wanted): Promise<TorrentPlan> {
    const asked = this.gatherings.map(async (gathering, at) => {
      const plan = await learnPlan(this.#topics[at]!, wanted, gathering, this.#options.signal)
      return { plan, gathering }
    })
    const { plan, gathering } = await this.#orHopeless(Promise.any(asked))
    for (const other of this.gatherings) if (other !== gathering) other.leave()
    return plan
  }

  /** Resolves when the file is whole. */
  fetch({ pieces }: TorrentPlan, download: PieceDownload): Promise<void> {
    const { pace, signal, onBytes } = this.#options
    const done = new Promise<void>((resolve) => {
      const join = async (gathering: Gathering, peer: Peer) => {
        peer.wire.on('download', (bytes) => onBytes(bytes, peer))
        for (const event of ['have', 'bitfield', 'have-all', 'choke', 'unchoke'] as const)
          peer.wire.on(event, () => download.tellChange())
        const source = new PeerSource(peer, pieces, pace)
        try {
          await Promise.all(Array.from({ length: TASKS_PER_PEER }, () => download.work(source, signal)))
          resolve()
        } catch (error) {
          if (error instanceof WrongPieceError) gathering.ban(peer)
          else peer.close()
        }
      }
      for (const gathering of this.gatherings) {
        gathering.on('peer', (peer) => void join(gathering, peer))
        for (const peer of gathering.peers) void join(gathering, peer)
      }
    })
    return this.#orHopeless(done)
  }

  /** From now on only peers can help. When none comes, this error says best why the download has failed. */
  loseWeb(error: unknown): void {
    this.#webFailure = { error, sinceMs: Date.now() }
  }

  reannounce(): void {
    for (const gathering of this.gatherings) gathering.reannounce()
  }

  leave(): void {
    for (const gathering of this.gatherings) gathering.leave()
  }

  /** Fails when nobody is there who could still help, and when the download ends. */
  #orHopeless<T>(hope: Promise<T>): Promise<T> {
    const { signal } = this.#options
    return new Promise((resolve, reject) => {
      const look = () => {
        const { error, sinceMs = Date.now() } = this.#webFailure ?? {}
        const isLost = this.peers.length === 0 && Date.now() - sinceMs > PATIENCE_MS
        if (isLost || this.gatherings.every(({ isHopeless }) => isHopeless)) {
          reject(error ?? new Error('Nobody is there who has the file.'))
        }
      }
      const timer = setInterval(look, HOPE_MS)
      const stop = () => reject(signal.reason)
      signal.addEventListener('abort', stop, { once: true })
      if (signal.aborted) stop()
      hope
        .catch((error) => {
          throw error instanceof AggregateError ? error.errors[0] : error
        })
        .then(resolve, reject)
        .finally(() => clearInterval(timer))
    })
  }
}
