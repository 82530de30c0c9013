/*
 * Turns a stored session and the deltas of its running turn into one list of events, from which
 * the chat's snapshot is folded. Stored events are renamed to the shape of ChatEventV2, and deltas
 * are filled up to it with neutral values. Both are then merged by time, so the reducer reads live
 * text the same way as stored text.
 */
import type { ChatSessionSnapshot } from '#shared/contracts/chat-session.ts'
import { defaultCloudModelId } from '#shared/models/cloud-models.ts'
import type { ToldSession } from '../../cloud/client/queries/session-stream.ts'
import type { ChatEventV2 } from '../../cloud/contract/events.ts'
import { reduceSessionEvents, type SessionMeta } from './reduce-session-events.ts'

/** A session as the chat shows it, from what the backend has stored of it and what has arrived of a running turn. */
export function buildConversationStateFromSnapshot(
  sessionId: string,
  told: ToldSession,
  { defaultModel = defaultCloudModelId, nowMs = Date.now() } = {},
): ChatSessionSnapshot {
  const { conversation, latestTurn } = told
  // An empty model name counts as none here, hence || and not ??.
  const events = merge(told.events.map(toStored), toRunning(told, latestTurn?.model || defaultModel))
  return reduceSessionEvents(sessionId, conversation && metaOf(conversation), events, {
    defaultCwd: conversation?.workspace || latestTurn?.workspace || '',
    defaultModel: latestTurn?.model || defaultModel,
    nowMs,
    latestTurn,
  })
}

const metaOf = ({
  lastEventSeq,
  updatedMs,
  ...conversation
}: NonNullable<ToldSession['conversation']>): SessionMeta => {
  const { branchName, desktopHostId, executionTarget, isShared, projectId, teamId, title, workspace } = conversation
  const place = { branchName, desktopHostId, executionTarget, isShared, projectId, teamId }
  return { ...place, title, workspace, lastEventId: lastEventSeq, updatedAtMs: updatedMs }
}

const toStored = ({ conversationId, createdMs, turnId, ...event }: ToldSession['events'][number]): ChatEventV2 => ({
  ...event,
  eventId: event.sequence,
  conversation: conversationId,
  turn: turnId,
  createdAtMs: createdMs,
})

/** They are numbered from the last stored event on. */
function toRunning({ conversation, events, latestTurn, streamDeltas }: ToldSession, model: string): ChatEventV2[] {
  // If the last stored sequence is 7, the deltas become 8, 9 and so on. Without stored events the
  // conversation's own counter is the base, and without that 0.
  const last = events.at(-1)?.sequence ?? conversation?.lastEventSeq ?? 0
  return streamDeltas.map(({ conversationId, createdMs, kind, text, turnId }, index) => ({
    eventId: last + index + 1,
    sequence: last + index + 1,
    conversation: conversationId,
    turn: turnId,
    kind,
    text,
    toolId: '',
    toolName: '',
    toolArgs: '',
    diff: '',
    failed: false,
    approvalStatus: '',
    stopReason: '',
    compute: latestTurn?.compute ?? 'sandbox',
    model,
    costMsat: 0,
    usage: null,
    createdAtMs: createdMs,
    sourceDevice: conversation?.sourceDevice ?? 'web',
    workspace: conversation?.workspace ?? latestTurn?.workspace ?? '',
  }))
}

/** What has arrived of a turn stands before those of its stored events that came later. Both lists keep their order. */
function merge(stored: readonly ChatEventV2[], running: readonly ChatEventV2[]): ChatEventV2[] {
  const merged: ChatEventV2[] = []
  let taken = 0
  for (const event of stored) {
    // Past the last delta running[taken] is undefined, which isBefore answers with false, so the
    // loop ends. With stored events at 100 and 300 and deltas at 200 and 400 of the same turn, the
    // order becomes 100, 200, 300, 400, though the delta at 200 has a higher number than the event
    // at 300.
    while (isBefore(running[taken], event)) merged.push(running[taken++]!)
    merged.push(event)
  }
  return [...merged, ...running.slice(taken)]
}

function isBefore(delta: ChatEventV2 | undefined, { createdAtMs, kind, turn }: ChatEventV2): boolean {
  // A prompt or a start has to stay ahead of the text that it leads to, even if the clocks say
  // otherwise.
  const opensTurn = kind === 'user_message' || kind === 'started'
  // A delta without a time can't be placed, so it waits for the end of the list, and those behind
  // it wait too.
  return delta?.turn === turn && !opensTurn && delta.createdAtMs > 0 && delta.createdAtMs < createdAtMs
}
