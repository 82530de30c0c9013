/*
 * Decides before a call runs whether Agent Tavik may make it, and prepares what is needed when it
 * ends. `tavikRefusal` takes the expectation out of the arguments, classifies the call, records
 * taint and then lets `judge` look at dead ends and missing probes. A returned text refuses the
 * call. What isn't refused leaves a prediction and a deferred objection in the call's facts, while
 * hypotheses and staged predictions live in the session's runtime.
 */
import { Effect } from 'effect'
import type { ToolCallEvent } from '#platform/engine/index.ts'
import { numberOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { AgentTavik } from '../../tavik/core/agent-tavik.ts'
import type { ToolAuthorityClass } from '../../tavik/core/authority.ts'
import type { TavikPrediction } from '../../tavik/core/hypotheses.ts'
import type { SymbolicLedgerRuntime } from '../../tavik/core/runtimes.ts'
import { asGatewayCall, isShellTool, type JudgedCall } from '../core/tool-calls.ts'
import { agentTavikProvider } from '../prompt/model-label.ts'
import { tavikSession } from '../tools/tavik-session.ts'
import type { CallScene } from './call-scene.ts'

/** Why Agent Tavik may not make this call: it was shown not to work, or it comes too early. */
export const tavikRefusal = Effect.fnUntraced(function* (scene: CallScene, event: ToolCallEvent) {
  const { facts, harness, providerID, sessionId } = scene
  const { tavik } = harness.neighbours
  if (!tavik) return
  const isTavik = providerID === agentTavikProvider
  const expected = isTavik && isShellTool(event.tool) ? takeExpectation(event) : undefined
  // Must follow `takeExpectation`: the signature is then made without the expectation, and the
  // same command with another expected exit still meets its dead end.
  const judged = asGatewayCall(yield* harness.engine.tool.list(), event)
  const authority = tavik.classifyToolAuthority(judged.tool, judged.input, judged)
  const { taintSource } = authority
  if (taintSource !== null) {
    // Whichever model reads it: Agent Tavik may go on with the conversation.
    facts.taintSources.push(taintSource)
    yield* Effect.promise(() => tavik.addTaint(sessionId, taintSource))
  }
  // Comes after the taint was added, since other models are held to nothing more than that.
  if (!isTavik) return
  const runtime = yield* Effect.promise(() => tavik.runtimes.of(tavikSession(harness, sessionId)))
  const approachSignature = tavik.approachSignatureForToolCall(judged.tool, judged.input)
  if (isShellTool(event.tool)) facts.prediction = predictionFor(event, runtime, approachSignature, expected)
  return judge(scene, tavik, runtime, { ...judged, authority, approachSignature })
})

interface Judged extends JudgedCall {
  readonly authority: ToolAuthorityClass
  readonly approachSignature: string
}

function judge(
  { facts, harness }: CallScene,
  tavik: AgentTavik,
  runtime: SymbolicLedgerRuntime,
  { approachSignature, authority, input, tool }: Judged,
): string | undefined {
  const { diag } = harness
  const { isProductionSourceMutation, isReadOnlyProbe } = authority
  // The ledger stays usable whatever has been falsified, or the agent couldn't record a new
  // hypothesis to get out of a dead end.
  if (tool === 'tavik_ledger') return

  const tracker = runtime.hypothesisTracker
  const ranDistinguishingProbe = runtime.ranDistinguishingProbeSinceHypotheses
  const { allowed, reason = '' } = tracker.checkActionAdmissible({
    approachSignature,
    isProductionSourceMutation,
    ranDistinguishingProbe,
  })
  // The reason is matched by its beginning, as more may follow the keyword. It is shown to the
  // model in full.
  if (!allowed && reason.startsWith('falsified_dead_end_blocked')) {
    diag.tavikCounterexampleBlocks += 1
    return `[Tavik Counterexample Block] Refused blind retry of falsified approach (${reason}). Formulate a distinct approach or hypothesis before retrying.`
  }
  if (!allowed && reason.startsWith('distinguishing_probe_required')) {
    diag.tavikDistinguishingProbeBlocks += 1
    return `[Tavik Distinguishing-Probe Guard] Refused premature production edit (${reason}). Run a read-only distinguishing probe (read, grep, or read-only shell check) first.`
  }

  // Only a function is stored, so the gates are evaluated, and a taint question counted, when
  // somebody asks for the objection.
  facts.objection = () => {
    const gates = tavik.evaluateAuthorityGates(tool, input, approachSignature, runtime, authority)
    if (gates.countedTaintAsk) diag.tavikTaintNarrowingAsks += 1
    return gates.blockedMessage === null ? undefined : gates.reason
  }
  // Set when the probe is let through, not when it has ended. With fewer than two active
  // hypotheses there is nothing to distinguish, so a read then doesn't count as a probe.
  if (isReadOnlyProbe && tracker.getActiveHypothesisCount() >= 2) runtime.ranDistinguishingProbeSinceHypotheses = true
}

type Expectation = Omit<TavikPrediction, 'approachSignature'>

/** What the model says beforehand of a command's outcome. The shell doesn't know these arguments. */
function takeExpectation(event: ToolCallEvent): Expectation | undefined {
  const { expectedExit, expectedSignalSubstring, testsHypothesisId, ...input } = event.input
  // Replaced even if no usable expectation is found, because the shell must not get these
  // arguments in any case.
  event.input = input
  const exit = numberOf(expectedExit)
  const signal = textOf(expectedSignalSubstring)
  if (exit === undefined && signal === undefined && textOf(testsHypothesisId) === undefined) return
  // Any one of the three is enough. With only a signal given, exit 0 is expected; a fractional 1.9
  // becomes 1, and a blank hypothesis ID becomes `default`. An empty signal still counts as an
  // expectation of exit 0, but is itself left out.
  return {
    expectedExit: Math.trunc(exit ?? 0),
    testsHypothesisId: trimmedTextOf(testsHypothesisId) ?? 'default',
    ...(signal && { expectedSignalSubstring: signal }),
  }
}

/** Without a word in the call itself, the one counts that the ledger holds for the next command. */
function predictionFor(
  { input }: ToolCallEvent,
  runtime: SymbolicLedgerRuntime,
  approachSignature: string,
  expected: Expectation | undefined,
): TavikPrediction | undefined {
  // The call's own expectation wins, and a staged one stays in place for a later command.
  if (expected) return { ...expected, approachSignature }
  const staged = runtime.stagedPrediction
  if (!staged) return
  const { commandOrSignature, ...expectation } = staged
  // A staged prediction for `npm test` is passed over by `ls` and waits, while `npm test -- -u`
  // contains its text and takes it.
  if (commandOrSignature && !(textOf(input.command) ?? '').includes(commandOrSignature)) return
  // Used up by the first command that fits, so that one prediction isn't counted twice.
  runtime.stagedPrediction = null
  return { ...expectation, approachSignature }
}
