/*
 * Settles what an ended call means for the ledger: whether its prediction came true, whether a
 * dead end is open again, and whether a subgoal is now locked or broken. `checkLedger` leads
 * through these steps and collects the notes for the model. The prediction was put into the call's
 * facts before the call ran. The steps change one shared runtime, which is saved once at the end
 * if something worth keeping has changed.
 */
import path from 'node:path'
import type { JsonRecord } from '#shared/json/fields.ts'
import { sessionState } from '../../base/session-state.ts'
import type { SymbolicLedgerRuntime } from '../../tavik/core/runtimes.ts'
import { checkOf } from '../core/checking-commands.ts'
import { type CommandEnd, exitCodesIn } from '../core/command-end.ts'
import { firstNonEmptyString, isShellTool } from '../core/tool-calls.ts'
import { toolResultText } from '../core/tool-results.ts'
import { agentTavikProvider } from '../prompt/model-label.ts'
import { saveTavikLedger } from '../tools/tavik-session.ts'
import { callExitCode, commandEndOf, type EndedCall, type Outcome } from './call-outcome.ts'
import type { CallScene } from './call-scene.ts'

/**
 * Bounds the set of remembered commands per session; the one that ran longest ago goes first.
 */
const mostRemembered = 200
/**
 * In percent. Only a share below this brings the alert, so exactly 50 doesn't.
 */
const poorCalibration = 50

/** Commands that the shell tool has run in the session's folder, word for word: nobody has agreed to others. */
export const ranCommands = sessionState(() => new Set<string>())

/** What an ended call means for Agent Tavik's predictions and for the goals that it has reached. */
export async function checkLedger(scene: CallScene, event: EndedCall, outcome: Outcome): Promise<readonly string[]> {
  const { facts, harness, providerID, sessionId } = scene
  const { tavik } = harness.neighbours
  const runtime = tavik?.runtimes.peek(sessionId)
  // A session without a runtime has no predictions or goals to settle, and none is created for it
  // here.
  if (!tavik || !runtime) return []
  // Stands before the provider check, so a change made under another model permits retries, too.
  // It also comes before the prediction is settled, so a dead end that this call itself adds stays
  // closed.
  if (facts.mayChange) runtime.hypothesisTracker.allowRetries()
  if (providerID !== agentTavikProvider || outcome === 'open') return []
  const notes = settlePrediction(scene, runtime, event)
  let hasChanged = notes.length > 0
  const command = isShellTool(event.tool) ? firstNonEmptyString(event.input, 'command') : ''
  if (command) {
    if (event.status === 'completed') rememberCommand(scene, event.input, command)
    const end = commandEndOf(event)
    const checked = checkSubgoal(scene, runtime, command, end)
    if (checked) notes.push(checked.note)
    const signature = tavik.approachSignatureForToolCall(event.tool, event.input)
    // An exit code of 0 isn't enough, because a pipe can hide that the check inside it failed.
    const hasPassed = outcome === 'passed' && checkOf(command, end) !== 'failed'
    // With a prediction, `settlePrediction` has already decided about the dead end.
    // `removeDeadEnd` comes last in the condition, so nothing is removed unless the command
    // passed.
    const isMended = !facts.prediction && hasPassed && runtime.hypothesisTracker.removeDeadEnd(signature)
    hasChanged ||= isMended || checked?.isLocked === true
  }
  if (hasChanged) await saveTavikLedger(harness, tavik, runtime, sessionId)
  return notes
}

function settlePrediction(
  { facts, harness, state }: CallScene,
  runtime: SymbolicLedgerRuntime,
  event: EndedCall,
): string[] {
  const { prediction } = facts
  if (!prediction) return []
  const { diag } = harness
  const tracker = runtime.hypothesisTracker
  // A call that failed without a result is compared by its error message.
  const output = event.result ? toolResultText(event.result) : (event.error?.message ?? '')
  const { matched } = tracker.recordPredictionOutcome(prediction, {
    actualExit: callExitCode(event),
    output,
    seq: state.seq,
  })
  // Read after the outcome was recorded, so the counts include this call: one hit followed by one
  // miss gives 1/2 and 50%.
  const { total, matched: right } = tracker.getPredictionCounts()
  const percent = tracker.getPredictionCalibrationPct()
  diag.tavikPredictionChecksTotal = total
  diag.tavikPredictionChecksMatched = right
  diag.tavikPredictionCalibrationPct = percent
  const calibration = `calibration=${percent}% (${right}/${total})`
  if (matched) {
    tracker.removeDeadEnd(prediction.approachSignature)
    return [`[Tavik Prediction Verified — ${calibration}]`]
  }

  runtime.pendingEpochBoundaryReason = 'hypothesis_falsified'
  const falsified = `[Tavik Prediction Falsified — ${calibration}; counterexample recorded in falsifiedDeadEnds for ${prediction.approachSignature}]`
  // A single miss says too little for an alert. At 1/2 the share is 50% and only the first note is
  // given; at 1/3 it is below the limit and both are.
  if (total < 2 || percent >= poorCalibration) return [falsified]
  const alert = `[Tavik Controller Calibration Alert — prediction calibration dropped to ${percent}% (${right}/${total}). Stop guessing and run a minimum-cost distinguishing probe.]`
  return [falsified, alert]
}

function rememberCommand({ sessionId, state }: CallScene, input: JsonRecord, command: string): void {
  // An empty `workdir` resolves to the session's folder, and so does `.`; a command run in a
  // subfolder isn't remembered.
  if (!command || path.resolve(state.cwd, firstNonEmptyString(input, 'workdir')) !== state.cwd) return
  const known = ranCommands.of(sessionId)
  // A set keeps the order of insertion, and adding a known entry doesn't move it. Deleting it
  // first makes it the newest.
  known.delete(command)
  known.add(command)
  const [oldest = ''] = known
  if (known.size > mostRemembered) known.delete(oldest)
}

/** A command that verifies a subgoal locks it, or shows that it no longer holds. What only goes along with it says nothing. */
function checkSubgoal({ harness, state }: CallScene, runtime: SymbolicLedgerRuntime, command: string, end: CommandEnd) {
  const guard = runtime.landmarkGuard
  const exitCodeOf = exitCodesIn(command, end)
  const subgoal = guard
    .exportSubgoals()
    .map((one) => ({ ...one, exit: one.verifyCommand ? exitCodeOf(one.verifyCommand) : undefined }))
    .find(({ exit }) => exit !== undefined)
  // Has to be read before `recordStepCheck`, as only the difference shows that this very call
  // locked the subgoal.
  const { lockedSubgoals } = guard.getLandmarkCounts()
  const { id, exit } = subgoal ?? { id: null, exit: end.exit }
  // Steps that match no subgoal are recorded as well, with a null ID and the exit code of the
  // whole command.
  const { lockedCount, regressedLockedSubgoal } = guard.recordStepCheck(id, exit ?? null, state.seq)
  if (!subgoal) return
  const { title, verifyCommand } = subgoal
  if (lockedCount > lockedSubgoals) {
    runtime.pendingEpochBoundaryReason = 'subgoal_locked'
    return { isLocked: true, note: `[Tavik Subgoal Locked: ${title} (\`${verifyCommand}\` exit=0)]` }
  }
  // A failing check of a subgoal that was never locked gives no note.
  if (!regressedLockedSubgoal) return
  harness.diag.tavikLandmarkRegressions += 1
  const note = `[Tavik Landmark Regression: locked subgoal '${title}' failed re-verification (\`${verifyCommand}\` exit=${exit}). Fix regression before proceeding.]`
  return { isLocked: false, note }
}
