import type { TBenchSuiteChoice } from '#shared/commands/tbench-command.ts'
import type { InteractionChannel } from '#shared/contracts/interactions.ts'
import type { JsonRecord } from '#shared/json/fields.ts'
import type { QuestionAnswers } from '../../engine/operations/answer-requests.ts'
import type { TavikLedgerSnapshot } from '../../engine/operations/symbolic-ledger.ts'
import type { Delegation } from '../../tools/host/tavik-operations.ts'
import type { FastPathTest } from '../core/fastpath/admin.ts'
import type { FastPathMiningOptions } from '../core/fastpath/mine-rules.ts'
import type { FastPathRule } from '../core/fastpath/rule.ts'
import type { AskedDecision, Decision } from './interactions/apply-decision.ts'
import type {
  AgentTavikSessionDetail,
  AgentTavikSessionSummary,
  AgentTavikStreamEvent,
  AgentTavikTurnOptions,
  AgentTavikTurnRequest,
  AgentTavikTurnResult,
} from './records.ts'
import type { InferControl, RoutingSnapshot } from './ui-bridge.ts'

/** All that programs on this computer can have done, by whatever way they ask. */
export interface ControlOperations {
  getStatus(): JsonRecord
  listModels(): Promise<readonly object[]>
  uiControl(action: UiAction): Promise<JsonRecord>
  getRoutingSnapshot(conversationId?: string): RoutingSnapshot
  listConnectedHosts(options?: { readonly force: boolean }): Promise<readonly JsonRecord[]>
  readonly inferControl: InferControl
  qualifyInferenceHost(host?: string): Promise<JsonRecord & { readonly ok: boolean }>

  listSessions(): readonly AgentTavikSessionSummary[]
  createSession(options: SessionOptions): Promise<AgentTavikSessionSummary>
  /** By the id of the conversation or of its session. */
  getSession(id: string): Promise<AgentTavikSessionDetail | null>
  getLedger(id?: string): Promise<TavikLedgerSnapshot>
  /** Gives the way to stop listening. */
  subscribeSessionEvents(conversationId: string, listener: (event: AgentTavikStreamEvent) => void): () => void

  /** Fails without a prompt; how the turn went is told by its result. */
  runTurn(request: AgentTavikTurnRequest & FromApi): Promise<AgentTavikTurnResult>
  steer(steering: Steering): Promise<{ readonly ok: boolean; readonly conversationId: string }>
  interrupt(conversationId?: string): Promise<{ readonly ok: true; readonly conversationId: string }>
  /** Only for conversations that began through the control API, and never for a person who wants to be asked. */
  replyPermission(answer: PermissionAnswer): Promise<boolean>
  replyQuestion(id: string, answer: QuestionAnswers, sessionId?: string): Promise<boolean>

  synthesizeInteraction(request: InteractionRequest): Promise<object>
  resolveInteraction(answer: InteractionAnswer): Promise<object>

  listFastPathRules(): Promise<object>
  registerFastPathRule(rule: unknown): Promise<object>
  /** Null when there is no such rule. */
  updateFastPathRule(id: string, changes: Partial<Pick<FastPathRule, 'mode' | 'priority'>>): Promise<object | null>
  removeFastPathRule(id: string): Promise<object>
  testFastPathPrompt(test: FastPathTest): Promise<object>
  getFastPathTelemetry(): Promise<object>
  verifyFastPathRules(): Promise<object>
  mineFastPathCandidates(options: Pick<FastPathMiningOptions, 'minTtftMs' | 'minCount'>): Promise<object>

  getDelegatesStatus(): Promise<JsonRecord>
  delegate(request: DelegationRequest): Promise<JsonRecord>

  listPracticeTasks(asked: Parameters<Practice['listTasks']>[0]): Promise<readonly object[]>
  listPracticeSessions(): readonly object[]
}

/** Tasks by which the agent practises, and the containers in which it does so now. */
export interface Practice {
  listTasks(asked: { readonly suite: TBenchSuiteChoice; readonly filter: string }): Promise<readonly object[]>
  listSessions(): readonly object[]
}

/** Other coding agents that work for this program. */
export interface Delegations {
  enabledTargets(): readonly DelegationRequest['target'][]
  getStatus(): Promise<JsonRecord>
  delegate(request: DelegationRequest): Promise<JsonRecord>
}

export interface DelegationRequest extends Delegation {
  readonly conversationId?: string
  readonly cwd?: string
  readonly syncUi?: boolean
}

/** A conversation that begins with it belongs to the programs that use the control API. */
interface FromApi {
  readonly viaApi?: boolean
}

export interface SessionOptions extends Omit<AgentTavikTurnOptions, 'timeoutMs'>, FromApi {
  readonly id?: string
}

export interface Steering {
  readonly message: string
  readonly conversationId?: string
  readonly model?: string
  readonly syncUi?: boolean
}

export interface PermissionAnswer {
  readonly id: string
  readonly decision: 'once' | 'always' | 'reject'
  readonly sessionId?: string
  readonly message?: string
}

export interface InteractionRequest {
  readonly conversationOrSessionId?: string
  readonly guidance?: string
  readonly channel?: InteractionChannel
  readonly sessionTainted?: boolean
  readonly confirmTaintedSend?: boolean
}

export interface InteractionAnswer {
  readonly conversationOrSessionId: string
  readonly interaction: AskedDecision
  readonly resolution: Decision
  /** Lets the agent go on at once. */
  readonly resumeNow?: boolean
  readonly syncUi?: boolean
}

export type UiAction =
  | { readonly action: 'select_model' | 'new_chat' | 'focus_window' }
  | { readonly action: 'select_conversation'; readonly conversationId: string }
  | { readonly action: 'set_cwd'; readonly cwd: string }
  | { readonly action: 'set_inference_target'; readonly target: string; readonly conversationId?: string }
  | {
      readonly action: 'set_execution_target'
      readonly target: string
      readonly cwd?: string
      readonly conversationId?: string
    }
