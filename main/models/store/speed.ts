/** How much the newest figure counts, so that a speed doesn't jump. */
const NEWEST_SHARE = 0.25

/** Bytes a second, from how many there are now and again. */
export class Speed {
  #last: { readonly at: number; readonly bytes: number }
  #bytesPerSec: number | null = null

  constructor(bytes: number) {
    this.#last = { at: performance.now(), bytes }
  }

  /** Other sources, or another try, begin to count from here. */
  restartAt(bytes: number): void {
    this.#last = { at: performance.now(), bytes }
  }

  /** Null when the last look was less than `intervalMs` ago. */
  look(bytes: number, intervalMs: number): number | null {
    const elapsedMs = performance.now() - this.#last.at
    if (elapsedMs < intervalMs) return null
    const newest = ((bytes - this.#last.bytes) * 1000) / Math.max(1, elapsedMs)
    const before = this.#bytesPerSec ?? newest
    this.#bytesPerSec = NEWEST_SHARE * newest + (1 - NEWEST_SHARE) * before
    this.#last = { at: performance.now(), bytes }
    return Math.round(this.#bytesPerSec)
  }
}
