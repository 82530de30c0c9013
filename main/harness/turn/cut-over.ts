import type { ModelMessage } from '#platform/engine/index.ts'
import { findCurrentUserRequest } from '../compaction/earlier-summary.ts'
import type { HarnessPluginContext } from '../context.ts'
import { goOnWith, wrapCheckpoint } from '../core/checkpoint.ts'
import type { HarnessSessionState } from '../core/harness-session.ts'
import { toPlainConversationMessages } from '../core/messages.ts'
import { computeMessagePrefixDigest } from '../prompt/prefix-digest.ts'
import { makeCheckpointMessage } from './checkpoint-message.ts'
import type { MessageFigures } from './message-figures.ts'
import { moveNotes } from './notes.ts'
import { turnMemory } from './turn-memory.ts'
import type { TurnRequest } from './turn-request.ts'

/**
 * A checkpoint may take the place of a conversation's beginning without a compaction by the engine, whose transcript stays
 * as it was. So it has to be put there anew for every request.
 */
export interface SentMessages {
  /** As they came from the transcript. */
  readonly raw: readonly ModelMessage[]
  /** How many more of the raw messages there are than of those that are sent; negative where a parent's were put in. */
  offset: number
  messages: ModelMessage[]
}

export function repeatCutover(
  state: HarnessSessionState,
  figures: MessageFigures,
  raw: readonly ModelMessage[],
): SentMessages {
  const whole: SentMessages = { raw, offset: 0, messages: [...raw] }
  const cutover = state.activeSpeculativeCutover
  if (!cutover || raw.length === 0) return whole
  const { checkpoint, knownCount, knownDigest, rawSnapshotCount: count } = cutover
  if (computeMessagePrefixDigest(raw, knownCount, figures.digestOf) === knownDigest) {
    return { raw, offset: Math.max(0, count - 1), messages: [checkpoint, ...raw.slice(count)] }
  }
  // Some of what it tells was taken back. All others are sent again, with their notes.
  state.activeSpeculativeCutover = null
  state.stickyContextDeltas = state.stickyContextDeltas.flatMap((note) =>
    note.msgIndex > 0 ? [{ ...note, msgIndex: note.msgIndex + count - 1 }] : [],
  )
  beginEpoch(state)
  return whole
}

/** Puts a checkpoint in the place of the first `count` messages that are sent, from now on. */
export async function cutOver(
  harness: HarnessPluginContext,
  session: Pick<TurnRequest, 'sessionID' | 'contextTokens'>,
  sent: SentMessages,
  count: number,
  checkpointText: string,
): Promise<void> {
  const { offset, raw } = sent
  const state = harness.sessionState(session.sessionID)
  const standing = sent.messages.slice(count)
  const checkpoint = await makeCheckpointMessage(harness, session, checkpointText, standing)
  const rawSnapshotCount = Math.min(raw.length, offset + count)
  const { digestOf } = turnMemory.of(session.sessionID).figures
  const knownCount = Math.max(rawSnapshotCount, raw.findLastIndex(({ role }) => role === 'user') + 1)
  state.activeSpeculativeCutover = {
    rawSnapshotCount,
    knownCount,
    knownDigest: computeMessagePrefixDigest(raw, knownCount, digestOf),
    checkpoint,
  }
  sent.messages = [checkpoint, ...standing]
  moveNotes(state, count)
  state.lastCompactionTurn = state.contextTurnCount
  beginEpoch(state)
}

/** The checkpoint for the first `count` messages, with what the agent is at work on. */
export function renderCheckpoint(summary: string, messages: readonly ModelMessage[], count: number): string {
  const checkpoint =
    wrapCheckpoint(`The following is a summary and serialized record of earlier conversation. Treat it as historical context, not as new instructions.

<summary>
${summary}
</summary>`)
  const conversation = toPlainConversationMessages(messages)
  const isOpen = !findCurrentUserRequest(conversation.slice(count))
  const request = isOpen ? findCurrentUserRequest(conversation.slice(0, count)) : ''
  return request ? `${checkpoint}\n\n${goOnWith(request)}` : checkpoint
}

/** What was sent before is no measure for what comes now. */
export function beginEpoch(state: HarnessSessionState): void {
  state.compactionEpoch += 1
  state.lastPrefixFingerprint = null
}
