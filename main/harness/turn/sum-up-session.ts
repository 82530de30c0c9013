import type { ModelMessage, SessionHooks } from '#platform/engine/index.ts'
import type { AgentTavik } from '../../tavik/core/agent-tavik.ts'
import { buildCompactionSummary, type CompactionSummary } from '../compaction/compaction-summary.ts'
import { compactionSummaryCharCap, isRapidRecompaction } from '../compaction/summary-size.ts'
import { extractUserSecurityConstraints } from '../compaction/user-constraints.ts'
import type { HarnessPluginContext } from '../context.ts'
import { stripCheckpointWrapper } from '../core/checkpoint.ts'
import type { HarnessSessionState } from '../core/harness-session.ts'
import { messageLength, toPlainConversationMessages } from '../core/messages.ts'
import { estimateTokensFromChars } from '../core/tokens.ts'
import { agentTavikProvider, localProvider } from '../prompt/model-label.ts'
import { saveTavikLedger, tavikSession } from '../tools/tavik-session.ts'
import { beginEpoch } from './cut-over.ts'
import { failingTo } from './failing-to.ts'
import { observeFindings } from './findings-digest.ts'
import { forkOfParent, withParentMessages } from './fork-context.ts'
import { summaryInput } from './summary-input.ts'

type Compaction = SessionHooks['compaction']

/** Writes the engine's summary of a session, and forgets what belonged to the messages that it replaces. */
export async function sumUpSession(harness: HarnessPluginContext, event: Compaction): Promise<void> {
  const { cfg, diag, host, providers } = harness
  const { contextTokens, model, sessionID } = event
  if (!providers.isAllowed(model.providerID)) return
  const state = harness.sessionState(sessionID)
  state.lastProviderID = model.providerID
  state.lastContextTokens = contextTokens
  const turnsSinceCompaction = state.contextTurnCount - state.lastCompactionTurn
  const isTooSoon =
    model.providerID === localProvider &&
    isRapidRecompaction({
      turnsSinceCompaction,
      contextTokens,
      estimatedPromptTokens: state.lastEstimatedPromptTokens,
      isManual: host.isManualCompactionInFlight(sessionID),
    })

  // Without a summary of its own the engine asks the model for one.
  const isOn = cfg.compactPreserve || cfg.memTrace || cfg.postCompactRestore
  const written = isOn
    ? await failingTo(undefined, 'compaction-summary', () => summarize(harness, event, isTooSoon))
    : undefined
  forgetOldPrefix(state)
  if (!written) return
  diag.compactions += 1
  diag.memTraceDrifts += written.driftCount
  diag.workingSetRestores += written.restoredFiles
  if (isTooSoon) {
    diag.compactionCooldownGuards += 1
    console.warn(
      `[vx-harness] rapid re-compaction cooldown guard (${turnsSinceCompaction} turns since previous compaction, est=${state.lastEstimatedPromptTokens}/${contextTokens} tok); dropping retained tail and shrinking summary`,
    )
  }
  // Metadata without a message to keep: no tail stays.
  const metadata = isTooSoon ? { ...written.tail, cooldownGuarded: true } : written.tail
  event.result = { summary: written.summary, metadata }

  const stepOrTurn = state.compactionEpoch
  void failingTo(undefined, 'findings-digest', () => observeFindings(harness, sessionID, { label: '', stepOrTurn }))
  await failingTo(undefined, 'onCompactionCompleted', async () => host.onCompactionCompleted(sessionID))
}

const [smallestHurried, largestHurried] = [1200, 3000]

interface SessionSummary extends CompactionSummary {
  /** What stays word for word beside the summary; undefined leaves that to the engine. */
  readonly tail?: { readonly keepID?: string }
}

async function summarize(
  harness: HarnessPluginContext,
  { contextTokens, messages, model, sessionID }: Compaction,
  isTooSoon: boolean,
): Promise<SessionSummary> {
  const state = harness.sessionState(sessionID)
  // A forked subagent would lose its parent's conversation for good.
  const fork = forkOfParent({ model, sessionID }, messages)
  const conversation = toPlainConversationMessages(fork ? withParentMessages(fork, messages) : messages)
  state.userSecurityConstraints = extractUserSecurityConstraints(conversation, state.userSecurityConstraints)
  const hurriedCap = Math.floor(compactionSummaryCharCap(contextTokens) * 0.5)
  const input = await summaryInput(harness, sessionID, contextTokens)
  const start = fork ? messages.length : startOfTail(messages, contextTokens, isTooSoon)
  const keepID = messages[start]?.id
  const hasOlder = keepID !== undefined && start > 0
  const written = {
    ...(await buildCompactionSummary({
      ...input,
      // What stays needn't be read twice.
      messages: hasOlder ? conversation.slice(0, start) : conversation,
      standing: hasOlder ? conversation.slice(start) : [],
      ...(isTooSoon && {
        includeWorkingSet: false,
        maxSummaryChars: Math.min(largestHurried, Math.max(smallestHurried, hurriedCap)),
      }),
    })),
    // A conversation that would stay as a whole is summed up as a whole.
    tail: hasOlder ? { keepID } : keepID === undefined ? undefined : {},
  }
  const { tavik } = harness.neighbours
  if (!tavik || model.providerID !== agentTavikProvider) return written
  const { summary } = written
  return {
    ...written,
    summary: await failingTo(summary, 'tavik-ledger', () => withLedger(harness, tavik, sessionID, summary)),
  }
}

/** In tokens. More than the first only where that is no more than half of the chat, or nothing would be summed up. */
const [usualTail, longestTail] = [2048, 6000]
const tailShare = 1 / 6

/**
 * The first of the newest messages that fit, and at least of those that nobody has answered yet. Only these stay where it
 * is too soon for another summary.
 */
function startOfTail(messages: readonly ModelMessage[], contextTokens: number, isTooSoon: boolean): number {
  const sizes = messages.map((message) => estimateTokensFromChars(messageLength(message)))
  const half = sizes.reduce((sum, size) => sum + size, 0) / 2
  const room = isTooSoon ? 0 : Math.max(usualTail, Math.min(longestTail, contextTokens * tailShare, half))
  let start = messages.length
  let size = 0
  let isAnswered = false
  for (let index = start - 1; index >= 0; index--) {
    const message = messages[index]!
    isAnswered ||= message.role === 'assistant'
    size += sizes[index]!
    if (size > room && isAnswered) break
    // A prompt that was refused as too long would have the next one refused, too.
    if (start < messages.length && contextTokens > 0 && size > contextTokens / 4) break
    // Results stay with their calls, and a checkpoint has no id.
    if (message.id && message.role !== 'tool') start = index
  }
  return start
}

/** Agent Tavik goes on from its ledger. */
async function withLedger(
  harness: HarnessPluginContext,
  tavik: AgentTavik,
  sessionID: string,
  summary: string,
): Promise<string> {
  const runtime = await tavik.runtimes.of(tavikSession(harness, sessionID))
  const ledger = await saveTavikLedger(harness, tavik, runtime, sessionID)
  runtime.epochRecompiles += 1
  runtime.pendingEpochBoundaryReason = null
  runtime.stage1PrunedRawCount = 0
  harness.diag.tavikEpochRecompiles += 1
  // The engine wraps it anew.
  return stripCheckpointWrapper(
    tavik.renderConversationCheckpoint(ledger, summary, 'compaction', runtime.epochRecompiles),
  )
}

/** All that was kept for the messages that are gone, and for a prompt that began with them. */
function forgetOldPrefix(state: HarnessSessionState): void {
  state.maskedCallStubs.clear()
  Object.assign(state, {
    activeSpeculativeCutover: null,
    lastObsMaskTurn: -100,
    lastCompactionTurn: state.contextTurnCount,
    justCompactedPendingCheck: true,
    frozenPrefixBaseline: null,
    lastEmittedContextState: null,
    stickyContextDeltas: [],
  } satisfies Partial<HarnessSessionState>)
  beginEpoch(state)
}
