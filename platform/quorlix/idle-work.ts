/** Work that nobody has asked for, and that ends for those who ask. */
export class IdleWork {
  readonly #running = new Map<AbortController, Promise<void>>()

  begin(work: (signal: AbortSignal) => Promise<void>): void {
    const stop = new AbortController()
    const done = work(stop.signal)
      .catch((error) => console.error(error))
      .finally(() => void this.#running.delete(stop))
    this.#running.set(stop, done)
  }

  /** Waits until all has ended. */
  async end(): Promise<void> {
    for (const stop of this.#running.keys()) stop.abort()
    await Promise.all(this.#running.values())
  }
}
