/** Measures frames, each from its first callback until it is painted, with what was counted since the one before. */
export class FrameWork {
  readonly #frames: number[] = []
  readonly #works: number[] = []
  readonly #painted = new MessageChannel()
  #start = 0
  #countedMs = 0
  // Asked for within the frame before, so it comes ahead of the page's own callbacks.
  #next = requestAnimationFrame(() => this.#frame())

  constructor() {
    this.#painted.port1.onmessage = () => {
      this.#works.push(performance.now() - this.#start + this.#countedMs)
      this.#countedMs = 0
    }
  }

  count(run: () => void): void {
    const before = performance.now()
    run()
    this.#countedMs += performance.now() - before
  }

  #frame() {
    const now = performance.now()
    if (this.#start) this.#frames.push(now - this.#start)
    this.#start = now
    this.#next = requestAnimationFrame(() => this.#frame())
    this.#painted.port2.postMessage(null)
  }

  end(): { readonly frames: readonly number[]; readonly works: readonly number[] } {
    cancelAnimationFrame(this.#next)
    this.#painted.port1.close()
    return { frames: this.#frames, works: this.#works }
  }
}
