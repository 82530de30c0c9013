import { setTimeout as sleep } from 'node:timers/promises'

/** How fast bytes may flow in one direction, and whether they may at all. */
export class Pace {
  #bytesPerSecond = Number.POSITIVE_INFINITY
  /** When all bytes so far would have passed at this speed. */
  #due = 0
  #limitChanged = new AbortController()
  #paused: AbortController | undefined
  #running = new AbortController()

  constructor(bytesPerSecond = -1) {
    this.limit(bytesPerSecond)
  }

  get isPaused(): boolean {
    return this.#paused !== undefined
  }

  /** Aborted when a pause begins. */
  get interruption(): AbortSignal {
    return this.#running.signal
  }

  /** 0 and less mean no limit. */
  limit(bytesPerSecond: number): void {
    this.#bytesPerSecond = bytesPerSecond > 0 ? bytesPerSecond : Number.POSITIVE_INFINITY
    this.#due = 0
    this.#limitChanged.abort()
    this.#limitChanged = new AbortController()
  }

  pause(): void {
    this.#paused ??= new AbortController()
    this.#running.abort(new Error('paused'))
  }

  resume(): void {
    if (!this.#paused) return
    this.#running = new AbortController()
    this.#paused.abort()
    this.#paused = undefined
  }

  /** Resolves while there is no pause. */
  async whileRunning(signal?: AbortSignal): Promise<void> {
    while (this.#paused && !signal?.aborted) await elapsed(2 ** 31 - 1, [this.#paused.signal, signal])
    signal?.throwIfAborted()
  }

  /** Resolves when as many more bytes may pass. */
  async spend(bytes: number, signal?: AbortSignal): Promise<void> {
    if (!Number.isFinite(this.#bytesPerSecond)) return
    const now = performance.now()
    this.#due = Math.max(this.#due, now) + (bytes * 1000) / this.#bytesPerSecond
    const wait = this.#due - now
    if (wait > 1) await elapsed(wait, [this.#limitChanged.signal, signal])
    signal?.throwIfAborted()
  }
}

/** Resolves after the time or with the first signal. */
export async function elapsed(ms: number, signals: readonly (AbortSignal | undefined)[] = []): Promise<void> {
  const signal = AbortSignal.any(signals.filter((given) => given !== undefined))
  await sleep(ms, undefined, { signal }).catch(() => undefined)
}
