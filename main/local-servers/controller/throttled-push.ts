/** Tells of changes at once, and of mere progress no more often than every `intervalMs`. */
export class ThrottledPush {
  readonly #push: () => void
  readonly #intervalMs: number
  #pushedAt = Number.NEGATIVE_INFINITY
  #timer: NodeJS.Timeout | undefined
  #isDisposed = false

  constructor(push: () => void, intervalMs = 250) {
    this.#push = push
    this.#intervalMs = intervalMs
  }

  now(): void {
    if (this.#isDisposed) return
    this.#cancelTimer()
    this.#pushedAt = performance.now()
    this.#push()
  }

  /** The last progress is always told. */
  soon(): void {
    if (this.#isDisposed || this.#timer) return
    const wait = this.#pushedAt + this.#intervalMs - performance.now()
    if (wait <= 0) this.now()
    else this.#timer = setTimeout(() => this.now(), Math.max(10, wait))
  }

  dispose(): void {
    this.#isDisposed = true
    this.#cancelTimer()
  }

  #cancelTimer() {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }
}
