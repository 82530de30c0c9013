import type { ModelMessage } from '#platform/engine/index.ts'
import { documentTokens } from '#shared/text/document-room.ts'
import { noteForModel } from '#shared/text/prompt-context.ts'
import type { AgentTavik } from '../../tavik/core/agent-tavik.ts'
import type { BriefedFile } from '../../tavik/core/briefing/prompt-targets.ts'
import type { EpochBoundary, SymbolicLedgerRuntime } from '../../tavik/core/runtimes.ts'
import { isElsewhere } from '../calls/call-scene.ts'
import type { HarnessPluginContext } from '../context.ts'
import { isCheckpoint } from '../core/checkpoint.ts'
import type { HarnessSessionState } from '../core/harness-session.ts'
import { messageText } from '../core/messages.ts'
import { findFile, noteHash, recordTrackedFile } from '../core/tracked-files.ts'
import { endsOfPrompt } from '../core/truncate-middle.ts'
import { agentTavikProvider } from '../prompt/model-label.ts'
import { saveTavikLedger, tavikSession } from '../tools/tavik-session.ts'
import { beginEpoch, cutOver, type SentMessages } from './cut-over.ts'
import { failingTo } from './failing-to.ts'
import { fitDocuments } from './fit-documents.ts'
import type { Measure } from './measure-request.ts'
import { addNote } from './notes.ts'
import { cutIndex, summarizeBeginning } from './summarize-beginning.ts'
import type { TurnRequest } from './turn-request.ts'

/** A slow disk may take so long to give the folder's rules. */
const briefingLimitMs = 5000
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
  /** Tells which files of the briefing have changed, and how thorough the person wants it, when that is another way now. */
  readonly tellNews: (messages: ModelMessage[]) => void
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
  const changed = await brief(harness, turn, tavik, runtime, messages[0])
  await saveTavikLedger(harness, tavik, runtime, sessionID)
  return {
    withBriefing(message) {
      const { rules = '', text = '' } = runtime.briefing ?? {}
      return tavik.injectStepZeroBriefing(message, isCheckpoint(messageText(message)) ? rules : text)
    },
    repeatPruning(sent) {
      // After "Undo" there are fewer, and what comes next was never pruned.
      runtime.stage1PrunedRawCount = Math.min(runtime.stage1PrunedRawCount, sent.messages.length)
      const count = runtime.stage1PrunedRawCount
      if (count === 0) return
      const pruned = tavik.toolResultPruner(sent.messages.slice(0, count), pruning)
      if (pruned.prunedPartsCount > 0) sent.messages = [...pruned.messages, ...sent.messages.slice(count)]
    },
    tellNews(told) {
      if (changed.length > 0) addNote(state, told, noteForModel(`${outdated} ${changed.join(', ')}`))
      if (runtime.lastEmittedBudgetMode === runtime.budgetMode) return
      addNote(state, told, tavik.renderBudgetObjective(runtime.budgetMode))
      runtime.lastEmittedBudgetMode = runtime.budgetMode
      harness.diag.contextDeltasEmitted += 1
    },
    closeEpoch: (sent, measure) => closeEpoch(harness, turn, { tavik, runtime }, sent, measure),
  }
}

const outdated = 'Files that have changed since you read them in `<step_zero_briefing>`, so read them again:'

/**
 * Looks around before the first step, and again where the conversation begins with another prompt or works in another
 * place. Gives the files that have changed since.
 */
async function brief(
  harness: HarnessPluginContext,
  turn: TurnRequest,
  tavik: AgentTavik,
  runtime: SymbolicLedgerRuntime,
  first: ModelMessage | undefined,
): Promise<readonly string[]> {
  const { cfg, diag } = harness
  if (!cfg.tavikStepZeroProbes || !first) return []
  const state = harness.sessionState(turn.sessionID)
  const place = { folder: isElsewhere(harness, turn.sessionID) ? '' : turn.cwd, promptId: first.id }
  const { briefing: known } = runtime
  // A checkpoint has no id, and stands for the same conversation.
  const isSame = known?.folder === place.folder && (!first.id || first.id === known.promptId)
  if (!isSame) {
    const text = messageText(fitDocuments(first, turn.documentRoom))
    const prompt = first.id ? state.originalUserGoal || endsOfPrompt(text) : ''
    const left = turn.contextTokens - documentTokens(text)
    const written = place.folder ? await lookAround(turn, tavik, prompt, left) : undefined
    runtime.briefing = { text: '', rules: '', files: [], ...written, ...place }
    if (written?.text) diag.tavikStepZeroBriefings += 1
  }
  return countAsRead(state, runtime.briefing?.files ?? [])
}

/** `left` is what the prompt leaves of the window, in tokens. */
const lookAround = ({ canOnlyTalk, cwd }: TurnRequest, tavik: AgentTavik, prompt: string, left: number) =>
  failingTo(undefined, 'step-zero-judgment', async () => {
    const late = AbortSignal.timeout(briefingLimitMs)
    const tooLate = new Promise<never>((_, reject) => late.addEventListener('abort', () => reject(late.reason)))
    // A quarter of that, at four bytes a token.
    const request = { rootCwd: cwd, prompt, maxBytes: left, canEdit: !canOnlyTalk }
    return (await Promise.race([tavik.runStepZeroJudgment(request), tooLate])).briefing
  })

/**
 * What stands whole in a briefing is as good as read, also after a restart or "Undo": as it was then. Gives the files that
 * have changed since.
 */
async function countAsRead(state: HarnessSessionState, files: readonly BriefedFile[]): Promise<readonly string[]> {
  const changed: string[] = []
  for (const { absPath: named, diskHash } of files) {
    const place = await findFile(state.cwd, named)
    if (state.trackedFiles.has(place.absPath)) continue
    await recordTrackedFile(state, named, false)
    if (state.trackedFiles.get(place.absPath)?.diskHash !== diskHash) changed.push(place.relPath)
    noteHash(state, place, diskHash, true)
  }
  return changed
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
