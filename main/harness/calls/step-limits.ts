/*
 * Counts the steps of a turn and words the refusal once it has gone on too long. `stepRefusal`
 * tries the step cap first, then the idle calls of a local model, then a run of calls that only
 * read.
 */
import type { ToolCallEvent } from '#platform/engine/index.ts'
import { isMutatingCall } from '../core/tool-calls.ts'
import { evaluateReadOnlySpin, mostIdleCalls } from '../loops/read-only-spin.ts'
import { isLocalProvider } from '../prompt/model-label.ts'
import { type CallScene, spinLimits } from './call-scene.ts'

/** Calls of one answer run side by side and count as one step. */
export function countStep({ state, stepKey }: CallScene): void {
  if (state.seenTurnStepKeys.has(stepKey)) return
  state.seenTurnStepKeys.add(stepKey)
  state.turnStepCount += 1
}

/** Why a turn that goes on and on must come to its end. */
export function stepRefusal(scene: CallScene, { input, tool }: ToolCallEvent): string | undefined {
  const { facts, harness, state } = scene
  const { maxTurnSteps } = harness.cfg
  // A cap of 5 lets a count of 5 pass and refuses at 6. Zero turns the cap off, and goal mode
  // ignores it.
  if (!state.isGoalModeTurn && maxTurnSteps > 0 && state.turnStepCount > maxTurnSteps) {
    return `Per-turn step cap reached (${maxTurnSteps} steps executed in this turn). Summarize your progress and reply concisely to the user, or ask to continue.`
  }
  if (isLocalProvider(scene.providerID) && state.idleCalls >= mostIdleCalls) {
    state.idleCalls += 1
    return 'You repeat yourself, so no more tools run in this turn. Answer the user with what you know.'
  }
  const isIncomingToolReadOnly = !facts.mayChange && !isMutatingCall(tool, input)
  const spin = evaluateReadOnlySpin({ ...spinLimits(scene), isIncomingToolReadOnly })
  if (!spin.shouldHardBlock) return
  // Refusals count as idle, so a local model that keeps on reaches the shorter refusal above.
  state.idleCalls += 1
  harness.diag.loopHardBlocks += 1
  harness.diag.toolPulseCues += 1
  return spin.hardBlockMessage
}
