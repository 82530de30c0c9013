/**
 * Measures the frames in which an element changes, each from its first callback until it is painted, with what was
 * counted since the one before.
 */
export class FrameWork {
  readonly #works: number[] = []
  readonly #painted = new MessageChannel()
  readonly #changes: MutationObserver
  #hasChanged = false
  #start = 0
  #countedMs = 0
  // Asked for within the frame before, so it comes ahead of the page's own callbacks.
  #next = requestAnimationFrame(() => this.#frame())

  constructor(element: Element) {
    this.#changes = new MutationObserver(() => {
      this.#hasChanged = true
    })
    this.#changes.observe(element, { subtree: true, childList: true, characterData: true })
    this.#painted.port1.onmessage = () => {
      if (this.#hasChanged) this.#works.push(performance.now() - this.#start + this.#countedMs)
      this.#hasChanged = false
      this.#countedMs = 0
    }
  }

  count(run: () => void): void {
    const before = performance.now()
    run()
    this.#countedMs += performance.now() - before
  }

  #frame() {
    this.#start = performance.now()
    this.#next = requestAnimationFrame(() => this.#frame())
    this.#painted.port2.postMessage(null)
  }

  /** Milliseconds, a number for each frame. */
  end(): readonly number[] {
    cancelAnimationFrame(this.#next)
    this.#changes.disconnect()
    this.#painted.port1.close()
    return this.#works
  }
}
