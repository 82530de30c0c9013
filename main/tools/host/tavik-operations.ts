/*
 * Puts the operations offered to outside agents on top of the control that leads Agent Tavik.
 * Several calls pass straight through. The others add an `ok` mark to the ledger, keep unpromoted
 * rules in shadow mode, or ask the person before a verify command is handed on. Nothing is stored
 * here between calls.
 */
import { type JsonRecord, recordOf } from '#shared/json/fields.ts'
import type { ConfirmCommand } from './confirm-command.ts'
import type { AgentTurns, DelegateName } from './session-runner.ts'

/** What outside agents may ask of Agent Tavik, and of the other agents that it works with. */
export interface TavikOperations {
  /** Computers on which models or tools can run. */
  listConnectedHosts(): Promise<readonly JsonRecord[]>
  /** What a session knows; default: the one that the window shows. */
  getAgentTavikLedger(session?: { readonly sessionId?: string }): Promise<JsonRecord>
  /** Rules that answer simple prompts without a model. */
  listFastPathRules(): Promise<JsonRecord>
  testFastPathPrompt(request: FastPathTest): Promise<JsonRecord>
  /** Without `promoteActive` the rule only watches. */
  registerFastPathRule(request: { readonly rule: unknown; readonly promoteActive: boolean }): Promise<JsonRecord>
  getFastPathTelemetry(): Promise<JsonRecord>
  getExternalDelegatesStatus(): Promise<JsonRecord>
  delegateToExternalAgent(request: DelegationRequest): Promise<JsonRecord>
}

export interface FastPathTest {
  readonly prompt: string
  readonly cwd?: string
  readonly conversationId?: string
}

/**
 * Shared by both sides of a delegation. The caller's session is kept out because the sides name it
 * differently: `parentSessionId` outside, `conversationId` for the control.
 */
export interface Delegation {
  readonly target: DelegateName
  readonly prompt: string
  readonly description?: string
  /**
   * The tool in tavik-tools.ts has its own list of these; a mode added only here can't be chosen
   * by an agent.
   */
  readonly mode?: 'read_only' | 'worktree_patch' | 'in_place'
  readonly verifyCommand?: string
  /** Goes on with an earlier delegation. */
  readonly sessionId?: string
  readonly model?: string
  readonly effort?: 'low' | 'medium' | 'high' | 'max'
  readonly maxBudgetUsd?: number
}

export interface DelegationRequest extends Delegation {
  /** On whose behalf. */
  readonly parentSessionId?: string
}

/** Whoever leads Agent Tavik. */
export interface TavikControl extends AgentTurns {
  listConnectedHosts(): Promise<readonly JsonRecord[]>
  getLedger(sessionId?: string): Promise<JsonRecord>
  listFastPathRules(): Promise<JsonRecord>
  testFastPathPrompt(request: FastPathTest): Promise<JsonRecord>
  registerFastPathRule(rule: unknown): Promise<JsonRecord>
  getFastPathTelemetry(): Promise<JsonRecord>
  getDelegatesStatus(): Promise<JsonRecord>
  delegate(request: Delegation & { readonly conversationId?: string }): Promise<JsonRecord>
}

/**
 * `activeFolder` is a function so that the folder is read when a confirmation is needed, not when
 * the operations are built.
 */
export const tavikOperations = (
  control: TavikControl,
  confirmCommand: ConfirmCommand,
  activeFolder: () => string,
): TavikOperations => ({
  listConnectedHosts: () => control.listConnectedHosts(),
  // `ok` comes first, so an `ok` in the ledger's own answer replaces it.
  getAgentTavikLedger: async (session) => ({ ok: true, ...(await control.getLedger(session?.sessionId)) }),
  listFastPathRules: () => control.listFastPathRules(),
  testFastPathPrompt: (request) => control.testFastPathPrompt(request),
  registerFastPathRule({ rule, promoteActive }) {
    const record = recordOf(rule)
    // Overwrites whatever mode the rule asks for unless it is promoted. A promoted rule keeps its
    // own mode, and a value that isn't a record goes on unchanged for the control to judge.
    return control.registerFastPathRule(record && !promoteActive ? { ...record, mode: 'shadow' } : rule)
  },
  getFastPathTelemetry: () => control.getFastPathTelemetry(),
  getExternalDelegatesStatus: () => control.getDelegatesStatus(),
  async delegateToExternalAgent({ parentSessionId, ...request }) {
    const { verifyCommand: command } = request
    const reason = 'Checks what another agent has changed, in a copy of the project.'
    // Has to be settled before `delegate`, since a refusal must leave nothing started. Without a
    // verify command nobody is asked.
    if (command && !(await confirmCommand({ command, cwd: activeFolder(), reason }))) {
      throw new Error('The person declined the verify command, so nothing was delegated.')
    }
    return control.delegate({ ...request, conversationId: parentSessionId })
  },
})
