/*
 * Decides whether one run of Claude Code may use a tool. A call first has to belong to a run that
 * is still going. Questions then go to the person as a card, and for other calls either the rules
 * for a confined copy decide alone or the person is asked through `runs`. Both waits for a person
 * get the signal of the call, and an answer that never came is turned into a refusal with a
 * reason.
 */
import { trimmedTextOf } from '#shared/json/fields.ts'
import { isDelegateToolCallAutoApprovable } from '../auto-approval.ts'
import type { DelegateRun, DelegateRuns } from '../runs.ts'
import { questionCardOf, questionTool, withAnswers } from './questions.ts'
import type { CanUseTool, ClaudeDecision } from './sdk.ts'
import { describeClaudeToolCall } from './tool-calls.ts'

export interface ClaudeLimits {
  /** Nobody is asked: the rules for a copy of the project decide. */
  readonly isConfined: boolean
  /**
   * Counts only together with `isConfined`; the way that asks the person doesn't look at it.
   */
  readonly isReadOnly: boolean
}

/** Answers Claude Code when it wants to use a tool that its own settings don't allow. */
export const createCanUseToolHandler =
  (runs: DelegateRuns, run: DelegateRun, { isConfined, isReadOnly }: ClaudeLimits): CanUseTool =>
  async (tool, input, context) => {
    const { signal, suggestions = [] } = context
    if (signal.aborted || run.record.status !== 'running') return deny('Delegated Claude run was stopped.')
    // A question changes nothing, so the rules for a copy of the project don't decide on it.
    const questions = tool === questionTool ? questionCardOf(input) : undefined
    // Input that yields no card isn't let through here: it goes on to the ordinary decision below.
    if (questions) {
      const answers = await runs.askQuestion(run, questions, signal)
      return answers
        ? { behavior: 'allow', updatedInput: withAnswers(input, answers) }
        : deny(whyUnanswered(run, signal))
    }
    const { command, filePath, label } = describeClaudeToolCall(tool, input)
    // The blocked path comes first, and empty or repeated ones drop out: `a.txt` as both gives
    // just `['a.txt']`.
    const resources = [...new Set([context.blockedPath ?? '', filePath])].filter(Boolean)
    const allowed: ClaudeDecision = { behavior: 'allow', updatedInput: input }

    if (isConfined) {
      const isHarmless = await isDelegateToolCallAutoApprovable({
        toolOrTitle: tool,
        commandText: command,
        filePaths: resources,
        worktreeRoot: run.record.directory,
        hasSecurityWarning: context.defaultToNo === true,
        readOnlyMode: isReadOnly,
      })
      return isHarmless ? allowed : deny(outsideOfLimits)
    }

    // Without a rule to keep, Claude Code would ask the same again.
    const suppressAlwaysAllowRule = context.suppressAlwaysAllowRule || suggestions.length === 0
    // Not awaited at once, so that the run can show below that it waits. With an `await` here that
    // notice would come only after the answer.
    const asked = runs.askPermission(
      run,
      {
        action: trimmedTextOf(context.displayName) ?? `claude:${tool}`,
        resources: resources.length > 0 ? resources : [label],
        message:
          trimmedTextOf(context.title) ??
          trimmedTextOf(context.description) ??
          trimmedTextOf(context.decisionReason) ??
          `Claude delegate requests ${tool}: ${label}`,
        ...(context.defaultToNo && { defaultToNo: true }),
        ...(suppressAlwaysAllowRule && { suppressAlwaysAllowRule }),
      },
      signal,
    )
    if (run.record.waitingPermission) runs.change(run, { currentAction: `Waiting for approval (${tool})…` })
    const answer = await asked
    if (!answer) return deny(whyUnanswered(run, signal))
    if (answer.reply === 'reject') return deny(answer.message?.trim() || 'Denied by user in Vantrel Desktop.')
    runs.change(run, { currentAction: `Running ${tool}…` })
    // An "always" that has no rule to keep counts as a plain yes for this one call.
    const isForAlways = answer.reply === 'always' && !suppressAlwaysAllowRule
    return isForAlways ? { ...allowed, updatedPermissions: suggestions } : allowed
  }

/**
 * The order picks the most telling reason: a run stopped by the user is named as such even when
 * the signal is aborted as well. The dismissal is left for a run that still goes on.
 */
function whyUnanswered({ record }: DelegateRun, { aborted }: AbortSignal): string {
  if (record.status === 'stopped') return 'Stopped by user.'
  if (aborted) return 'Aborted while waiting for approval.'
  return record.status === 'running' ? 'The user dismissed the questions.' : 'Delegated Claude run ended.'
}

const outsideOfLimits =
  'Blocked by Agent Tavik sovereign worktree confinement policy (outside worktree or irreversible/critical command).'

const deny = (message: string): ClaudeDecision => ({ behavior: 'deny', message })
