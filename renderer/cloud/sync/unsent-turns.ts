import { type JsonRecord, listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { ConversationSummary } from './conversation-summaries.ts'
import type { TurnWrite } from './local-cache.ts'
import { readTurnEvent, type SessionSnapshot, type TurnEvent } from './session-snapshot.ts'

/** Chats as they are with what was said and isn't in the cloud yet. */

/** With the conversations that have begun meanwhile, newest first. */
export function withUnsentChats(
  conversations: readonly ConversationSummary[],
  unsent: readonly TurnWrite[],
): readonly ConversationSummary[] {
  const begun = unsent
    .filter(({ conversationId }) => !conversations.some(({ id }) => id === conversationId))
    .map(summaryOf)
    .filter((summary) => summary !== null)
  return [...begun.reverse(), ...conversations]
}

/** Only the first message of a conversation has a title. */
function summaryOf({ conversationId: id, writes, projectId, createdAtMs }: TurnWrite): ConversationSummary | null {
  const title = trimmedTextOf(writes[0]?.title)
  if (!title) return null
  const [workspace, sourceDevice] = [textOf(writes[0]?.workspace) ?? '', textOf(writes[0]?.sourceDevice) ?? '']
  return { id, title, workspace, sourceDevice, updatedMs: createdAtMs, ...(projectId && { projectId }) }
}

/** The cloud may have a write already whose answer was lost. */
export function withUnsentTurns(snapshot: SessionSnapshot, unsent: readonly TurnWrite[]): SessionSnapshot {
  const events = [...snapshot.events]
  for (const { writes } of unsent) {
    const write = writes[0]
    if (write && !events.some((event) => event.turnId === write.turn && isPrompt(event) === 'userText' in write)) {
      events.push(...eventsOf(write, events.at(-1)?.sequence ?? 0))
    }
  }
  return { ...snapshot, events }
}

const isPrompt = ({ kind, toolName }: TurnEvent) => kind === 'user_message' || toolName === 'attachments'

const eventsOf = ({ events, turn: turnId }: JsonRecord, afterSeq: number) =>
  listOf(events, recordOf).map((event, index) => readTurnEvent({ ...event, turnId, sequence: afterSeq + index + 1 }))
