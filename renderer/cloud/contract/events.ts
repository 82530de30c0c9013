import { Schema } from 'effect'
import { flag, maybe, nullable, number, oneOf, record, text, texts } from './fields.ts'
import { ConversationAccess, ExecutionTarget } from './thread-settings.ts'

/** What the cloud keeps of a chat, and what it tells while a turn runs: a list of events. */

export const ChatEventKind = Schema.Literals([
  'started',
  'user_message',
  'thinking_delta',
  'text_delta',
  'tool_call',
  'tool_progress',
  'tool_result',
  'approval',
  'usage',
  'completed',
  'failed',
  'cancelled',
  /** Marks: a handoff, the queue, a receipt. */
  'unknown',
])
export type ChatEventKind = typeof ChatEventKind.Type

/** Empty on an event that is about no approval. */
export const ApprovalStatus = Schema.Literals(['', 'requested', 'approved', 'denied', 'steered'])
export type ApprovalStatus = typeof ApprovalStatus.Type

/** Who can read what is sealed: the devices of the account alone, or also the cloud. */
export const EncryptionTier = oneOf('e2ee_pq pro_cloud_cmek pro_tee')
export type EncryptionTier = typeof EncryptionTier.Type

export const ComputeKind = oneOf('cloud local sandbox')

/** In tokens. */
export const ChatEventUsage = record({
  ...number('input output cacheRead cacheWrite reasoning'),
  ...maybe(number('ttftMs decodeMs costUsdMicros')),
})
export interface ChatEventUsage extends Schema.Schema.Type<typeof ChatEventUsage> {}

/** What an event tells of a tool or a question. */
export const eventDetails = {
  ...text('toolId toolName toolArgs diff'),
  ...flag('failed'),
  approvalStatus: ApprovalStatus,
  ...maybe({ ...number('ticket'), ...flag('question'), ...texts('options') }),
}

/** Content that a device has sealed. Its own fields are then empty. */
export const sealed = maybe({
  encryptionTier: EncryptionTier,
  ...number('keyEpoch'),
  ...text('ciphertextEnvelope deviceId'),
})
/** With the number of the write among all of the device. */
export const sealedWrite = { ...sealed, ...maybe(number('deviceOpSeq')) }

/** One event. What doesn't belong to its kind is empty, and `createdAtMs` is 0 when nobody knows the time. */
export const ChatEventV2 = record({
  /** `vantrel.chat.event.v2` */
  ...maybe(text('schema')),
  /** Grows over the whole conversation. */
  ...number('eventId'),
  ...text('conversation turn'),
  ...number('sequence'),
  kind: ChatEventKind,
  ...text('text'),
  ...eventDetails,
  ...text('compute model'),
  /** In thousandths of a satoshi. */
  ...number('costMsat'),
  ...text('sourceDevice workspace'),
  ...nullable({ usage: ChatEventUsage }),
  /** How a turn ended, but also the way that a prompt takes, the phase of a start, the exit code of a command. */
  ...text('stopReason'),
  ...sealedWrite,
  ...number('createdAtMs'),
})
export interface ChatEventV2 extends Schema.Schema.Type<typeof ChatEventV2> {}

/** A chat as the cloud lists it. Times that it never had are missing. */
export const CloudConversation = record({
  ...text('id account'),
  ...maybe({
    ...text('teamId projectId'),
    access: ConversationAccess,
    ...texts('memberAccountIds'),
    ...flag('isShared'),
    executionTarget: ExecutionTarget,
    ...text('desktopHostId branchName triageSummary blockedQuestion'),
  }),
  ...sealed,
  ...number('revision'),
  ...text('title sourceDevice workspace'),
  ...flag('pinned archived'),
  ...maybe({
    ...number('archivedAtMs settledAtMs snoozedUntilMs'),
    ...flag('autoSettleOptOut'),
    ...text('forkedFromConversationId forkedAtTurnId'),
    ...number('lastReadAtMs'),
    ...flag('unread'),
    ...text('parentSessionId'),
    ...flag('isSideChat'),
  }),
  ...number('lastEventId'),
  ...maybe({ ...text('activeTurnId'), ...flag('running') }),
  ...number('createdAtMs updatedAtMs'),
})
export interface CloudConversation extends Schema.Schema.Type<typeof CloudConversation> {}
