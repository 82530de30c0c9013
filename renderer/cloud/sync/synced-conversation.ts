/*
 * Joins the stored events of a conversation with the deltas of a reply that is still being
 * written. The stored events become messages first; then the newest sign of life and the turn's
 * state decide whether a turn runs. If one does, its deltas are put in order and become the last
 * message, on top of what is stored of it. The snapshot itself is left unchanged.
 */
import type { SyncedChatMessage } from './cloud-sync.ts'
import { eventsToChatMessages, replyIdOf } from './event-messages.ts'
import type { CloudSessionSnapshot } from './session-snapshot.ts'
import { isTurnStale } from './turn-stale.ts'

export interface SyncedConversationSnapshot {
  conversationId: string
  lastEventSeq: number
  updatedMs: number
  messages: readonly SyncedChatMessage[]
  /** The last message still grows, on another device. */
  remoteStreaming: boolean
}

/** The messages of a conversation, with what has arrived of a reply that isn't stored yet. */
export function snapshotToChatMessages(
  snapshot: CloudSessionSnapshot,
  { conversationId = '', nowMs = Date.now() } = {},
): SyncedConversationSnapshot {
  const { conversation, events, streamDeltas, latestTurn } = snapshot
  const messages = eventsToChatMessages(events)
  // The last sign of life. Deltas count too, whichever turn they belong to: a turn updated at 6
  // with a delta from 9 gives 9. Without any time this is 0, which isTurnStale doesn't take for
  // silence, so the state decides alone.
  const turnMs = latest([
    latestTurn.updatedMs || latestTurn.createdMs,
    ...streamDeltas.map(({ createdMs }) => createdMs),
  ])
  const runningTurnId = isTurnStale(turnMs, { nowMs }) ? '' : runningTurnOf(snapshot)
  return {
    conversationId: conversation.externalId || conversationId,
    lastEventSeq: latest([conversation.lastEventSeq, ...events.map(({ sequence }) => sequence)]),
    updatedMs: latest([conversation.updatedMs, turnMs, ...events.map(({ createdMs }) => createdMs)]),
    messages: runningTurnId ? withRunningReply(messages, runningTurnId, snapshot) : messages,
    remoteStreaming: runningTurnId !== '',
  }
}

/**
 * Starts from 0, so an empty list gives 0.
 */
const latest = (values: readonly number[]) => values.reduce((a, b) => Math.max(a, b), 0)

const endings = ['completed', 'failed', 'cancelled']

/** Empty when none runs. */
function runningTurnOf({ conversation, events, latestTurn: { turnId, state } }: CloudSessionSnapshot): string {
  const id = turnId || conversation.activeTurnId
  const isRunning = state === 1 || state === 2
  // A stored ending outweighs the state, which may still say that the turn runs.
  return isRunning && !events.some((event) => event.turnId === id && endings.includes(event.kind)) ? id : ''
}

/** Some of its events may be stored already. */
function withRunningReply(
  messages: readonly SyncedChatMessage[],
  turnId: string,
  { streamDeltas, latestTurn }: CloudSessionSnapshot,
): readonly SyncedChatMessage[] {
  // A delta without a turn is taken to belong to the running one. Order comes from deltaSeq, not
  // from arrival: 'see' with 3 and 'I ' with 2 give 'I see'.
  const deltas = streamDeltas
    .filter((delta) => delta.turnId === turnId || !delta.turnId)
    .toSorted((a, b) => a.deltaSeq - b.deltaSeq)
  const joined = (kind: string) => deltas.map((delta) => (delta.kind === kind ? delta.text : '')).join('')
  const [thinking, text] = [joined('thinking_delta'), joined('text_delta')]

  const id = replyIdOf(turnId)
  const last = messages.at(-1)
  const stored = last?.id === id ? last : undefined
  // Thinking counts as over once the first words of the answer are there.
  const thought = { id: `cx-stream-thought-${turnId}`, kind: 'thought', text: thinking, running: !text } as const
  const reply: SyncedChatMessage = {
    id,
    role: 'assistant',
    text: (stored?.text ?? '') + text,
    activity: [...(stored?.activity ?? []), ...(thinking ? [thought] : [])],
    errorText: '',
    createdMs: stored?.createdMs ?? (latestTurn.createdMs || (deltas[0]?.createdMs ?? 0)),
    streaming: true,
  }
  // A stored beginning is replaced, not followed, or the same id would stand there twice.
  return [...(stored ? messages.slice(0, -1) : messages), reply]
}
