import path from 'node:path'
import type { JsonRecord } from '#shared/json/fields.ts'
import { sessionState } from '../../base/session-state.ts'
import { editTargets, firstText, isShellTool } from '../core/tool-calls.ts'
import { toolResultText } from '../core/tool-results.ts'
import { agentTavikProvider } from '../prompt/model-label.ts'
import type { TavikRuntime, TavikSubgoal } from '../tavik-neighbours.ts'
import { saveTavikLedger } from '../tools/tavik-session.ts'
import { type EndedCall, exitCodeOf, type Outcome } from './call-outcome.ts'
import type { CallScene } from './call-scene.ts'
import { exitCodeOfCommand } from './verify-command.ts'

const verifyLimitMs = 5000
const mostRemembered = 200
const poorCalibration = 50

/** Commands that the shell tool has run in the session's folder, word for word: nobody has agreed to others. */
const ranCommands = sessionState(() => new Set<string>())

/** What an ended call means for Agent Tavik's predictions and for the goals that it has reached. */
export async function checkLedger(
  scene: CallScene,
  event: EndedCall,
  outcome: Outcome,
  hasMutated: boolean,
  signal: AbortSignal,
): Promise<readonly string[]> {
  const { harness, providerID, sessionId } = scene
  const { tavik } = harness.neighbours
  const runtime = tavik?.runtimes.peek(sessionId)
  if (!tavik || !runtime || providerID !== agentTavikProvider || outcome === 'open') return []
  const notes = settlePrediction(scene, runtime, event)
  const isSettled = notes.length > 0
  let isLocked = false
  if (isShellTool(event.tool)) {
    const command = firstText(event.input, 'command')
    if (event.status === 'completed') rememberCommand(scene, event.input, command)
    const checked = command && !hasMutated ? checkSubgoal(scene, runtime, command, exitCodeOf(event)) : undefined
    if (checked) notes.push(checked.note)
    isLocked = checked?.isLocked ?? false
  } else if (hasMutated) notes.push(...(await verifyAgain(scene, runtime, event, signal)))
  if (isSettled || isLocked) await saveTavikLedger(harness, tavik, runtime, sessionId)
  return notes
}

function settlePrediction({ facts, harness, state }: CallScene, runtime: TavikRuntime, event: EndedCall): string[] {
  const { prediction } = facts
  if (!prediction) return []
  const { diag } = harness
  const tracker = runtime.hypothesisTracker
  const output = event.result ? toolResultText(event.result) : (event.error?.message ?? '')
  const { matched } = tracker.recordPredictionOutcome(prediction, {
    actualExit: exitCodeOf(event),
    output,
    seq: state.seq,
  })
  const { total, matched: right } = tracker.getPredictionCounts()
  const percent = tracker.getPredictionCalibrationPct()
  diag.tavikPredictionChecksTotal = total
  diag.tavikPredictionChecksMatched = right
  diag.tavikPredictionCalibrationPct = percent
  const calibration = `calibration=${percent}% (${right}/${total})`
  if (matched) return [`[Tavik Prediction Verified — ${calibration}]`]

  runtime.pendingEpochBoundaryReason = 'hypothesis_falsified'
  const falsified = `[Tavik Prediction Falsified — ${calibration}; counterexample recorded in falsifiedDeadEnds for ${prediction.approachSignature}]`
  if (total < 2 || percent >= poorCalibration) return [falsified]
  const alert = `[Tavik Controller Calibration Alert — prediction calibration dropped to ${percent}% (${right}/${total}). Stop guessing and run a minimum-cost distinguishing probe.]`
  return [falsified, alert]
}

function rememberCommand({ sessionId, state }: CallScene, input: JsonRecord, command: string): void {
  if (!command || path.resolve(state.cwd, firstText(input, 'workdir')) !== state.cwd) return
  const known = ranCommands.of(sessionId)
  known.delete(command)
  known.add(command)
  const [oldest = ''] = known
  if (known.size > mostRemembered) known.delete(oldest)
}

/** A command that verifies a subgoal locks it, or shows that it no longer holds. */
function checkSubgoal({ harness, state }: CallScene, runtime: TavikRuntime, command: string, exit: number) {
  const guard = runtime.landmarkGuard
  const subgoal = guard.exportSubgoals().find(({ verifyCommand }) => verifyCommand && command.includes(verifyCommand))
  const { lockedSubgoals } = guard.getLandmarkCounts()
  const { lockedCount, regressedLockedSubgoal } = guard.recordStepCheck(subgoal?.id ?? null, exit, state.seq)
  if (!subgoal) return
  const { title, verifyCommand } = subgoal
  if (lockedCount > lockedSubgoals) {
    runtime.pendingEpochBoundaryReason = 'subgoal_locked'
    runtime.regressedSubgoalsCount = Math.max(0, runtime.regressedSubgoalsCount - 1)
    return { isLocked: true, note: `[Tavik Subgoal Locked: ${title} (\`${verifyCommand}\` exit=0)]` }
  }
  if (!regressedLockedSubgoal) return
  countRegression(harness, runtime)
  const note = `[Tavik Landmark Regression: locked subgoal '${title}' failed re-verification (\`${verifyCommand}\` exit=${exit}). Fix regression before proceeding.]`
  return { isLocked: false, note }
}

/** Runs the checks of reached subgoals whose files have just changed. */
async function verifyAgain(
  { container, harness, sessionId, state }: CallScene,
  runtime: TavikRuntime,
  { input, tool }: EndedCall,
  signal: AbortSignal,
): Promise<readonly string[]> {
  // They would run here, and without the sandbox that the person wants for commands.
  if (container || harness.cfg.hostShellSandbox) return []
  const targets = editTargets(tool, input)
  const known = ranCommands.of(sessionId)
  const isConcerned = ({ id, status, verifyCommand }: TavikSubgoal) =>
    status === 'verified_locked' &&
    known.has(verifyCommand.trim()) &&
    (runtime.subgoalAffectedPaths.get(id) ?? []).some((file) => targets.some((target) => isSameFile(target, file)))

  const notes: string[] = []
  for (const { id, title, verifyCommand } of runtime.landmarkGuard.exportSubgoals().filter(isConcerned)) {
    const exit = await exitCodeOfCommand(verifyCommand, state.cwd, { withinMs: verifyLimitMs, signal })
    if (signal.aborted) return notes // nobody knows what it would have said
    const { regressedLockedSubgoal } = runtime.landmarkGuard.recordStepCheck(id, exit, state.seq)
    if (regressedLockedSubgoal) {
      countRegression(harness, runtime)
      notes.push(
        `[Tavik Landmark Regression: editing ${targets.join(', ')} broke locked subgoal '${title}' (\`${verifyCommand}\` exit=${exit}). Restore invariant immediately.]`,
      )
    } else if (exit === 0) runtime.regressedSubgoalsCount = Math.max(0, runtime.regressedSubgoalsCount - 1)
  }
  return notes
}

const isSameFile = (target: string, file: string) =>
  target === file || target.endsWith(`/${file}`) || path.basename(target) === path.basename(file)

function countRegression({ diag }: CallScene['harness'], runtime: TavikRuntime): void {
  diag.tavikLandmarkRegressions += 1
  runtime.regressedSubgoalsCount += 1
}
