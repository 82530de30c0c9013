import type { BareGitSnapshot, ShellWriteSnapshot } from '../neighbours.ts'
import type { SubagentSpawn } from '../session/subagents.ts'
import type { Prediction } from '../tavik-neighbours.ts'

/** What is remembered of a tool call from before it runs until it has ended. */
export interface CallFacts {
  /** Each gives a file lock back. */
  readonly locks: (() => void)[]
  /** The subagent that it starts. */
  spawn?: SubagentSpawn
  /** For the end of its result: the model repeats itself. */
  loopWarning?: string
  prediction?: Prediction
  /** The folder's files before a command that may write. */
  filesBefore?: ShellWriteSnapshot
  gitBefore?: BareGitSnapshot
}

/** One record for each call that runs. */
export class RunningCalls {
  readonly #calls = new Map<string, CallFacts>()

  /** To be asked for every call, before anything else about it: `isInner` relies on it. */
  of(callId: string): CallFacts {
    const known = this.#calls.get(callId)
    if (known) return known
    const facts: CallFacts = { locks: [] }
    this.#calls.set(callId, facts)
    return facts
  }

  /** For the end of the call. */
  take(callId: string): CallFacts {
    const facts = this.of(callId)
    this.#calls.delete(callId)
    return facts
  }

  /** Whether another tool makes this call, as the gateway and batch scripts do. The engine numbers such calls behind a dot. */
  isInner(callId: string): boolean {
    const dot = callId.lastIndexOf('.')
    return dot > 0 && this.#calls.has(callId.slice(0, dot))
  }
}
