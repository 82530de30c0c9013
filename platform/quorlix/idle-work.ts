/** Work that nobody has asked for, and that ends for those who ask. */
export class IdleWork {
  readonly #running = new Map<AbortController, Promise<unknown>>()

  begin(work: (signal: AbortSignal) => Promise<void>): void {
    this.run(work).catch((error) => console.error(error))
  }

  /** Gives what comes of it. */
  run<Result>(work: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    const stop = new AbortController()
    const result = work(stop.signal).finally(() => void this.#running.delete(stop))
    this.#running.set(stop, result)
    return result
  }

  /** Waits until all has ended. */
  async end(): Promise<void> {
    for (const stop of this.#running.keys()) stop.abort()
    await Promise.allSettled(this.#running.values())
  }
}
