const checkMs = 1000
const longestWaitMs = 8 * 24 * 60 * 60_000

/** Does something for each run when a time has come. Timers stand still while the computer sleeps, so the clock decides. */
export class AutoResumeScheduler {
  readonly #waiting = new Map<string, { readonly at: number; readonly resume: () => void }>()
  readonly #tell: (runId: string, at: number) => void
  #timer: NodeJS.Timeout | undefined

  /** `tell` hears what is planned for a run; 0 when nothing is any more. */
  constructor(tell: (runId: string, at: number) => void) {
    this.#tell = tell
  }

  /** In place of what was planned for the run. A time that is too far away isn't believed. */
  schedule(runId: string, at: number, resume: () => void): void {
    this.cancel(runId)
    if (!(at - Date.now() <= longestWaitMs)) return
    this.#waiting.set(runId, { at, resume })
    this.#timer ??= setInterval(() => this.#check(), checkMs).unref()
    this.#tell(runId, at)
  }

  hasScheduled(runId: string): boolean {
    return this.#waiting.has(runId)
  }

  cancel(runId: string): void {
    if (!this.#waiting.delete(runId)) return
    this.#rest()
    this.#tell(runId, 0)
  }

  cancelAll(): void {
    for (const runId of [...this.#waiting.keys()]) this.cancel(runId)
  }

  #check(): void {
    for (const [runId, { at, resume }] of this.#waiting) {
      if (at > Date.now()) continue
      this.cancel(runId)
      resume()
    }
  }

  #rest(): void {
    if (this.#waiting.size > 0) return
    clearInterval(this.#timer)
    this.#timer = undefined
  }
}
