import { EventEmitter } from 'node:events'
import type { Encodable } from 'bencode'
import type { TrackerRecord } from '../records.ts'
import type { Network } from './network.ts'
import type { Peer } from './peer.ts'
import { announce } from './trackers.ts'

export interface GatheringOptions {
  /** 20 bytes each, as peers and trackers use them. A hybrid torrent has two. */
  readonly infoHashes: readonly Buffer[]
  readonly trackers: readonly string[]
  /** Its peers are told by its own trackers only. */
  readonly isPrivate?: boolean
  /** Who has the whole file lets itself be found, and doesn't look for others. */
  readonly looksForPeers: boolean
  readonly figures: () => { uploaded: number; downloaded: number; left: number }
  /** What peers are told at first. */
  readonly handshake: { [key: string]: Encodable }
}

const MOST_PEERS = 50
/** An address that nobody answers at is tried so often, each time after twice the pause. */
const ATTEMPTS = 5
const RETRY_MS = 1000
/** For trackers that name no time of their own, or one that would wear them out. */
const ANNOUNCE_SEC = 1800
const LEAST_ANNOUNCE_SEC = 60
/** A timer can't wait for more than 24 days, and would end at once. */
const MOST_ANNOUNCE_SEC = 86_400
const FAILED_ANNOUNCE_SEC = 120
const LOOK_MS = 60_000
/** Others remember this computer for about half an hour, and have to be told again. */
const REMIND_MS = 20 * 60_000
/** Who hangs up sooner doesn't want to be called again and again. */
const SHORT_MEETING_MS = 60_000
const MOST_ADDRESSES = 500

/** Those who have one torrent, and how they are found. */
export class Gathering extends EventEmitter<{ peer: [Peer] }> {
  readonly peers = new Set<Peer>()
  readonly trackers: TrackerRecord[]
  readonly options: GatheringOptions
  readonly #network: Network
  /** With the number of failures, or `connected`. */
  readonly #addresses = new Map<string, number | 'connected'>()
  readonly #timers = new Set<NodeJS.Timeout>()
  readonly #banned = new Set<string>()
  readonly #announcing = new Map<TrackerRecord, NodeJS.Timeout | undefined>()
  #remindedMs = 0
  #looking: NodeJS.Timeout | undefined
  #hasLeft = false

  constructor(network: Network, options: GatheringOptions) {
    super()
    this.#network = network
    this.options = options
    this.trackers = options.trackers.map((url, tier) => ({
      url,
      tier,
      protocol: /^https?/i.exec(url)?.[0].toLowerCase() ?? 'udp',
      status: network.options.trackers ? 'idle' : 'disabled',
      seeders: 0,
      leechers: 0,
      completed: 0,
      intervalSec: 0,
      lastAnnounceMs: 0,
      nextAnnounceMs: 0,
    }))
    network.join(this)
    if (network.options.trackers) for (const tracker of this.trackers) void this.#announce(tracker, 'started')
    this.#look()
  }

  /** Nobody is here, and nobody will come. */
  get isHopeless(): boolean {
    if (this.#hasLeft) return true
    const { dht, lsd, trackers } = this.#network.options
    const mayFind = (!this.options.isPrivate && (dht || lsd)) || (trackers && this.trackers.length > 0)
    return !mayFind && [...this.#addresses.values()].every((state) => state !== 'connected' && state >= ATTEMPTS)
  }

  /** Tries to reach somebody there. */
  add(address: string): void {
    if (this.#hasLeft || this.#addresses.has(address) || this.#banned.has(address)) return
    if (this.#addresses.size >= MOST_ADDRESSES) {
      const [dead] = [...this.#addresses].find(([, state]) => state !== 'connected' && state >= ATTEMPTS) ?? []
      if (!dead) return
      this.#addresses.delete(dead)
    }
    this.#addresses.set(address, 0)
    void this.#connect(address)
  }

  /** Takes in a peer that has introduced itself. */
  meet(peer: Peer): void {
    const isKnown = [...this.peers].some(({ wire }) => wire.peerId === peer.wire.peerId)
    if (this.#hasLeft || isKnown || this.#banned.has(peer.endpoint) || this.peers.size >= MOST_PEERS) {
      peer.close()
      return
    }
    this.peers.add(peer)
    // The first message has to say what one has.
    if (this.options.looksForPeers && peer.wire.hasFast) peer.wire.haveNone()
    peer.closed.addEventListener('abort', () => this.peers.delete(peer), { once: true })
    this.emit('peer', peer)
  }

  /** Wants nothing more of somebody who sent wrong data. */
  ban(peer: Peer): void {
    this.#banned.add(peer.endpoint)
    peer.close()
  }

  reannounce(): void {
    if (this.#network.options.trackers) for (const tracker of this.trackers) void this.#announce(tracker)
    for (const [address, state] of this.#addresses) {
      if (state === 'connected' || state < ATTEMPTS || this.#banned.has(address)) continue
      this.#addresses.set(address, 0)
      void this.#connect(address)
    }
    this.#remindedMs = 0
    this.#look()
  }

  leave(): void {
    if (this.#hasLeft) return
    this.#hasLeft = true
    this.#network.leave(this)
    for (const timer of this.#timers) clearTimeout(timer)
    for (const peer of this.peers) peer.close()
  }

  #look() {
    clearTimeout(this.#looking)
    const isDue = Date.now() - this.#remindedMs >= REMIND_MS
    if (isDue) this.#remindedMs = Date.now()
    this.#network.find(this, isDue)
    this.#looking = this.#after(LOOK_MS, () => this.#look())
  }

  #after(ms: number, task: () => void): NodeJS.Timeout | undefined {
    if (this.#hasLeft) return
    const timer = setTimeout(() => {
      this.#timers.delete(timer)
      task()
    }, ms)
    this.#timers.add(timer)
    return timer
  }

  async #connect(address: string) {
    const failures = this.#addresses.get(address)
    if (this.#hasLeft || typeof failures !== 'number') return
    const { infoHashes } = this.options
    this.#addresses.set(address, 'connected')
    const calledMs = Date.now()
    // Somebody may know a hybrid torrent by one of its hashes only.
    const hasMet = await this.#network.connect(address, infoHashes[failures % infoHashes.length]!, this)
    // Whoever has the whole file only answers a call for peers, and waits for the next one.
    if (!this.options.looksForPeers) return void this.#addresses.delete(address)
    const nextFailures = hasMet && Date.now() - calledMs > SHORT_MEETING_MS ? 1 : failures + 1
    this.#addresses.set(address, this.#banned.has(address) ? ATTEMPTS : nextFailures)
    if (nextFailures < ATTEMPTS) this.#after(RETRY_MS * 2 ** nextFailures, () => void this.#connect(address))
  }

  async #announce(tracker: TrackerRecord, event?: 'started') {
    clearTimeout(this.#announcing.get(tracker))
    tracker.status = 'announcing'
    const { peerId, port } = this.#network
    let pause = FAILED_ANNOUNCE_SEC
    try {
      for (const infoHash of this.options.infoHashes) {
        const answer = await announce(tracker.url, { infoHash, peerId, port, event, ...this.options.figures() })
        for (const peer of this.options.looksForPeers ? answer.peers : []) this.add(peer)
        const { seeders, leechers, completed, intervalSec } = answer
        Object.assign(tracker, { seeders, leechers, completed, intervalSec })
      }
      tracker.status = 'ok'
      pause = Math.min(MOST_ANNOUNCE_SEC, Math.max(LEAST_ANNOUNCE_SEC, tracker.intervalSec || ANNOUNCE_SEC))
    } catch {
      // Shown in the list of trackers; many of them are gone for good.
      tracker.status = 'error'
    }
    tracker.lastAnnounceMs = Date.now()
    tracker.nextAnnounceMs = tracker.lastAnnounceMs + pause * 1000
    clearTimeout(this.#announcing.get(tracker))
    this.#announcing.set(
      tracker,
      this.#after(pause * 1000, () => void this.#announce(tracker)),
    )
  }
}
