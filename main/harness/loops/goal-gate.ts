import type { HarnessSessionState } from '../core/harness-session.ts'

export type GoalDecision =
  | { readonly action: 'reject_not_active'; readonly reason: 'goal_not_active' | 'session_mismatch' }
  | {
      readonly action: 'defer_pending'
      readonly reason: 'pending_tool_calls' | 'pending_approvals' | 'active_background_jobs'
    }
  | { readonly action: 'require_verify_subagent' | 'require_check' | 'continue_goal'; readonly prompt: string }
  | { readonly action: 'complete_verified' }

export interface GoalWork {
  readonly goalStatus: HarnessSessionState['goalModeStatus']
  readonly goalOwnerSessionId: string
  readonly activeSessionId: string
  readonly hasBlockingPendingToolCalls: boolean
  readonly hasPendingApprovals: boolean
  readonly hasActiveBackgroundJobs: boolean
  readonly assistantReply?: string
  readonly hasCleanVerifyReceipt: boolean
  /** Without them nobody else can look, and a check of the agent's own is enough. */
  readonly hasSubagents: boolean
  /** Such a check has passed since the last edit. */
  readonly hasPassedCheck: boolean
}

/** By this an agent says that its goal is reached. */
export const goalCompleteMark = '[GOAL_COMPLETE]'

const verificationPrompt = `[Goal Verification Gate] Do NOT conclude with \`${goalCompleteMark}\` without an independent clean-room \`verify\` subagent receipt. Spawn \`subagent\` with \`agent: "verify"\` to inspect all modified files independently and run the real build and test verification suite. Wait for its \`<background-result kind="subagent">\` receipt, and emit \`${goalCompleteMark}\` only after \`verify\` confirms PASS.`

const checkPrompt = `[Goal Verification Gate] Do NOT conclude with \`${goalCompleteMark}\` without a passed check. No test or check command has passed since your last edit. Run the real build and test verification suite as a command of its own, and emit \`${goalCompleteMark}\` only after it has passed.`

const continuationPrompt = `Continue executing the active \`/goal\` objective. Before emitting \`${goalCompleteMark}\`, run an independent \`verify\` subagent check that confirms that all acceptance criteria pass.`

/** Whether a goal is reached, when its session has come to rest: somebody else must have looked, where there is anybody. */
export function evaluateGoalGate(work: GoalWork): GoalDecision {
  const owner = work.goalOwnerSessionId.trim()
  if (work.goalStatus !== 'active') return { action: 'reject_not_active', reason: 'goal_not_active' }
  if (!owner || owner !== work.activeSessionId.trim())
    return { action: 'reject_not_active', reason: 'session_mismatch' }
  if (work.hasBlockingPendingToolCalls) return { action: 'defer_pending', reason: 'pending_tool_calls' }
  if (work.hasPendingApprovals) return { action: 'defer_pending', reason: 'pending_approvals' }
  if (work.hasActiveBackgroundJobs) return { action: 'defer_pending', reason: 'active_background_jobs' }
  if (!work.assistantReply?.includes(goalCompleteMark)) return { action: 'continue_goal', prompt: continuationPrompt }
  if (work.hasCleanVerifyReceipt || (!work.hasSubagents && work.hasPassedCheck)) return { action: 'complete_verified' }
  return work.hasSubagents
    ? { action: 'require_verify_subagent', prompt: verificationPrompt }
    : { action: 'require_check', prompt: checkPrompt }
}
