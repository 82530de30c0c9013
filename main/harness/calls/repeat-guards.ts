import type { ToolCallEvent } from '#platform/engine/index.ts'
import type { ToolCallRecord } from '../core/harness-session.ts'
import { isMutatingCall } from '../core/tool-calls.ts'
import { shellSliceSignature, toolCallSignature, toolCallSignatureHash } from '../loops/call-signature.ts'
import { evaluateReadOnlySpin } from '../loops/read-only-spin.ts'
import {
  buildDuplicateBlockMessage,
  detectRepeatedToolCalls,
  type RepeatVerdict,
  slicingReason,
} from '../loops/repeated-calls.ts'
import { type CallScene, spinLimits } from './call-scene.ts'

const keptCalls = 28
const summaryLength = 72

/** Calls of one answer run side by side and count as one step. */
export function countStep({ state, stepKey }: CallScene): void {
  if (state.seenTurnStepKeys.has(stepKey)) return
  state.seenTurnStepKeys.add(stepKey)
  state.turnStepCount += 1
}

/** Why a turn that goes on and on must come to its end. */
export function stepRefusal(scene: CallScene, { input, tool }: ToolCallEvent): string | undefined {
  const { harness, state } = scene
  const { maxTurnSteps } = harness.cfg
  if (!state.isGoalModeTurn && maxTurnSteps > 0 && state.turnStepCount > maxTurnSteps) {
    return `Per-turn step cap reached (${maxTurnSteps} steps executed in this turn). Summarize your progress and reply concisely to the user, or ask to continue.`
  }
  const spin = evaluateReadOnlySpin({ ...spinLimits(scene), isIncomingToolReadOnly: !isMutatingCall(tool, input) })
  return spin.shouldHardBlock ? block(scene, spin.hardBlockMessage) : undefined
}

/** Why a call that was made again and again isn't made once more. */
export function repeatRefusal(scene: CallScene, event: ToolCallEvent): string | undefined {
  const { facts, harness, sessionId, state } = scene
  if (!harness.cfg.toolPulse) return
  const record = recordOfCall(event, state.editEpoch)
  const verdict = detectRepeatedToolCalls(state.recentToolWindow, record)
  state.recentToolWindow = [...state.recentToolWindow, record].slice(-keptCalls)
  facts.record = record

  const level = state.samplingRepeatBumpLevel
  if (verdict.action === 'hard_block') {
    harness.setRepeatBumpLevel(sessionId, 2)
    const isSlicing = record.sliceTargetKey && verdict.reason.startsWith(slicingReason)
    const earlier = state.lastToolOutputBySig.get(outputKey(record))
    return block(scene, isSlicing ? verdict.reason : buildDuplicateBlockMessage(earlier))
  }
  if (verdict.action === 'warn') {
    harness.setRepeatBumpLevel(sessionId, level === 2 ? 2 : 1)
    facts.loopWarning = warningOf(verdict)
  } else if (level > 0 && isMutatingCall(event.tool, event.input)) harness.setRepeatBumpLevel(sessionId, 0)
}

/** Under this the beginning of a call's result is kept. */
export const outputKey = ({ editEpoch, sig }: ToolCallRecord): string => `${editEpoch}:${sig}`

function recordOfCall({ input, tool }: ToolCallEvent, editEpoch: number): ToolCallRecord {
  const sliceTargetKey = shellSliceSignature(tool, input)
  return {
    sig: toolCallSignatureHash(tool, input),
    tool,
    summary: `${tool}(${toolCallSignature(tool, input).slice(0, summaryLength)})`,
    editEpoch,
    ...(sliceTargetKey && { sliceTargetKey }),
  }
}

function warningOf({ isPeriodicCycle, reason }: RepeatVerdict): string {
  if (reason.startsWith(slicingReason)) return `[ToolPulse: ${reason}]`
  const [found, next] = isPeriodicCycle
    ? ['periodic duplicate inspection cycle', 'repeat']
    : ['duplicate tool call', 'identical call']
  return `[ToolPulse: Calling Repetition — ${found} detected since last edit. Next ${next} will be blocked; edit code now, change strategy, or reply to the user.]`
}

function block({ harness }: CallScene, message: string): string {
  harness.diag.loopHardBlocks += 1
  harness.diag.toolPulseCues += 1
  return message
}
