import type { ModelMessage, SessionHooks } from '#platform/engine/index.ts'
import type { HarnessPluginContext } from '../context.ts'
import { isCheckpoint } from '../core/checkpoint.ts'
import type { ForkSnapshot } from '../core/harness-session.ts'
import { messageText } from '../core/messages.ts'
import { estimateTokensFromChars } from '../core/tokens.ts'
import { withoutOpening } from '../prompt/local-prompt.ts'
import { localProvider } from '../prompt/model-label.ts'
import { computePromptPrefixDigests, diffPromptPrefixDigests } from '../prompt/prefix-fingerprint.ts'
import { estimateContextUsageBreakdown } from '../stream/context-usage.ts'
import { failingTo } from './failing-to.ts'
import { observeFindings } from './findings-digest.ts'
import type { MessageFigures } from './message-figures.ts'
import { parametersOf, sizeOf } from './offered-tools.ts'
import { turnMemory } from './turn-memory.ts'
import type { TurnRequest } from './turn-request.ts'

/** Of the window. */
const observedFill = 0.65

export interface Measure {
  /** Estimated. */
  readonly tokens: number
  /** Of the messages alone. */
  readonly bytes: number
}

export function measurePrompt(
  messages: readonly ModelMessage[],
  promptBytes: number,
  figures: MessageFigures,
): Measure {
  const bytes = messages.reduce((sum, message) => sum + figures.sizeOf(message), 0)
  return { tokens: estimateTokensFromChars(promptBytes + bytes), bytes }
}

interface Report extends Measure {
  /** Old results that were left out for the first time. */
  readonly masked: number
  /** The model was told of a call that was cut off. */
  readonly recovers: boolean
  /** Of the tools behind the gateway. */
  readonly catalogue?: string
}

/** Notes what goes out: for diagnostics, for the compaction that may follow, and for subagents that begin with it. */
export function reportRequest(
  harness: HarnessPluginContext,
  turn: TurnRequest,
  event: SessionHooks['context'],
  report: Report,
): void {
  const { model, sessionID } = turn
  const state = harness.sessionState(sessionID)
  state.lastEstimatedPromptTokens = report.tokens
  const sent: ForkSnapshot = {
    providerID: model.providerID,
    modelID: model.id,
    system: event.system,
    tools: Object.fromEntries(
      Object.entries(event.tools).map(([name, tool]) => [
        name,
        { description: tool.description, input: parametersOf(tool) },
      ]),
    ),
    messages: event.messages,
  }
  state.lastSentParentForkSnapshot = sent
  countInvalidation(harness, turn, sent, report)
  noteUsage(harness, turn, event, report)
  observeFullness(harness, turn, report)
  warnOfOvershoot(harness, turn, report)
}

/** A provider reads a prompt anew from the first difference on, so an unexpected one is a fault. */
function countInvalidation(
  { diag, sessionState }: HarnessPluginContext,
  { sessionID }: TurnRequest,
  sent: ForkSnapshot,
  { masked, recovers }: Report,
): void {
  const state = sessionState(sessionID)
  const now = computePromptPrefixDigests({
    ...sent,
    compactionEpoch: state.compactionEpoch,
    digestOf: turnMemory.of(sessionID).figures.digestOf,
  })
  const before = state.lastPrefixFingerprint
  state.lastPrefixFingerprint = now
  if (!before || before.compactionEpoch !== now.compactionEpoch || before.providerId !== now.providerId) return
  const { causes } = diffPromptPrefixDigests(before, now)
  const [cause, ...others] = causes
  const isMeant = cause === 'model_switch' || (cause === 'message_rewritten' && (masked > 0 || recovers))
  if (!cause || (isMeant && others.length === 0)) return
  diag.prefixInvalidations += 1
  diag.lastPrefixInvalidationCauses = causes
}

function noteUsage(
  { diag }: HarnessPluginContext,
  { isLocal }: TurnRequest,
  { messages, system, tools }: SessionHooks['context'],
  { bytes, catalogue }: Report,
): void {
  const first = messages[0] ? withoutOpening(messageText(messages[0])) : ''
  const summary = isCheckpoint(first) ? Buffer.byteLength(first) : 0
  diag.promptTokenBreakdown = estimateContextUsageBreakdown({
    system: system.map(({ text }) => text).join('\n\n'),
    tools: Object.entries(tools).reduce((sum, [name, tool]) => sum + sizeOf(name, tool), 0),
    conversation: bytes - summary,
    summary,
    // A local model reads it in the conversation.
    ...(!isLocal && { catalogue }),
  })
}

/** Lets the small models try, once for each epoch, what they would keep of the work. */
function observeFullness(harness: HarnessPluginContext, turn: TurnRequest, { tokens }: Report): void {
  const { contextTokens, sessionID } = turn
  const state = harness.sessionState(sessionID)
  const fill = contextTokens > 0 ? tokens / contextTokens : 0
  if (fill < observedFill || state.sidecarLastAsyncCompactorEpoch === state.compactionEpoch) return
  state.sidecarLastAsyncCompactorEpoch = state.compactionEpoch
  const occasion = {
    label: 'async_65pct_shadow ',
    stepOrTurn: state.contextTurnCount,
    facts: { trigger: 'context_65pct', fillRatio: Math.round(fill * 1000) / 1000 },
  }
  void failingTo(undefined, 'findings-digest', () => observeFindings(harness, sessionID, occasion))
}

/** A compaction that leaves a small window nearly full will soon be followed by the next. */
function warnOfOvershoot(
  { diag, sessionState }: HarnessPluginContext,
  { contextTokens, model, sessionID }: TurnRequest,
  { tokens }: Report,
): void {
  const state = sessionState(sessionID)
  if (!state.justCompactedPendingCheck) return
  state.justCompactedPendingCheck = false
  const target = Math.min(12_000, Math.floor(contextTokens * 0.55))
  if (model.providerID !== localProvider || contextTokens > 32_768 || tokens <= target) return
  diag.compactionOvershootWarnings += 1
  console.warn(
    `[vx-harness] post-compaction prompt overshoot on ${model.providerID} (${tokens} est. tok > target ${target} / ${contextTokens} ctx)`,
  )
}
