import { type JsonRecord, listOf, numberOf, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { TurnWrite } from './local-cache.ts'
import { type CloudSessionSnapshot, readTurnEvent, type TurnEvent } from './session-snapshot.ts'

/** Chats as they are with what was said and the cloud doesn't have. */

/** Conversations as the backend tells them, with those that have begun or gone on meanwhile. */
export function withUnsentChats(rows: readonly JsonRecord[], unsent: readonly TurnWrite[]): readonly JsonRecord[] {
  const known = new Set(rows.map(({ externalId }) => externalId))
  const lastMs = new Map<unknown, number>()
  for (const { conversationId, createdAtMs } of unsent) lastMs.set(conversationId, createdAtMs)
  // Only the first message of a conversation has a title.
  const begun = unsent.filter(
    ({ conversationId, writes }) => !known.has(conversationId) && trimmedTextOf(writes[0]?.title),
  )
  return [
    ...rows.map((row) => {
      const updatedMs = lastMs.get(row.externalId) ?? 0
      return updatedMs > (numberOf(row.updatedMs) ?? 0) ? { ...row, updatedMs } : row
    }),
    ...begun.map(({ conversationId: externalId, writes: [{ title, workspace, sourceDevice } = {}] }) => {
      return { externalId, title, workspace, sourceDevice, updatedMs: lastMs.get(externalId), lastEventSeq: 1 }
    }),
  ]
}

/** The events of a turn that the cloud doesn't have find room between two of its own. */
const STEP = 1e-6

/** Each turn stands where it was said. The cloud may have a write already whose answer was lost. */
export function withUnsentTurns(snapshot: CloudSessionSnapshot, unsent: readonly TurnWrite[]): CloudSessionSnapshot {
  let { events } = snapshot
  for (const { writes, createdAtMs } of unsent) {
    const write = writes[0]
    if (!write || events.some((event) => event.turnId === write.turn && isPrompt(event) === 'userText' in write))
      continue
    const isAnswer = ({ turnId }: TurnEvent) => turnId === write.turn && 'userText' in write
    const isLater = ({ createdMs, kind }: TurnEvent) => kind === 'user_message' && createdMs > createdAtMs
    const next = events.findIndex((event) => isAnswer(event) || isLater(event))
    const place = next < 0 ? events.length : next
    events = events.toSpliced(place, 0, ...eventsOf(write, events[place - 1]?.sequence ?? 0))
  }
  return { ...snapshot, events }
}

/**
 * The cloud may have taken a prompt since a copy was made, but not its answer yet. That would stand in the copy as if it answered
 * the prompt before.
 */
export function withKnownPrompt(unsent: readonly TurnWrite[], { events }: CloudSessionSnapshot): readonly TurnWrite[] {
  const prompts = unsent.flatMap(({ writes }) => writes.filter((write) => 'userText' in write))
  const known = new Set([...events.map(({ turnId }) => turnId), ...prompts.map(({ turn }) => turn)])
  return unsent.filter(({ writes }) => known.has(writes[0]?.turn))
}

const isPrompt = ({ kind, toolName }: TurnEvent) => kind === 'user_message' || toolName === 'attachments'

const eventsOf = ({ events, turn: turnId }: JsonRecord, afterSeq: number) =>
  listOf(events, recordOf).map((event, index) =>
    readTurnEvent({ ...event, turnId, sequence: afterSeq + (index + 1) * STEP }),
  )
