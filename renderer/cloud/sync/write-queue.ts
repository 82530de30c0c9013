/** Writes of one conversation reach the cloud one after the other, in the order in which they were given. */
export class WriteQueue {
  /** The end of the last write, by conversation. */
  readonly #ends = new Map<string, Promise<void>>()
  readonly #listeners = new Set<(conversationId: string) => void>()

  async run<Result>(conversationId: string, write: () => Promise<Result>): Promise<Result> {
    const written = this.whenFree(conversationId).then(write)
    const end = written
      .then(
        () => {},
        () => {},
      )
      .then(() => {
        if (this.#ends.get(conversationId) !== end) return
        this.#ends.delete(conversationId)
        for (const hear of this.#listeners) hear(conversationId)
      })
    this.#ends.set(conversationId, end)
    return written
  }

  isBusy(conversationId: string): boolean {
    return this.#ends.has(conversationId)
  }

  /** When the writes that were given so far have ended, however. */
  async whenFree(conversationId: string): Promise<void> {
    await this.#ends.get(conversationId)
  }

  /** Hears of a conversation when its last write has ended. Call the result to end it. */
  onFree(hear: (conversationId: string) => void): () => void {
    this.#listeners.add(hear)
    return () => this.#listeners.delete(hear)
  }
}
