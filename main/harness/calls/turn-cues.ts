import { hash } from 'node:crypto'
import { writeToolOf } from '../core/tool-calls.ts'
import { toolResultText } from '../core/tool-results.ts'
import { evaluateReadOnlySpin } from '../loops/read-only-spin.ts'
import { truncationRecoveryText } from '../prompt/truncation-recovery.ts'
import { isIncompleteStreamError } from '../stream/stream-failure.ts'
import type { EndedCall, Outcome } from './call-outcome.ts'
import { type CallScene, spinLimits } from './call-scene.ts'

/** So many steps before the end of the turn the agent is told. */
const wrapUpSteps = 10
const mostBacktracks = 3
const readOfError = 220

const backtrack = `<system-reminder>[PMCoder Phase: BACKTRACK]
Repeated test failure or single-file edit churn was detected. Stop patching local symptoms. Run \`git diff\`, trace the shared root invariant across all coupled files and modules, and fix it cleanly before re-running the full test suite. Do not conclude while tests fail.
</system-reminder>`

/** What the agent should know of its way so far, now that one more call has ended. Without a wait: calls end side by side. */
export function turnCues(scene: CallScene, event: EndedCall, outcome: Outcome, hasMutated: boolean): string[] {
  const { diag } = scene.harness
  const hasFailed = outcome === 'failed'
  const cues = [
    scene.facts.loopWarning,
    hasMutated ? forgetLoops(scene) : spinCue(scene, event),
    stepBudgetCue(scene, event),
    hasFailed ? cutWriteCue(event) : undefined,
    hasFailed ? inertiaCue(scene, event) : undefined,
  ].filter((cue) => cue !== undefined)
  diag.toolPulseCues += cues.length
  const isLost = hasFailed && shouldBacktrack(scene)
  if (!isLost) return cues
  scene.state.pmBacktracks += 1
  diag.pmCoderBacktracks += 1
  return [...cues, backtrack]
}

/** What has failed before may work now. */
function forgetLoops({ state }: CallScene): undefined {
  Object.assign(state, {
    consecutiveReadOnlySteps: 0,
    readOnlySpinCueSent: false,
    lastErrorSig: '',
    errorInertiaCount: 0,
  })
  state.seenReadOnlyStepKeys.clear()
}

function spinCue(scene: CallScene, { status }: EndedCall): string | undefined {
  const { state, stepKey } = scene
  if (status !== 'completed') return
  if (!state.seenReadOnlyStepKeys.has(stepKey)) {
    state.seenReadOnlyStepKeys.add(stepKey)
    state.consecutiveReadOnlySteps += 1
  }
  const spin = evaluateReadOnlySpin({ ...spinLimits(scene), isIncomingToolReadOnly: true })
  if (!spin.shouldWarnAfter) return
  state.readOnlySpinCueSent = true
  return spin.softWarnMessage
}

function stepBudgetCue({ harness, state }: CallScene, { status }: EndedCall): string | undefined {
  const { maxTurnSteps } = harness.cfg
  const left = maxTurnSteps - state.turnStepCount
  const isTime = maxTurnSteps > wrapUpSteps && left <= wrapUpSteps
  if (!isTime || status !== 'completed' || state.isGoalModeTurn || state.stepWrapUpCueSent) return
  state.stepWrapUpCueSent = true
  return `[Harness: Step Budget] ${state.turnStepCount}/${maxTurnSteps} steps used in this turn. Wrap up your remaining edit/verification and reply concisely within the next ${Math.max(1, left)} steps.`
}

const cutWriteCue = ({ error, input, tool }: EndedCall) =>
  writeToolOf(tool, input) && isIncompleteStreamError(error?.message) ? truncationRecoveryText : undefined

/** The same failure twice, with nothing changed in between. */
function inertiaCue({ harness, state }: CallScene, { error, result, tool }: EndedCall): string | undefined {
  if (!harness.cfg.toolPulse) return
  const signature = errorSignature(tool, error?.message ?? (result ? toolResultText(result) : ''))
  const isSame = signature === state.lastErrorSig
  state.errorInertiaCount = isSame ? state.errorInertiaCount + 1 : 0
  state.lastErrorSig = signature
  if (!isSame) return
  return '[ToolPulse: Failure Inertia — identical error repeated with no code change in between. Diagnose the root cause and apply a concrete change before retrying.]'
}

/** Numbers differ even when the failure is the same. */
function errorSignature(tool: string, said: string): string {
  const lines = said.split('\n').filter((line) => line.trim())
  const line = lines.find((text) => /error|exception|failed|not found|denied|mismatch/i.test(text)) ?? lines[0]
  if (line === undefined) return `${tool}|empty`
  const plain = line.replace(/\d+/g, '').replace(/\s+/g, ' ').trim().slice(0, readOfError)
  return hash('sha256', `${tool}|${plain}`).slice(0, 16)
}

const shouldBacktrack = ({ harness, state }: CallScene) =>
  harness.cfg.pmCoder && state.pmBacktracks < mostBacktracks && (state.failStreak >= 2 || state.sameFileChurn >= 2)
