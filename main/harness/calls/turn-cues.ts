/*
 * Gathers the short hints that are added once a call has ended: on repetition, on reading without
 * news, on a step budget that runs out, on a write that was cut off, and on going in circles.
 * `turnCues` asks each helper and keeps the hints that apply. Counters and "already sent" flags
 * live in the session's state, which is why it all runs without waiting: calls that end side by
 * side can't get between a check and its update.
 */
import { writeToolOf } from '../core/tool-calls.ts'
import { evaluateReadOnlySpin } from '../loops/read-only-spin.ts'
import { truncationRecoveryText } from '../prompt/truncation-recovery.ts'
import { isIncompleteStreamError } from '../stream/stream-failure.ts'
import type { EndedCall, Outcome } from './call-outcome.ts'
import { type CallScene, spinLimits } from './call-scene.ts'
import type { Comparison } from './repeat-guards.ts'

/** So many steps before the end of the turn the agent is told. */
const wrapUpSteps = 10
/**
 * Limits how often the longer reminder is given for as long as the state's counter isn't reset.
 */
const mostBacktracks = 3

const failureInertia =
  '[ToolPulse: Failure Inertia — identical error repeated with no code change in between. Diagnose the root cause and apply a concrete change before retrying.]'

const backtrack = `<system-reminder>[PMCoder Phase: BACKTRACK]
Repeated test failure or single-file edit churn was detected. Stop patching local symptoms. Run \`git diff\`, trace the shared root invariant across all coupled files and modules, and fix it cleanly before re-running the full test suite. Do not conclude while tests fail.
</system-reminder>`

/** What the agent should know of its way so far, now that one more call has ended. Without a wait: calls end side by side. */
export function turnCues(scene: CallScene, event: EndedCall, outcome: Outcome, comparison: Comparison): string[] {
  const { diag, cfg } = scene.harness
  const hasFailed = outcome === 'failed'
  const cues = [
    comparison.warning,
    spinCue(scene, event, comparison),
    stepBudgetCue(scene, event),
    hasFailed ? cutWriteCue(event) : undefined,
    cfg.toolPulse && comparison.repeatsFailure ? failureInertia : undefined,
  ].filter((cue) => cue !== undefined)
  // Counts the cues gathered so far; a backtrack reminder has a counter of its own.
  diag.toolPulseCues += cues.length
  if (!cfg.pmCoder || !comparison.goesInCircles || scene.state.pmBacktracks >= mostBacktracks) return cues
  scene.state.pmBacktracks += 1
  diag.pmCoderBacktracks += 1
  return [...cues, backtrack]
}

/** Counts steps that have shown nothing new. */
function spinCue(scene: CallScene, { status }: EndedCall, { isNews }: Comparison): string | undefined {
  const { facts, state, stepKey } = scene
  const steps = state.seenReadOnlyStepKeys
  // A change or something new starts the count afresh and permits another warning. The step itself
  // is entered as seen, so repeating it right away isn't counted.
  if (facts.mayChange || isNews) {
    state.consecutiveReadOnlySteps = 0
    state.readOnlySpinCueSent = false
    steps.clear()
    steps.add(stepKey)
  }
  // Only completed steps with a key not yet seen count. After news from A, another A leaves the
  // count at 0, and a B without news makes it 1.
  if (status !== 'completed' || steps.has(stepKey)) return
  steps.add(stepKey)
  state.consecutiveReadOnlySteps += 1
  // Evaluated after the count went up, so that this step is included.
  const spin = evaluateReadOnlySpin({ ...spinLimits(scene), isIncomingToolReadOnly: true })
  if (!spin.shouldWarnAfter) return
  state.readOnlySpinCueSent = true
  return spin.softWarnMessage
}

function stepBudgetCue({ harness, state }: CallScene, { status }: EndedCall): string | undefined {
  const { maxTurnSteps } = harness.cfg
  const left = maxTurnSteps - state.turnStepCount
  // With 40 steps allowed, the time comes at step 30. A budget of 10 or less never brings the cue,
  // which would otherwise appear from the first step.
  const isTime = maxTurnSteps > wrapUpSteps && left <= wrapUpSteps
  if (!isTime || status !== 'completed' || state.isGoalModeTurn || state.stepWrapUpCueSent) return
  state.stepWrapUpCueSent = true
  // At 40 of 40 steps nothing is left, and the text still grants one step for the reply.
  return `[Harness: Step Budget] ${state.turnStepCount}/${maxTurnSteps} steps used in this turn. Wrap up your remaining edit/verification and reply concisely within the next ${Math.max(1, left)} steps.`
}

/**
 * Needs both a tool that writes and a stream that broke off; any other failed write gets no such
 * advice.
 */
const cutWriteCue = ({ error, input, tool }: EndedCall) =>
  writeToolOf(tool, input) && isIncompleteStreamError(error?.message) ? truncationRecoveryText : undefined
