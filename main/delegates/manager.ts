import type { WatchedStatus } from '../inference/status/provider-statuses.ts'
import type { RunEnd } from './runs.ts'
import type { ExternalSubagentAdapter } from './subagent-adapter.ts'

/** An outside coding agent as the rest of the program uses it. */
export interface DelegateManager<
  Task extends DelegateTask = DelegateTask,
  Result extends DelegateResult = DelegateResult,
  Status = unknown,
> {
  /** The settings as they are now. */
  getConfig(): DelegateConfig
  /**
   * Resolves when the agent is done, also when it failed. Rejects when it can't begin, with the reason for people. The
   * signal stops it.
   */
  runTask(task: Task, signal?: AbortSignal): Promise<Result>
  readonly status: WatchedStatus<Status>
  readonly activeRuns: number
  /** For the engine host. */
  readonly subagents: ExternalSubagentAdapter
  close(): Promise<void>
}

export interface DelegateConfig {
  /** Models are offered its tool. */
  readonly enabled: boolean
  /** How it signs in. `api_key` is the only word that both agents have. */
  readonly authMode: string
  /** Works when a task names none; blank when the agent itself chooses. */
  readonly model: string
}

/** What any of them can be asked to do. */
export interface DelegateTask {
  /** A few words. */
  readonly description: string
  readonly prompt: string
  /** The session that hands it on. Its conversation is that of the run. */
  readonly parentSessionId?: string
  /** For callers without a session. */
  readonly conversationId?: string
  /** Without one: the open folder. */
  readonly cwd?: string
  /** An earlier run that goes on. */
  readonly sessionId?: string
  readonly model?: string
  /** A working copy of its own, with this name for its branch if it is a text. Without it the settings decide. */
  readonly worktree?: boolean | string
  readonly attachmentPaths?: readonly string[]
  readonly additionalDirectories?: readonly string[]
  readonly systemPromptAppend?: string
  /** The agent's whole environment: nothing is inherited beside it. */
  readonly environment?: Readonly<Record<string, string>>
  /** Nobody is asked: `isDelegateToolCallAutoApprovable` decides on every request. */
  readonly autoApproveConfinedWorktree?: boolean
  /** Nothing may be written. */
  readonly readOnlyConfinement?: boolean
  /** Nobody waits for the result: the run goes on by itself, or because the person writes to it. */
  readonly direct?: boolean
  /** Hears of the run as soon as there is one. */
  readonly onStarted?: (subagentId: string) => void
}

export interface DelegateResult extends RunEnd {
  readonly ok: boolean
  readonly subagentId: string
  /** The agent's own session. */
  readonly agentSessionId: string | null
  readonly cwd: string
  readonly worktreePath?: string
  readonly reply: string
}
