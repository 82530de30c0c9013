import { Effect } from 'effect'
import type { ToolCallEvent } from '#platform/engine/index.ts'
import { textOf } from '#shared/json/fields.ts'
import { checkOf, mayChangeThings } from '../core/checking-commands.ts'
import type { ToolCallRecord } from '../core/harness-session.ts'
import { isMutatingCall, isShellTool, pathArgument, writeToolOf } from '../core/tool-calls.ts'
import { callText, failureHash, resultHash } from '../loops/call-result.ts'
import { shellSliceSignature, toolCallSignature, toolCallSignatureHash } from '../loops/call-signature.ts'
import {
  buildDuplicateBlockMessage,
  detectRepeatedToolCalls,
  goesInCircles,
  type RepeatVerdict,
  repeatsFailure,
  slicingReason,
} from '../loops/repeated-calls.ts'
import { commandEndOf, type EndedCall, type Outcome } from './call-outcome.ts'
import { type CallScene, placeOf } from './call-scene.ts'

const keptCalls = 100
const summaryLength = 72

/** What a call has shown beside the earlier ones of its turn. */
export interface Comparison {
  /** The model has read nothing like it. */
  readonly isNews: boolean
  /** The last few failures looked the same, and nothing was done meanwhile. */
  readonly repeatsFailure: boolean
  /** The same check fails again and again, whatever was done meanwhile. */
  readonly goesInCircles: boolean
  /** For the end of the result. */
  readonly warning?: string
  /** For the place of the result, which the model has read again and again. */
  readonly refusal?: string
}

/** Whether things may be different after a call. */
export const mayCallChange = Effect.fnUntraced(function* (
  { harness }: CallScene,
  { input, tool }: Readonly<ToolCallEvent>,
) {
  if (isShellTool(tool)) return mayChangeThings(textOf(input.command) ?? '')
  if (isMutatingCall(tool, input)) return writeToolOf(tool, input) !== undefined
  const tools = yield* harness.engine.tool.list()
  return tools.find(({ id }) => id === tool)?.options?.readOnly !== true
})

/** Compares an ended call with those before it, and remembers it for those to come. */
export function compareCall(scene: CallScene, event: EndedCall, outcome: Outcome): Comparison {
  const { harness, state } = scene
  const calls = state.recentToolWindow
  const next = recordOfCall(scene, event, outcome)
  scene.facts.mayChange = next.mayChange
  state.recentToolWindow = [...calls, next].slice(-keptCalls)
  const isSameFailure = next.canRepeat && repeatsFailure(calls, next)
  // A command that looks again and again may be waiting.
  if (!isSameFailure) state.idleCalls = 0
  else if (!isShellTool(event.tool) || next.mayChange) state.idleCalls += 1
  return {
    isNews: isNews(calls, next),
    repeatsFailure: isSameFailure,
    goesInCircles: isShellTool(event.tool) && goesInCircles(calls, next),
    ...(harness.cfg.toolPulse && judgeRepetition(scene, event, detectRepeatedToolCalls(calls, next))),
  }
}

/** That two files are equal is news, too. */
function isNews(calls: readonly ToolCallRecord[], { readFile, result, view }: ToolCallRecord): boolean {
  const seen = calls.filter((call) => call.view === view)
  const isFirstRead = readFile !== undefined && !seen.some((call) => call.readFile === readFile)
  return isFirstRead || !seen.some((call) => call.result === result)
}

function recordOfCall(scene: CallScene, event: EndedCall, outcome: Outcome): ToolCallRecord {
  const { facts, state } = scene
  const { codemode, id, input, tool } = event
  const command = isShellTool(tool) ? (textOf(input.command) ?? '') : undefined
  const result = codemode ? id : resultHash(event) // The model doesn't read what a script is given.
  const view = `${state.compactionEpoch}:${state.maskedCallStubs.size}`
  const isKnown = state.recentToolWindow.some((call) => call.result === result && call.view === view)
  const sliceTargetKey = isKnown ? shellSliceSignature(tool, input) : undefined
  // A search without a hit exits like a failure, and `npm test | tail` like a success.
  const hasFailed = command === undefined ? outcome === 'failed' : checkOf(command, commandEndOf(event)) === 'failed'
  return {
    sig: toolCallSignatureHash(tool, input),
    tool,
    summary: `${tool}(${toolCallSignature(tool, input).slice(0, summaryLength)})`,
    result,
    view,
    mayChange: facts.mayChange && (outcome !== 'failed' || !writeToolOf(tool, input)),
    canRepeat:
      hasFailed || outcome === 'failed' ? !/\bsleep\b/.test(command ?? '') : command === undefined && !facts.mayChange,
    ...(outcome === 'passed' && tool === 'read' && { readFile: placeOf(scene, pathArgument(input)) }),
    ...(hasFailed && { failure: failureHash(event) }),
    ...(sliceTargetKey && { sliceTargetKey }),
  }
}

function judgeRepetition(
  { harness, sessionId, state }: CallScene,
  event: EndedCall,
  verdict: RepeatVerdict,
): Pick<Comparison, 'warning' | 'refusal'> {
  const { action, reason } = verdict
  const level = state.samplingRepeatBumpLevel
  if (action === 'hard_block') {
    harness.setRepeatBumpLevel(sessionId, 2)
    harness.diag.loopHardBlocks += 1
    harness.diag.toolPulseCues += 1
    return { refusal: reason.startsWith(slicingReason) ? reason : buildDuplicateBlockMessage(callText(event)) }
  }
  if (action === 'warn') {
    harness.setRepeatBumpLevel(sessionId, level === 2 ? 2 : 1)
    return { warning: warningOf(verdict) }
  }
  if (level > 0 && isMutatingCall(event.tool, event.input)) harness.setRepeatBumpLevel(sessionId, 0)
  return {}
}

function warningOf({ isPeriodicCycle, reason }: RepeatVerdict): string {
  if (reason.startsWith(slicingReason)) return `[ToolPulse: ${reason}]`
  const [found, next] = isPeriodicCycle
    ? ['periodic duplicate inspection cycle', 'repeat']
    : ['duplicate tool call', 'identical call']
  return `[ToolPulse: Calling Repetition — ${found} detected since last edit. Next ${next} will be blocked; edit code now, change strategy, or reply to the user.]`
}
