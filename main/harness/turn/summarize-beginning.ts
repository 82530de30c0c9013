import type { ModelMessage } from '#platform/engine/index.ts'
import { buildCompactionSummary } from '../compaction/compaction-summary.ts'
import type { HarnessPluginContext } from '../context.ts'
import { isCheckpoint } from '../core/checkpoint.ts'
import { messageText, toPlainConversationMessages } from '../core/messages.ts'
import type { SentMessages } from './cut-over.ts'
import { summaryInput } from './summary-input.ts'
import type { TurnRequest } from './turn-request.ts'

const keptMessages = 3

/** How many messages a checkpoint may replace: the last few stay, and calls stay with their results. 0 for none. */
export function cutIndex({ messages, offset }: SentMessages, kept = keptMessages): number {
  let cut = messages.length - kept
  while (cut > 0 && !mayBegin(messages, cut)) cut--
  // A checkpoint alone is as short as it can be.
  const smallest = messages[0] && isCheckpoint(messageText(messages[0])) ? 1 : 0
  return cut > Math.max(smallest, -offset) ? cut : 0
}

function mayBegin(messages: readonly ModelMessage[], index: number): boolean {
  const before = messages[index - 1]
  if (messages[index]?.role === 'user') return true
  const hasCalls =
    before?.role === 'assistant' &&
    typeof before.content !== 'string' &&
    before.content.some(({ type }) => type === 'tool-call')
  return messages[index]?.role !== 'tool' && !hasCalls
}

/** Sums up the first `count` messages of a conversation, without asking a model. */
export async function summarizeBeginning(
  harness: HarnessPluginContext,
  { contextTokens, sessionID }: TurnRequest,
  messages: readonly ModelMessage[],
  count: number,
): Promise<string> {
  const { diag } = harness
  const { summary, driftCount, restoredFiles } = await buildCompactionSummary({
    ...(await summaryInput(harness, sessionID, contextTokens)),
    messages: toPlainConversationMessages(messages.slice(0, count)),
    standing: toPlainConversationMessages(messages.slice(count)),
  })
  diag.compactions += 1
  diag.memTraceDrifts += driftCount
  diag.workingSetRestores += restoredFiles
  return summary
}
