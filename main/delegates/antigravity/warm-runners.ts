import { AcpAgentRunner, type AcpAgentRunnerOptions } from './runner/acp-agent-runner.ts'
import type { AcpAgentRunnerEvent } from './runner-events.ts'

interface Entry {
  readonly key: string
  readonly runner: AcpAgentRunner
  isLent: boolean
  /** Nobody hears an idle agent. */
  listener?: RunnerListener
  timer?: NodeJS.Timeout
}

export type RunnerListener = (event: AcpAgentRunnerEvent) => void

const idleMs = 5 * 60_000

/** Keeps agents for a while after their work, since starting one takes long. Only the same launch gets one again. */
export class WarmRunners {
  readonly #entries = new Set<Entry>()
  #reuseCount = 0

  get idleCount(): number {
    return [...this.#entries].filter(({ isLent }) => !isLent).length
  }

  /** How often nobody had to wait for the start of an agent. */
  get reuseCount(): number {
    return this.#reuseCount
  }

  /** Lends an agent for some work. One that isn't fit for more is closed then, as is one whose work has failed. */
  async use<Result>(
    options: Omit<AcpAgentRunnerOptions, 'onEvent'>,
    work: (
      runner: AcpAgentRunner,
      listen: (listener: RunnerListener) => void,
    ) => Promise<{ readonly result: Result; readonly isFit: boolean }>,
  ): Promise<Result> {
    const key = JSON.stringify([options.launch, options.cwd, options.authMode])
    const idle = [...this.#entries].find((each) => each.key === key && !each.isLent)
    if (idle) this.#reuseCount++
    const entry = idle ?? this.#add(key, options)
    clearTimeout(entry.timer)
    entry.isLent = true
    let isFit = false
    try {
      const end = await work(entry.runner, (listener) => {
        entry.listener = listener
      })
      isFit = end.isFit
      return end.result
    } finally {
      entry.listener = undefined
      entry.isLent = false
      if (isFit && this.#entries.has(entry)) this.#keep(entry)
      else await this.#remove(entry)
    }
  }

  async close(): Promise<void> {
    await Promise.all([...this.#entries].map((entry) => this.#remove(entry)))
  }

  #add(key: string, options: Omit<AcpAgentRunnerOptions, 'onEvent'>): Entry {
    const onEvent = (event: AcpAgentRunnerEvent) => (entry.listener ? entry.listener(event) : decline(runner, event))
    const runner = new AcpAgentRunner({ ...options, onEvent })
    const entry: Entry = { key, runner, isLent: true }
    this.#entries.add(entry)
    return entry
  }

  #keep(entry: Entry): void {
    // Helpers of the agent may still be at work.
    const end = () => (entry.runner.goesOn ? this.#keep(entry) : void this.#remove(entry))
    entry.timer = setTimeout(end, idleMs).unref()
  }

  async #remove(entry: Entry): Promise<void> {
    clearTimeout(entry.timer)
    this.#entries.delete(entry)
    await entry.runner.close()
  }
}

/** A helper of the agent that asks when nobody hears it would wait for ever, and the agent with it. */
function decline(runner: AcpAgentRunner, event: AcpAgentRunnerEvent): void {
  if (event.kind === 'permission_requested') runner.replyPermission(event.prompt.requestId, { isApproved: false })
  if (event.kind === 'question_requested') runner.replyQuestion(event.prompt.requestId, undefined)
}
