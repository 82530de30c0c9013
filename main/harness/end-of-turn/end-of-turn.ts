import { Effect } from 'effect'
import type { EngineSessionMessage, SessionHooks } from '#platform/engine/index.ts'
import { noteForModel } from '#shared/text/prompt-context.ts'
import type { HarnessPluginContext } from '../context.ts'
import type { HarnessSessionState } from '../core/harness-session.ts'
import { lastAssistantText } from '../core/messages.ts'
import { evaluateGoalGate } from '../loops/goal-gate.ts'
import { subagentBinding } from '../session/subagents.ts'
import { failingTo } from '../turn/failing-to.ts'
import { turnMemory } from '../turn/turn-memory.ts'
import { findFalseClaim } from './false-claims.ts'
import { findBrokenSubgoals } from './reached-subgoals.ts'

/** By this a `verify` subagent says that something is wrong. */
const verifyFailedMark = '[VERIFY_FAILED]'
const longestSummary = 600
const mostFaithRetries = 1
const mostGoalRetries = 2
/** The answer is the last message, but for agents that end without a word. Reading more would hold up the windows. */
const endLengths = [1, 50]

/**
 * The last look at a turn that is about to end. An agent that claims what it hasn't done, or leaves a goal unproven, is
 * sent back to work: it reads why, and the turn goes on.
 */
export const checkEndOfTurn = Effect.fnUntraced(function* (
  harness: HarnessPluginContext,
  { background, sessionID }: SessionHooks['experimental.idle'],
) {
  const { engine } = harness
  const state = harness.sessionState(sessionID)
  if (state.turnAcknowledgedQuietly) {
    state.turnAcknowledgedQuietly = false
    return
  }
  let reply = ''
  for (const last of endLengths) reply ||= lastAssistantText(yield* readEnd(harness, sessionID, last))
  const session = yield* Effect.orElseSucceed(engine.session.get({ sessionID }), () => undefined)
  const end: EndOfTurn = { sessionID, state, reply, isWaiting: background > 0 }
  const parentID = session?.parentID?.trim()
  const agent = (session?.agent ?? subagentBinding.peek(sessionID)?.spawn?.agent ?? '').toLowerCase()
  if (parentID && agent === 'verify') {
    const parent = harness.sessionState(parentID)
    noteVerification(parent, turnMemory.of(parentID).jobs.get(sessionID) ?? parent.editEpoch, end)
  }

  const correction = end.isWaiting
    ? undefined
    : yield* Effect.promise(() => failingTo(undefined, 'faith-check', () => checkClaims(harness, end)))
  const { sidecars } = harness.neighbours
  if (!end.isWaiting && sidecars && sidecars.getMode() !== 'off') {
    sidecars.joinSessionOutcome(sessionID, correction || state.failStreak > 0 ? 'partial' : 'success')
  }
  const broken = end.isWaiting ? undefined : yield* checkSubgoals(harness, end)
  const objection = correction ?? broken ?? (parentID ? undefined : checkGoal(harness, end))
  if (!objection) return
  // In a frame, or it would pass for words of the person. What can't be sent leaves the turn as it ended.
  yield* Effect.ignore(engine.session.synthetic({ sessionID, text: noteForModel(objection), resume: true }))
})

const readEnd = ({ engine }: HarnessPluginContext, sessionID: string, last: number) =>
  Effect.orElseSucceed(engine.session.context({ sessionID, last }), (): readonly EngineSessionMessage[] => [])

interface EndOfTurn {
  readonly sessionID: string
  readonly state: HarnessSessionState
  readonly reply: string
  /** Something still runs in the background: the work isn't done. */
  readonly isWaiting: boolean
}

/** `editEpoch` is that of the parent when it has asked for the check. */
function noteVerification(
  parent: HarnessSessionState,
  editEpoch: number,
  { isWaiting, reply, sessionID, state }: EndOfTurn,
): void {
  if (isWaiting || !reply || reply.includes(verifyFailedMark) || state.failStreak > 0) return
  const receipt = { childSessionID: sessionID, summary: reply.slice(0, longestSummary), verifiedAtMs: Date.now() }
  parent.cleanVerifyReceipts = [...parent.cleanVerifyReceipts, receipt]
  parent.lastCheck = { outcome: 'passed', editEpoch }
}

/** What the agent must hear about its last words; nothing when they hold. */
async function checkClaims(harness: HarnessPluginContext, end: EndOfTurn): Promise<string | undefined> {
  const { cfg, diag, providerAndContext, providers } = harness
  const { reply, sessionID, state } = end
  if (!cfg.faithCheck || state.faithRetries >= mostFaithRetries) return
  if (!providers.isAllowed(providerAndContext(sessionID).providerID)) return
  const proven = await findFalseClaim(harness, sessionID, reply)
  const doubted = askCritic(harness, end, proven)
  if (!proven && !doubted) return
  if (!proven) state.sidecarSemanticFaithRetries += 1
  state.faithRetries += 1
  diag.faithCheckRetries += 1
  return proven ?? doubted
}

/** A small model looks whether the reply does what the person wanted. While it is only on trial, nothing follows. */
function askCritic(
  { diag, neighbours }: HarnessPluginContext,
  { reply, sessionID, state }: EndOfTurn,
  proven: string | undefined,
): string | undefined {
  const { sidecars } = neighbours
  if (!sidecars || sidecars.getMode() === 'off') return
  diag.sidecarShadowEvaluations += 1
  const { status, confidence, correctionPrompt, shouldTriggerSelfCheck } = sidecars.evaluateSemanticFaithCheck({
    immutableUserGoal: state.latestUserTurnText || state.originalUserGoal,
    editedRelPaths: [...state.trackedFiles.values()].filter(({ edited }) => edited).map(({ relPath }) => relPath),
    draftReply: reply,
    layer1DeterministicCorrection: proven ?? null,
    priorSemanticRetries: state.sidecarSemanticFaithRetries,
  })
  const role = 'semantic_faith_critic'
  const mode = sidecars.getRoleEffectiveMode(role)
  sidecars.recordObservation({
    sessionId: sessionID,
    role,
    mode,
    stepOrTurn: state.contextTurnCount,
    summary: `${status} (conf=${confidence})`,
    prediction: { status, confidence, shouldTriggerSelfCheck },
  })
  if (mode !== 'active' || !shouldTriggerSelfCheck || !correctionPrompt) return
  return correctionPrompt
}

/** Runs the checks of subgoals that were reached before. The turn is told once of those that it has broken. */
const checkSubgoals = (harness: HarnessPluginContext, { sessionID }: EndOfTurn) =>
  Effect.promise(async (signal) => {
    const memory = turnMemory.of(sessionID)
    if (memory.isToldOfSubgoals) return
    const broken = await failingTo(undefined, 'subgoals', () => findBrokenSubgoals(harness, sessionID, signal))
    memory.isToldOfSubgoals = broken !== undefined
    return broken
  })

/** A goal is reached when somebody has verified it. Gives what the agent hears that says so too early. */
function checkGoal({ diag, host }: HarnessPluginContext, end: EndOfTurn): string | undefined {
  const { isWaiting, reply, sessionID, state } = end
  const decision = evaluateGoalGate({
    goalStatus: state.goalModeStatus,
    goalOwnerSessionId: sessionID,
    activeSessionId: sessionID,
    hasBlockingPendingToolCalls: false,
    hasPendingApprovals: host.hasPendingSessionApproval(sessionID),
    hasActiveBackgroundJobs: isWaiting,
    assistantReply: reply,
    hasCleanVerifyReceipt: state.cleanVerifyReceipts.length > 0,
    hasSubagents: turnMemory.of(sessionID).hasSubagents,
    hasPassedCheck: state.lastCheck?.outcome === 'passed' && state.lastCheck.editEpoch === state.editEpoch,
  })
  if (decision.action === 'complete_verified') {
    state.goalModeStatus = 'complete'
    diag.goalVerifiedCompletions += 1
  }
  const isUnproven = decision.action === 'require_verify_subagent' || decision.action === 'require_check'
  if (!isUnproven || state.goalVerifyGateRetries >= mostGoalRetries) return
  state.goalVerifyGateRetries += 1
  diag.goalVerifyGateBlocks += 1
  return decision.prompt
}
