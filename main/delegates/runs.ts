import type { SubagentActivityDelta, SubagentRecord, SubagentState } from '#shared/contracts/agent-work.ts'
import type { PendingPermission, PermissionReply, QuestionField } from '#shared/contracts/questions.ts'
import type { ExternalSubagentAdapter, OperationResult } from './subagent-adapter.ts'

/**
 * What the outside agents of one kind do and have done, as people see it: the records, their steps, the cards with
 * requests, and the order of turns. A manager only drives its agent. Kept in memory alone.
 */
export interface DelegateRuns {
  /** How many are running. */
  readonly active: number
  get(id: string): DelegateRun | undefined

  /** A new run, `running` from here on. The page hears of it. */
  begin(task: DelegateRunStart): DelegateRun
  /**
   * Does one turn of a run after those that came before, and sets it `running` until then. The signal given to `work`
   * comes when the person stops the run or leaves, when `signal` comes, or at the end of the program. What `work` resolves to
   * ends the run, unless it was stopped; a rejection ends it as `failed`. Never rejects itself.
   */
  turn(run: DelegateRun, work: (signal: AbortSignal) => Promise<RunEnd>, signal?: AbortSignal): Promise<void>
  /** One more step. The page hears first of the step, then, if it was no mere text, of the record. */
  step(run: DelegateRun, delta: SubagentActivityDelta): void
  /** Sets what a step doesn't tell. */
  change(run: DelegateRun, fields: Partial<Pick<SubagentRecord, ChangedFields>>): void
  /** Ends a run that can't have a turn. */
  end(run: DelegateRun, end: RunEnd): void

  /**
   * Shows the person a card. Resolves to their answer, or to undefined when there is none any more: they have closed the
   * card, the signal has come (the agent no longer asks), or the run has ended. However it ends, the card goes.
   */
  askPermission(run: DelegateRun, request: PermissionCard, signal?: AbortSignal): Promise<PermissionAnswer | undefined>
  askQuestion(run: DelegateRun, request: QuestionCard, signal?: AbortSignal): Promise<QuestionAnswer | undefined>

  /** What the engine host asks of them. `sendMessage` hands on what the person says to a run, whether it runs or not. */
  adapter(sendMessage: (run: DelegateRun, text: string) => Promise<OperationResult>): ExternalSubagentAdapter
  /** Stops all. */
  close(): Promise<void>
}

/** How the runs of an agent are named. */
export interface DelegateKind {
  /** `ext_agy_` */
  readonly idPrefix: string
  /** `extperm_agy_`; behind it, questions have `q_`. */
  readonly requestPrefix: string
  /** `Antigravity` */
  readonly agent: string
  /** `antigravity-acp` */
  readonly runtime: string
  /** What people read until it has begun, and when it goes on later. */
  readonly starting: string
  readonly resuming: string
}

/** The same object for as long as the program runs; its record is replaced with every change. */
export interface DelegateRun {
  readonly id: string
  /** That of its parent session. */
  readonly conversationId: string
  readonly record: SubagentState
}

export interface DelegateRunStart {
  readonly parentSessionId: string
  /** For callers without a session. */
  readonly conversationId?: string
  readonly description: string
  readonly prompt: string
  readonly directory: string
  readonly worktreePath?: string
}

export interface RunEnd {
  readonly status: 'completed' | 'failed' | 'stopped'
  /** For people. */
  readonly error?: string
}

type ChangedFields = 'directory' | 'worktreePath' | 'currentAction' | 'reply' | 'costUsd' | 'turns' | 'resumesAtMs'

export type PermissionCard = Pick<
  PendingPermission,
  'action' | 'resources' | 'message' | 'defaultToNo' | 'suppressAlwaysAllowRule'
>

export interface PermissionAnswer {
  readonly reply: PermissionReply
  readonly message?: string
}

export interface QuestionCard {
  readonly title: string
  readonly fields: readonly QuestionField[]
}

/** By the keys of the fields. */
export type QuestionAnswer = Readonly<Record<string, string | readonly string[]>>
