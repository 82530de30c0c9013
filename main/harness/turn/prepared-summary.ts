import { setImmediate as nextTurnOfLoop } from 'node:timers/promises'
import type { ModelMessage } from '#platform/engine/index.ts'
import { sessionState } from '../../base/session-state.ts'
import { buildCompactionPrompt } from '../compaction/compaction-prompt.ts'
import { buildCompactionSummary, memTrace, renderConstraints, workingSet } from '../compaction/compaction-summary.ts'
import { compactionSummaryCharCap, isSmallSummaryWindow, roomForPrompts } from '../compaction/summary-size.ts'
import { extractUserSecurityConstraints } from '../compaction/user-constraints.ts'
import type { HarnessPluginContext } from '../context.ts'
import { summaryHeadings } from '../core/checkpoint.ts'
import { type PlainMessage, toPlainConversationMessages } from '../core/messages.ts'
import { agentTavikProvider, localProvider } from '../prompt/model-label.ts'
import { shortDigest } from '../prompt/prefix-digest.ts'
import { cutOver, renderCheckpoint, type SentMessages } from './cut-over.ts'
import { failingTo } from './failing-to.ts'
import { summaryInput } from './summary-input.ts'
import { turnMemory } from './turn-memory.ts'
import type { TurnRequest } from './turn-request.ts'

/** Of the window: when a summary is written in the background, and when it takes the place of the conversation. */
const [startFill, swapFill] = [0.78, 0.91]
/** In tokens. A conversation that a summary has hardly made shorter must have grown by as much before the next one. */
const [smallestGrowth, largestGrowth] = [1024, 50_000]
const growthShare = 0.35
/** Of what is still true of the agent's knowledge, in characters. */
const longestTrace = 2400

type Session = Pick<TurnRequest, 'sessionID' | 'contextTokens' | 'cwd' | 'model'>

/** A model that sums up conversations better than quotes can. */
export type SummaryWriter = (request: {
  readonly sessionID: string
  readonly prompt: string
  readonly cwd: string
  readonly contextTokens: number
}) => Promise<string>

interface PreparedSummary {
  /** How many messages of the transcript it stands for, and what they were. */
  readonly rawCount: number
  readonly rawDigest: string
  /** A checkpoint since then has taken the place of those messages. */
  readonly compactionEpoch: number
  /** Undefined while it is being written. */
  text?: string
  tookMs: number
}

const preparedSummaries = sessionState(() => ({
  prepared: undefined as PreparedSummary | undefined,
  /** The size of the prompt after the last swap. */
  tokensAfterSwap: 0,
}))

/**
 * Writes the summary of a long conversation between its requests and puts it in place when the window is nearly full, so
 * that no turn waits for it.
 */
export async function compactAhead(
  harness: HarnessPluginContext,
  turn: Session,
  sent: SentMessages,
  /** The size of the prompt as it would go out now. */
  measure: () => { readonly tokens: number },
  writeSummary?: SummaryWriter,
): Promise<void> {
  const { cfg, diag } = harness
  const { contextTokens, model, sessionID } = turn
  const isSmallLocal = model.providerID === localProvider && isSmallSummaryWindow(contextTokens)
  if (!cfg.compactPreserve || model.providerID === agentTavikProvider || isSmallLocal) return
  const memory = preparedSummaries.of(sessionID)
  if (memory.prepared && !isStillTrue(harness, turn, sent, memory.prepared)) {
    memory.prepared = undefined
    diag.speculativeCompactionsDiscarded += 1
  }
  const { prepared } = memory
  const { tokens } = measure()
  if (contextTokens <= 0 || sent.messages.length < 2 || tokens < startFill * contextTokens) return
  if (!prepared) {
    if (hasGrown(memory.tokensAfterSwap, tokens, contextTokens)) prepare(harness, turn, sent, writeSummary)
    else diag.compactionGrowthGuardSkips += 1
    return
  }
  const count = prepared.rawCount - sent.offset
  if (prepared.text === undefined || tokens < swapFill * contextTokens || count >= sent.messages.length) return
  memory.prepared = undefined
  await putInPlace(harness, turn, sent, count, prepared.text)
  memory.tokensAfterSwap = measure().tokens
  diag.speculativeCompactionsCommitted += 1
  diag.speculativeCompactionTimeSavedMs += prepared.tookMs
}

function hasGrown(tokensAfterSwap: number, tokens: number, contextTokens: number): boolean {
  const needed = Math.min(largestGrowth, Math.max(smallestGrowth, growthShare * contextTokens))
  return tokensAfterSwap < startFill * contextTokens || tokens - tokensAfterSwap >= needed
}

function isStillTrue(
  { sessionState }: HarnessPluginContext,
  { sessionID }: Session,
  { raw }: SentMessages,
  { compactionEpoch, rawCount, rawDigest }: PreparedSummary,
): boolean {
  if (raw.length < rawCount || sessionState(sessionID).compactionEpoch !== compactionEpoch) return false
  return digestOf(sessionID, raw.slice(0, rawCount)) === rawDigest
}

const digestOf = (sessionID: string, messages: readonly ModelMessage[]) =>
  shortDigest(messages.map(turnMemory.of(sessionID).figures.digestOf).join())

function prepare(
  harness: HarnessPluginContext,
  turn: Session,
  { messages, raw }: SentMessages,
  writeSummary?: SummaryWriter,
): void {
  const { sessionID } = turn
  const memory = preparedSummaries.of(sessionID)
  const begun: PreparedSummary = {
    rawCount: raw.length,
    rawDigest: digestOf(sessionID, raw),
    compactionEpoch: harness.sessionState(sessionID).compactionEpoch,
    tookMs: 0,
  }
  memory.prepared = begun
  harness.diag.speculativeCompactionsStarted += 1
  const conversation = toPlainConversationMessages(messages)
  void failingTo(undefined, 'prepared-summary', async () => {
    await nextTurnOfLoop()
    const startedAt = performance.now()
    begun.text = await summarize(harness, turn, conversation, writeSummary)
    begun.tookMs = Math.max(1, Math.round(performance.now() - startedAt))
  }).then(() => {
    // After a failure the next request tries again.
    if (begun.text === undefined && memory.prepared === begun) memory.prepared = undefined
  })
}

async function summarize(
  harness: HarnessPluginContext,
  { contextTokens, cwd, sessionID }: Session,
  messages: readonly PlainMessage[],
  writeSummary?: SummaryWriter,
): Promise<string> {
  const input = await summaryInput(harness, sessionID, contextTokens)
  if (!writeSummary) {
    // Files and their state are told as they are when the summary is put in place.
    const { summary } = await buildCompactionSummary({
      ...input,
      messages,
      includeMemTrace: false,
      includeWorkingSet: false,
    })
    return summary
  }
  const rules = extractUserSecurityConstraints(messages, input.pinnedUserConstraints)
  const prompt = buildCompactionPrompt(messages, input.pinnedUserGoal, rules)
  const written = await writeSummary({ sessionID, prompt, cwd, contextTokens })
  const hasRules = rules.length === 0 || written.includes(summaryHeadings.constraints)
  return hasRules ? written : `${renderConstraints(rules)}\n\n${written}`
}

async function putInPlace(
  harness: HarnessPluginContext,
  session: Session,
  sent: SentMessages,
  count: number,
  text: string,
): Promise<void> {
  const { contextTokens, sessionID } = session
  const { diag } = harness
  const input = await summaryInput(harness, sessionID, contextTokens)
  const most = compactionSummaryCharCap(contextTokens) + roomForPrompts(contextTokens)
  const trace = await memTrace(input, longestTrace)
  const told = [text, trace.report].filter(Boolean).join('\n')
  const files = await workingSet(input, most - Buffer.byteLength(told) - 2)
  const summary = [told, files.section].filter(Boolean).join('\n\n')

  await cutOver(harness, session, sent, count, renderCheckpoint(summary, sent.messages, count))
  const state = harness.sessionState(sessionID)
  state.maskedCallStubs.clear()
  state.lastObsMaskTurn = -100
  state.justCompactedPendingCheck = true
  diag.compactions += 1
  diag.memTraceDrifts += trace.driftCount
  diag.workingSetRestores += files.restoredFiles
}
