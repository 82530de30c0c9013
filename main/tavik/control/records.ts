import type { FastPathInfo, TurnStats } from '#shared/contracts/turn-stats.ts'
import type { TavikLedgerSnapshot } from '../../engine/operations/symbolic-ledger.ts'
import type { HarnessDiagnostics } from '../../harness/harness-diagnostics.ts'
import type { EngineHostEvent } from '../../host/ipc/host-event.ts'

/** What programs on this computer read of Agent Tavik's conversations. */

export type SessionOrigin = 'ui' | 'programmatic'
export type SessionStatus = 'idle' | 'running' | 'completed' | 'failed' | 'stopped'
type MessageSource = 'ui' | 'steer' | 'programmatic'

export interface AgentTavikActivity {
  readonly kind: 'view' | 'command' | 'ask' | 'subagent'
  readonly summary: string
  readonly path?: string
  readonly command?: string
  readonly exit?: number
  readonly output?: string
  readonly atMs: number
}

export interface AgentTavikSessionMessage {
  readonly index: number
  readonly role: 'user' | 'assistant'
  readonly text: string
  readonly thought?: string
  readonly activities: readonly AgentTavikActivity[]
  readonly errorText?: string
  /** How the turn ended. */
  readonly ending?: string
  readonly stats?: TurnStats
  readonly createdAtMs: number
  readonly durationMs?: number
  readonly source: MessageSource
}

export interface AgentTavikSessionSummary {
  /** The conversation's id. */
  readonly id: string
  /** The engine's, once it has one. */
  readonly sessionId: string | null
  /** Who began it. */
  readonly origin: SessionOrigin
  readonly model: string
  readonly cwd: string
  readonly title: string
  readonly status: SessionStatus
  readonly messageCount: number
  readonly createdAtMs: number
  readonly updatedAtMs: number
}

export type PermissionAsked = Extract<EngineHostEvent, { kind: 'permission_asked' }>
export type QuestionAsked = Extract<EngineHostEvent, { kind: 'question_asked' }>

export interface AgentTavikSessionDetail
  extends AgentTavikSessionSummary,
    Pick<TavikLedgerSnapshot, 'ledger' | 'epochLedgerXml'> {
  readonly messages: readonly AgentTavikSessionMessage[]
  readonly pendingPermissions: readonly PermissionAsked[]
  readonly pendingQuestions: readonly QuestionAsked[]
}

export interface AgentTavikTurnOptions {
  readonly model?: string
  readonly cwd?: string
  readonly title?: string
  /** The window goes to the conversation, and takes its model and folder over. */
  readonly syncUi?: boolean
  readonly timeoutMs?: number
}

export interface AgentTavikTurnRequest extends AgentTavikTurnOptions {
  readonly prompt: string
  /** A new conversation without it. */
  readonly conversationId?: string
  readonly inferenceHost?: string
  readonly executionHost?: string
  readonly executionCwd?: string
  /** A model has to answer. */
  readonly bypassFastPath?: boolean
  /** Hears of the conversation until the turn has ended. */
  readonly onEvent?: (event: AgentTavikStreamEvent) => void
  /** Comes when nobody waits for the turn any more, which then ends. */
  readonly signal?: AbortSignal
}

export interface AgentTavikTurnResult extends Pick<TavikLedgerSnapshot, 'ledger' | 'epochLedgerXml'> {
  readonly ok: boolean
  /** `finished`, or why it ended otherwise; `timed_out` when the caller's time was up. */
  readonly ending: string
  readonly conversationId: string
  readonly sessionId: string | null
  readonly model: string
  readonly cwd: string
  readonly reply: string
  readonly thought: string
  readonly activities: readonly AgentTavikActivity[]
  readonly errorText: string
  readonly stats?: TurnStats
  /** A rule has answered, no model. */
  readonly fastPath?: FastPathInfo
  readonly diagnostics: HarnessDiagnostics
  readonly durationMs: number
}

/** What subscribers hear of a conversation. */
export type AgentTavikStreamEvent = { readonly conversationId: string; readonly atMs: number } & (
  | {
      readonly type: 'session_bound'
      readonly sessionId: string | null
      readonly model: string
      readonly cwd: string
      readonly syncUi: boolean
    }
  | { readonly type: 'user_message'; readonly text: string; readonly source: MessageSource }
  | { readonly type: 'engine_event'; readonly event: EngineHostEvent }
  | { readonly type: 'turn_completed'; readonly result: AgentTavikTurnResult }
)
