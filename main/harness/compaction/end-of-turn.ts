import { Effect } from 'effect'
import type { EngineSessionMessage, SessionHooks } from '#platform/engine/index.ts'
import type { HarnessPluginContext } from '../context.ts'
import type { HarnessSessionState } from '../core/harness-session.ts'
import { lastAssistantText } from '../core/messages.ts'
import { evaluateGoalGate } from '../loops/goal-gate.ts'
import { subagentBinding } from '../session/subagents.ts'
import { failingTo } from '../turn/failing-to.ts'
import { checkReceiptGrounding } from './receipt-grounding.ts'

/** By this a `verify` subagent says that something is wrong. */
const verifyFailedMark = '[VERIFY_FAILED]'
const longestSummary = 600
const mostFaithRetries = 1
const mostGoalRetries = 2
/** So many messages hold what was said last. Reading all of a long conversation would hold up the windows. */
const endLength = 50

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
  const [transcript, session] = yield* Effect.all(
    [
      Effect.orElseSucceed(
        engine.session.context({ sessionID, last: endLength }),
        (): readonly EngineSessionMessage[] => [],
      ),
      Effect.orElseSucceed(engine.session.get({ sessionID }), () => undefined),
    ],
    { concurrency: 'unbounded' },
  )
  const end: EndOfTurn = { sessionID, state, reply: lastAssistantText(transcript), isWaiting: background > 0 }
  const parentID = session?.parentID?.trim()
  const agent = (session?.agent ?? subagentBinding.peek(sessionID)?.spawn?.agent ?? '').toLowerCase()
  if (parentID && agent === 'verify') noteVerification(harness.sessionState(parentID), end)

  const correction = end.isWaiting
    ? undefined
    : yield* Effect.promise(() => failingTo(undefined, 'faith-check', async () => checkClaims(harness, end)))
  const { sidecars } = harness.neighbours
  if (!end.isWaiting && sidecars && sidecars.getMode() !== 'off') {
    sidecars.joinSessionOutcome(sessionID, correction || state.failStreak > 0 ? 'partial' : 'success')
  }
  const objection = correction ?? (parentID ? undefined : checkGoal(harness, end))
  // What can't be sent leaves the turn as it ended.
  if (objection) yield* Effect.ignore(engine.session.synthetic({ sessionID, text: objection, resume: true }))
})

interface EndOfTurn {
  readonly sessionID: string
  readonly state: HarnessSessionState
  readonly reply: string
  /** Something still runs in the background: the work isn't done. */
  readonly isWaiting: boolean
}

function noteVerification(parent: HarnessSessionState, { isWaiting, reply, sessionID, state }: EndOfTurn): void {
  if (isWaiting || !reply || reply.includes(verifyFailedMark) || state.failStreak > 0) return
  const receipt = { childSessionID: sessionID, summary: reply.slice(0, longestSummary), verifiedAtMs: Date.now() }
  parent.cleanVerifyReceipts = [...parent.cleanVerifyReceipts, receipt]
}

/** What the agent must hear about its last words; nothing when they hold. */
function checkClaims(harness: HarnessPluginContext, end: EndOfTurn): string | undefined {
  const { cfg, diag, providerAndContext, providers } = harness
  const { reply, sessionID, state } = end
  if (!cfg.faithCheck || state.faithRetries >= mostFaithRetries) return
  if (!providers.isAllowed(providerAndContext(sessionID).providerID)) return
  const cloudSandbox = process.env.VX_CLOUD_SANDBOX === '1'
  const proven = checkReceiptGrounding(reply, state.receipts, { cloudSandbox })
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
  // Else it would pass for words of the person.
  return `<system-reminder>\n${correctionPrompt}\n</system-reminder>`
}

/** A goal is reached when another agent has verified it. Gives what the agent hears that says so too early. */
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
  })
  if (decision.action === 'complete_verified') {
    state.goalModeStatus = 'complete'
    diag.goalVerifiedCompletions += 1
  }
  if (decision.action !== 'require_verify_subagent' || state.goalVerifyGateRetries >= mostGoalRetries) return
  state.goalVerifyGateRetries += 1
  diag.goalVerifyGateBlocks += 1
  return decision.prompt
}
