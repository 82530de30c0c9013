import { expect, test } from 'vitest'
import { evaluateGoalGate, type GoalWork } from './goal-gate.ts'
import { validateQuestionToolCall } from './question-call.ts'

const done = 'All done. [GOAL_COMPLETE]'

test.each<[Partial<GoalWork>, string]>([
  [{ goalStatus: 'inactive' }, 'reject_not_active'],
  [{ goalOwnerSessionId: ' ' }, 'reject_not_active'],
  [{ goalOwnerSessionId: ' s1 ', assistantReply: undefined }, 'continue_goal'],
  [{ hasPendingApprovals: true }, 'defer_pending'],
  [{ hasActiveBackgroundJobs: true, hasCleanVerifyReceipt: true }, 'defer_pending'],
  [{}, 'require_verify_subagent'],
  [{ hasPassedCheck: true }, 'require_verify_subagent'],
  [{ hasSubagents: false }, 'require_check'],
  [{ hasSubagents: false, hasPassedCheck: true }, 'complete_verified'],
  [{ hasCleanVerifyReceipt: true }, 'complete_verified'],
  [{ hasCleanVerifyReceipt: true, assistantReply: 'Nearly.' }, 'continue_goal'],
])('a goal that is called reached, with %j: %s', (work, action) => {
  const usual: GoalWork = {
    goalStatus: 'active',
    goalOwnerSessionId: 's1',
    activeSessionId: 's1',
    hasBlockingPendingToolCalls: false,
    hasPendingApprovals: false,
    hasActiveBackgroundJobs: false,
    assistantReply: done,
    hasCleanVerifyReceipt: false,
    hasSubagents: true,
    hasPassedCheck: false,
  }
  expect(evaluateGoalGate({ ...usual, ...work }).action).toBe(action)
})

const asks = (question: string, ...options: unknown[]) => ({ questions: [{ question, options }] })

test.each([
  [asks('Which colour?', 'Red', { label: 'Blue', description: 'As the sky' }), undefined],
  [asks('Shall it ring?', 'Yes', 'No', 'Later'), undefined],
  [asks('Shall it also ring?', 'Yes', 'No'), undefined],
  [asks('Ring it?', 'Yes', 'no'), 'trivial'],
  [asks('Should I continue?', 'On the left', 'On the right'), 'placeholder'],
  [asks('Left?', 'On the left', 'On the right'), 'too short'],
  [asks('Which colour?', 'a', 'A', { description: 'b' }), 'at least 2 distinct'],
  [asks('Which colour?', 'Red', 'Option 2'), 'labels are generic'],
  [asks('How can I call the search tool?', 'Red', 'Blue'), 'harness tools'],
  [asks('Which colour?', 'Red', { label: 'Ask', description: 'with get_dynamic_tools' }), 'mechanics'],
  [{ questions: [] }, 'empty or missing'],
  [{ questions: ['Red?'] }, 'structured'],
  [['Red?'], 'must be an object'],
])('%j: %s', (payload, objection) => {
  const verdict = validateQuestionToolCall(payload)
  if (objection === undefined) expect(verdict).toEqual({ allowed: true })
  else expect(verdict).toMatchObject({ allowed: false, errorMessage: expect.stringContaining(objection) })
})

test('a refusal names only tools that the agent can find', () => {
  const refusal = (hiddenTools?: string[]) => {
    const verdict = validateQuestionToolCall(asks('Ring it?', 'Yes', 'No'), { hiddenTools })
    return verdict.allowed ? '' : verdict.errorMessage
  }
  expect(refusal(['todowrite'])).toContain('Note: secondary tools (`todowrite`) are offloaded')
  expect(refusal()).not.toContain('tool')
})

test('nobody watches a subagent, or a turn that began by itself', () => {
  const question = asks('Which colour?', 'Red', 'Blue')
  expect(validateQuestionToolCall(question, { isSubagentSession: true }).allowed).toBe(false)
  expect(validateQuestionToolCall(question, { isAutonomousTurn: true }).allowed).toBe(false)
})

test('a question in another script may be short, and one word', () => {
  for (const question of ['公開する？', '第7章を削除してもよろしいですか？']) {
    expect(validateQuestionToolCall(asks(question, 'Yes', 'No')).allowed).toBe(true)
  }
})
