/*
 * Keeps at most eight peers unchoked. Interested peers wait until a slot is free, and a timer
 * swaps the longest served for the longest waiting; both sets rely on keeping the order of
 * insertion.
 */
import type { Peer } from '../peers/peer.ts'

/** More would get too little each. */
const SLOTS = 8
const TURN_MS = 30_000

/** Lets a few peers at a time have data, and the others in turn. */
export class UploadSlots {
  readonly #served = new Set<Peer>()
  readonly #waiting = new Set<Peer>()
  readonly #timer = setInterval(() => this.#nextTurn(), TURN_MS).unref()

  add(peer: Peer): void {
    const { wire } = peer
    wire.on('interested', () => {
      if (!this.#served.has(peer)) this.#waiting.add(peer)
      this.#fill()
    })
    // Only a served peer has to be choked; its slot goes to the next one at once.
    const leave = () => {
      this.#waiting.delete(peer)
      if (this.#served.delete(peer)) wire.choke()
      this.#fill()
    }
    wire.on('uninterested', leave)
    peer.closed.addEventListener('abort', leave, { once: true })
  }

  close(): void {
    clearInterval(this.#timer)
  }

  #fill() {
    for (const peer of this.#waiting) {
      if (this.#served.size >= SLOTS) return
      this.#waiting.delete(peer)
      this.#served.add(peer)
      peer.wire.unchoke()
    }
  }

  #nextTurn() {
    const [longest] = this.#served
    if (!longest || this.#waiting.size === 0) return
    this.#served.delete(longest)
    longest.wire.choke()
    // Goes to the end of the queue, so the fill that follows picks somebody else.
    this.#waiting.add(longest)
    this.#fill()
  }
}
