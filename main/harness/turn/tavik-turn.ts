import type { ModelMessage } from '#platform/engine/index.ts'
import type { AgentTavik } from '../../tavik/core/agent-tavik.ts'
import type { EpochBoundary, SymbolicLedgerRuntime } from '../../tavik/core/runtimes.ts'
import type { HarnessPluginContext } from '../context.ts'
import { messageText } from '../core/messages.ts'
import { recordTrackedFile } from '../core/tracked-files.ts'
import { endsOfPrompt } from '../core/truncate-middle.ts'
import { agentTavikProvider } from '../prompt/model-label.ts'
import { saveTavikLedger, tavikSession } from '../tools/tavik-session.ts'
import { beginEpoch, cutOver, type SentMessages } from './cut-over.ts'
import { failingTo } from './failing-to.ts'
import type { Measure } from './measure-request.ts'
import { addNote } from './notes.ts'
import { cutIndex, summarizeBeginning } from './summarize-beginning.ts'
import type { TurnRequest } from './turn-request.ts'

const stepZeroLimitMs = 500
const pruning = { keepRecentToolMessages: 1, minPruneChars: 320 }
/** Pruned results may leave the window as full as this. */
const fullestPruned = 0.65

/**
 * What Agent Tavik does with a conversation: it opens with a briefing on the folder, and begins a new epoch, out of its
 * ledger, when a part of the work is done or the window fills.
 */
export interface TavikTurn {
  readonly withBriefing: (message: ModelMessage) => ModelMessage
  /** Leaves out the results that were left out before. */
  readonly repeatPruning: (sent: SentMessages) => void
  /** Tells how thorough the person wants it, when that has changed. */
  readonly tellBudget: (messages: ModelMessage[]) => void
  readonly closeEpoch: (sent: SentMessages, measure: () => Measure) => Promise<void>
}

/** Undefined for other providers, for agents that only look something up, and without Agent Tavik's core. */
export async function openTavikTurn(
  harness: HarnessPluginContext,
  turn: TurnRequest,
  messages: readonly ModelMessage[],
): Promise<TavikTurn | undefined> {
  const { tavik } = harness.neighbours
  if (!tavik || turn.model.providerID !== agentTavikProvider || turn.isAuxiliary) return
  const { sessionID } = turn
  const state = harness.sessionState(sessionID)
  const session = tavikSession(harness, sessionID)
  const runtime = await tavik.runtimes.of(session)
  const asked = state.latestUserTurnText || state.originalUserGoal
  runtime.budgetMode = tavik.parseBudgetMode(asked, runtime.budgetMode)
  const firstText = messages[0] ? messageText(messages[0]) : ''
  await brief(harness, turn, tavik, runtime, session.initialPromptText || endsOfPrompt(firstText))
  await saveTavikLedger(harness, tavik, runtime, sessionID)
  return {
    withBriefing: (message) =>
      runtime.stepZeroBriefing ? tavik.injectStepZeroBriefing(message, runtime.stepZeroBriefing) : message,
    repeatPruning(sent) {
      const count = runtime.stage1PrunedRawCount
      if (count === 0 || sent.messages.length < count) return
      const pruned = tavik.toolResultPruner(sent.messages.slice(0, count), pruning)
      if (pruned.prunedPartsCount > 0) sent.messages = [...pruned.messages, ...sent.messages.slice(count)]
    },
    tellBudget(told) {
      if (runtime.lastEmittedBudgetMode === runtime.budgetMode) return
      addNote(state, told, tavik.renderBudgetObjective(runtime.budgetMode))
      runtime.lastEmittedBudgetMode = runtime.budgetMode
      harness.diag.contextDeltasEmitted += 1
    },
    closeEpoch: (sent, measure) => closeEpoch(harness, turn, { tavik, runtime }, sent, measure),
  }
}

/** Looks around before the first step. It is tried once. */
async function brief(
  harness: HarnessPluginContext,
  { canOnlyTalk, contextTokens, cwd, sessionID }: TurnRequest,
  tavik: AgentTavik,
  runtime: SymbolicLedgerRuntime,
  prompt: string,
): Promise<void> {
  const { cfg, diag } = harness
  if (!cfg.tavikStepZeroProbes || runtime.stepZeroBriefing !== null || !prompt.trim()) return
  const judgment = await failingTo(undefined, 'step-zero-judgment', () => {
    const late = AbortSignal.timeout(stepZeroLimitMs)
    const tooLate = new Promise<never>((_, reject) => late.addEventListener('abort', () => reject(late.reason)))
    // A quarter of the window, at four bytes a token.
    const request = { rootCwd: cwd, prompt, maxBytes: contextTokens, canEdit: !canOnlyTalk }
    return Promise.race([tavik.runStepZeroJudgment(request), tooLate])
  })
  runtime.stepZeroBriefing = ''
  if (!judgment) return
  const { renderedEpochZeroBriefing, resolvedFullTargetPaths } = judgment.briefing
  runtime.stepZeroBriefing = renderedEpochZeroBriefing
  runtime.stepZeroElapsedMs = judgment.scorerElapsedMs
  runtime.stepZeroUsedBrevletSidecar = judgment.usedBrevletCheckpointVocab || judgment.usedLiveSidecarEndpoint
  const state = harness.sessionState(sessionID)
  for (const path of resolvedFullTargetPaths) {
    state.viewedAbsPaths.add(path)
    await recordTrackedFile(state, path, false, 'all')
  }
  if (renderedEpochZeroBriefing) diag.tavikStepZeroBriefings += 1
}

async function closeEpoch(
  harness: HarnessPluginContext,
  turn: TurnRequest,
  { tavik, runtime }: { readonly tavik: AgentTavik; readonly runtime: SymbolicLedgerRuntime },
  sent: SentMessages,
  measure: () => Measure,
): Promise<void> {
  const { contextTokens, sessionID } = turn
  const state = harness.sessionState(sessionID)
  const ratio = harness.cfg.tavikEpochPressureRatio
  const fillOf = () => (contextTokens > 0 ? measure().tokens / contextTokens : 0)
  const pressure: EpochBoundary | null = fillOf() >= ratio ? 'pressure_threshold' : null
  const reason = runtime.pendingEpochBoundaryReason ?? pressure
  if (!reason || sent.messages.length <= 2) return

  if (reason === 'pressure_threshold') {
    const whole = sent.messages
    const pruned = tavik.toolResultPruner(whole, pruning)
    sent.messages = pruned.messages
    if (pruned.prunedPartsCount > 0 && fillOf() <= Math.min(fullestPruned, 0.85 * ratio)) {
      runtime.stage1PrunedRawCount = whole.length
      runtime.zeroLlmToolPrunes += 1
      runtime.pendingEpochBoundaryReason = null
      harness.diag.tavikZeroLlmToolPrunes += 1
      beginEpoch(state)
      return
    }
    sent.messages = whole
  }

  runtime.pendingEpochBoundaryReason = null
  const count = cutIndex(sent)
  if (count === 0) return
  const summary = await summarizeBeginning(harness, turn, sent.messages, count)
  const epoch = runtime.epochRecompiles + 1
  const checkpoint = tavik.renderConversationCheckpoint(runtime.ledger, summary, reason, epoch)
  await cutOver(harness, turn, sent, count, checkpoint)
  runtime.stage1PrunedRawCount = 0
  runtime.epochRecompiles = epoch
  harness.diag.tavikEpochRecompiles += 1
}
