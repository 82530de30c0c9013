/** Work of which only one piece at a time may go on for each key. */
export class TurnQueue {
  readonly #last = new Map<string, Promise<unknown>>()

  /** Begins when everything before it has ended, however that went. */
  run<Result>(key: string, work: () => Promise<Result>): Promise<Result> {
    const running = (this.#last.get(key) ?? Promise.resolve()).then(work)
    const settled = running
      .catch(() => {})
      .then(() => {
        if (this.#last.get(key) === settled) this.#last.delete(key)
      })
    this.#last.set(key, settled)
    return running
  }
}
