import type { ClaudeDelegateRunResult, ClaudeDelegateTaskInput } from '../../delegates/claude/claude-delegate.ts'
import type { DelegateManager, DelegateResult, DelegateTask } from '../../delegates/manager.ts'
import type { DelegateMode } from '../core/delegate-calls.ts'

/** Other coding agents, as far as this computer has them. */
export interface OutsideAgents {
  readonly antigravity?: DelegateManager<AntigravityTask> & {
    /** How the agents stand that are kept ready. */
    getWarmPoolStats?(): Promise<object>
  }
  readonly claude?: DelegateManager<ClaudeDelegateTaskInput, ClaudeDelegateRunResult>
}
export type DelegateTarget = keyof OutsideAgents

type AntigravityTask = DelegateTask & { readonly effort?: string; readonly executionMode?: 'plan' | 'auto' }

export interface DelegateTurnRequest {
  readonly target: DelegateTarget
  readonly parentSessionId: string
  readonly description: string
  readonly prompt: string
  /** What it should know beside the prompt. */
  readonly brief: string
  readonly cwd: string
  readonly mode: DelegateMode
  /** An earlier run that goes on. */
  readonly subagentId?: string
  readonly model?: string
  readonly effort?: string
  readonly maxBudgetUsd?: number
  /** All that it sees of the environment. */
  readonly environment: Readonly<Record<string, string>>
  readonly signal?: AbortSignal
}

export interface DelegateTurnResult {
  readonly subagentId: string
  readonly agentSessionId: string | null
  readonly summaryText: string
  readonly costUsd: number
  /** Null when the other agent chose it. */
  readonly model: string | null
}

export const agentNames: Readonly<Record<DelegateTarget, string>> = { antigravity: 'Antigravity', claude: 'Claude' }

/** Has another agent work on a task, within the limits of the mode. Fails when it doesn't come to an end. */
export async function runDelegateTurn(
  agents: OutsideAgents,
  request: DelegateTurnRequest,
): Promise<DelegateTurnResult> {
  const { brief, environment, mode, model, signal, subagentId, target } = request
  const task = {
    parentSessionId: request.parentSessionId,
    description: request.description,
    prompt: request.prompt,
    cwd: request.cwd,
    environment,
    model,
    effort: request.effort,
    sessionId: subagentId,
    worktree: false, // the folder is a copy already, or meant to be changed
    systemPromptAppend: brief,
    autoApproveConfinedWorktree: mode !== 'in_place',
    readOnlyConfinement: mode === 'read_only',
  }
  const result = await askAgent(agents, target, task, request, signal)
  const name = agentNames[target]
  if (!result.ok) throw new Error(result.error || `${name} run ended with status ${result.status}`)
  return {
    subagentId: result.subagentId,
    agentSessionId: result.agentSessionId,
    costUsd: result.costUsd ?? 0,
    model: model?.trim() || agents[target]?.getConfig().model.trim() || null,
    summaryText: result.reply || `(${name} completed with empty text reply)`,
  }
}

async function askAgent(
  { antigravity, claude }: OutsideAgents,
  target: DelegateTarget,
  task: DelegateTask,
  { maxBudgetUsd, mode }: DelegateTurnRequest,
  signal: AbortSignal | undefined,
): Promise<DelegateResult & { readonly costUsd?: number }> {
  const isReadOnly = mode === 'read_only'
  if (target === 'claude' && claude) {
    return claude.runTask({ ...task, maxBudgetUsd, permissionMode: isReadOnly ? 'plan' : 'acceptEdits' }, signal)
  }
  if (target === 'antigravity' && antigravity) {
    return antigravity.runTask({ ...task, executionMode: isReadOnly ? 'plan' : 'auto' }, signal)
  }
  throw new Error(`${agentNames[target]} delegate manager is not mounted.`)
}
