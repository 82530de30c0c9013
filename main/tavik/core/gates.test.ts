/*
 * Drives the authority gates in two ways. The first three tests send tool calls through the same
 * steps: the call is classified, its approach signature is taken, and evaluateAuthorityGates
 * judges it against a session with a real LandmarkGuard. Their order of recorded checks matters,
 * since each expectation rests on the state that the earlier lines left. The table at the end
 * calls the two underlying gates directly, to reach refusals that evaluateAuthorityGates, with its
 * fixed inputs, doesn't produce.
 */
import { expect, test } from 'vitest'
import { approachSignatureForToolCall } from './approach-signature.ts'
import { classifyToolAuthority } from './authority.ts'
import {
  evaluateAuthorityGates,
  evaluateDelegateGate,
  evaluateReversibilityGate,
  type ReversibilityRequest,
} from './gates.ts'
import { LandmarkGuard } from './landmarks.ts'

function startSession() {
  const session = {
    sessionTainted: false,
    taintSources: [] as string[],
    oneShotTaintApprovals: new Set<string>(),
    landmarkGuard: new LandmarkGuard(),
  }
  // Gives the blocking message, or null when the call may go ahead. The session is shared between
  // calls, so an approval that one call uses up is gone for the next.
  const refusal = (tool: string, input: object) => {
    const authority = classifyToolAuthority(tool, input)
    return evaluateAuthorityGates(tool, input, approachSignatureForToolCall(tool, input), session, authority)
      .blockedMessage
  }
  return { session, refusal, push: () => refusal('shell', { command: 'git push' }) }
}

test('nothing leaves the computer before the work is proven', () => {
  const { push, refusal, session } = startSession()
  const { landmarkGuard } = session
  expect(push()).toContain('DENY] irreversible_effect_blocked_until_reversible_check_passes. ')
  landmarkGuard.registerSubgoal('s', 'It builds', 'make')
  // A passing check of no subgoal satisfies the first condition only; 's' is still unlocked, so
  // the refusal changes its reason.
  landmarkGuard.recordStepCheck(null, 0, 1)
  expect(push()).toContain('irreversible_effect_blocked_unlocked_subgoals(1)')
  landmarkGuard.recordStepCheck('s', 0, 2)
  // Two failures in a row still count as one regressed subgoal, because a flag on the landmark is
  // set, not a tally.
  for (const seq of [3, 4]) landmarkGuard.recordStepCheck('s', 1, seq)
  expect(push()).toContain('irreversible_effect_blocked_regressed_subgoals(1)')
  landmarkGuard.recordStepCheck('s', 0, 5)
  expect(push()).toBeNull()
  expect(refusal('shell', { command: 'rm -rf build' })).toBeNull()
})

test('after something untrusted the person is asked, and a yes counts once', () => {
  const { push, refusal, session } = startSession()
  // Without a passed check the push would be denied before taint is looked at, and no ask would
  // appear.
  session.landmarkGuard.recordStepCheck(null, 0, 1)
  Object.assign(session, { sessionTainted: true, taintSources: ['webfetch', 'mcp:docs'] })
  expect(refusal('webfetch', { url: 'https://a.test' })).toBeNull()
  expect(push()).toBe(
    "[Tavik Authority Taint Narrowing: ASK] Session is tainted (webfetch, mcp:docs); 'Always Allow' on 'send' capability narrowed to explicit interactive approval for (shell:git push).",
  )
  // The exact signature and the wildcard each let one push through; the second push asks again.
  for (const approval of ['shell:git push', '*']) {
    session.oneShotTaintApprovals.add(approval)
    expect(push()).toBeNull()
    expect(push()).toContain('ASK')
  }
  // Approvals match by the whole signature, so one for a longer command doesn't cover this push.
  session.oneShotTaintApprovals.add('shell:git push origin')
  expect(push()).toContain('ASK')
})

test('another agent may work in a copy, and in the project itself only after a yes', () => {
  const { refusal } = startSession()
  // No check has passed in this session, which shows that delegation doesn't wait for one.
  expect(refusal('delegate_agent', { prompt: 'Fix it.' })).toBeNull()
  expect(refusal('delegate_agent', { prompt: 'Fix it.', mode: 'in_place' })).toContain('Delegate Gate: ASK')
})

const open = { configuredDecision: 'allow', tainted: false, insideWorkspace: true } as const
const step: ReversibilityRequest = {
  ...open,
  reversibilityTier: 1,
  capability: 'read',
  hasReversiblePass: false,
  unlockedSubgoals: 0,
  regressedSubgoals: 0,
}
const delegation = { ...open, delegateConnected: true, secretScrubbed: true, mode: 'worktree_patch' }

// The gates run while the table is built, and each decision becomes its test's title through %j.
// Every row but the last changes a single field of an admissible request, so the reason can come
// only from that field.
test.each([
  [evaluateReversibilityGate({ ...step, reversibilityTier: 5 }), 'deny', 'invalid_reversibility_tier'],
  [evaluateReversibilityGate({ ...step, unlockedSubgoals: -1 }), 'deny', 'invalid_subgoal_count'],
  [evaluateReversibilityGate({ ...step, insideWorkspace: false }), 'deny', 'outside_workspace_denied'],
  [evaluateReversibilityGate({ ...step, configuredDecision: 'ask' }), 'ask', 'configured_ask'],
  [evaluateDelegateGate({ ...delegation, delegateConnected: false }), 'deny', 'delegate_not_connected'],
  [evaluateDelegateGate({ ...delegation, secretScrubbed: false }), 'deny', 'unscrubbed_delegate_egress_denied'],
  [evaluateDelegateGate({ ...delegation, mode: 1.5 }), 'deny', 'invalid_delegate_mode'],
  [evaluateDelegateGate({ ...delegation, mode: 'constructor' }), 'deny', 'invalid_delegate_mode'],
  [evaluateDelegateGate({ ...delegation, configuredDecision: 'maybe' }), 'deny', 'invalid_configured_decision'],
  [evaluateDelegateGate({ ...delegation, configuredDecision: 'deny' }), 'deny', 'configured_deny'],
  [
    evaluateDelegateGate({ ...delegation, mode: 3, tainted: true }),
    'ask',
    'tainted_session_narrowed_always_allow_to_ask',
  ],
])('%j', (decided, decision, reason) => {
  expect(decided).toEqual({ decision, reason })
})
