const checkMs = 1000
const longestWaitMs = 8 * 24 * 60 * 60_000

/** Does something for each run when a time has come. Timers stand still while the computer sleeps, so the clock decides. */
export class AutoResumeScheduler {
  readonly #waiting = new Map<string, { readonly at: number; readonly resume: () => void }>()
  #timer: NodeJS.Timeout | undefined

  /** In place of what was planned for the run. A time that is too far away isn't believed. */
  schedule(runId: string, at: number, resume: () => void): void {
    this.cancel(runId)
    if (!(at - Date.now() <= longestWaitMs)) return
    this.#waiting.set(runId, { at, resume })
    this.#timer ??= setInterval(() => this.#check(), checkMs).unref()
  }

  cancel(runId: string): void {
    this.#waiting.delete(runId)
    this.#rest()
  }

  close(): void {
    this.#waiting.clear()
    this.#rest()
  }

  #check(): void {
    for (const [runId, { at, resume }] of this.#waiting) {
      if (at > Date.now()) continue
      this.#waiting.delete(runId)
      resume()
    }
    this.#rest()
  }

  #rest(): void {
    if (this.#waiting.size > 0) return
    clearInterval(this.#timer)
    this.#timer = undefined
  }
}
