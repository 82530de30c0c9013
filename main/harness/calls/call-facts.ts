import type { BareGitState } from '../../exec/sandbox/planted-git-files.ts'
import type { TavikPrediction } from '../../tavik/core/hypotheses.ts'
import type { SubagentSpawn } from '../session/subagents.ts'

/** What is remembered of a tool call from before it runs until it has ended. */
export interface CallFacts {
  /** Each gives a file lock back. */
  readonly locks: (() => void)[]
  /** By a guard, or not yet let through. */
  isRefused: boolean
  /** Its tool has made calls of its own. */
  hasInnerCalls: boolean
  /** What the model has to learn of inner calls whose results it doesn't read. */
  readonly innerNotes: string[]
  /** From where it has let in text from outside, also by calls of its own. */
  readonly taintSources: string[]
  /** What it gives lies on disk sealed, and isn't written there in the clear. */
  isSealed: boolean
  /** Things may be different after it. */
  mayChange: boolean
  /** The subagent that it starts. */
  spawn?: SubagentSpawn
  prediction?: TavikPrediction
  /** Asks the gates of Agent Tavik what stands against the call; nothing without them. */
  objection?: () => string | undefined
  gitBefore?: BareGitState
}

/** One record for each call that runs. */
export class RunningCalls {
  readonly #calls = new Map<string, CallFacts>()

  /** To be asked for every call, before anything else about it: `isInner` relies on it. */
  of(callId: string): CallFacts {
    const known = this.#calls.get(callId)
    if (known) return known
    const facts: CallFacts = {
      locks: [],
      isRefused: false,
      isSealed: false,
      mayChange: false,
      hasInnerCalls: false,
      innerNotes: [],
      taintSources: [],
    }
    this.#calls.set(callId, facts)
    const outer = this.outerOf(callId)
    if (outer) outer.hasInnerCalls = true
    return facts
  }

  /** Only looks. */
  peek(callId: string): CallFacts | undefined {
    return this.#calls.get(callId)
  }

  /** For the end of the call. */
  take(callId: string): CallFacts {
    const facts = this.of(callId)
    this.#calls.delete(callId)
    return facts
  }

  /** Whether another tool makes this call, as the gateway and batch scripts do. */
  isInner(callId: string): boolean {
    return this.outerOf(callId) !== undefined
  }

  /** The call whose tool makes this one. The engine numbers such calls behind a dot. */
  outerOf(callId: string): CallFacts | undefined {
    return this.#calls.get(callId.slice(0, Math.max(0, callId.lastIndexOf('.'))))
  }
}
