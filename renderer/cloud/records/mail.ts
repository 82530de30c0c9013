/*
 * Describes mail from the sorted message to the decision on a reply. A triage request yields a
 * result that holds the sorted messages, the drafts written for them and the notices sent about
 * those drafts; `draftId` links the three. A draft then carries a status, and the person's
 * decision comes as a separate input. Answers have schemas that can be checked at run time, while
 * the request and the decision are plain types.
 */
import { Schema } from 'effect'
import { number, text, texts } from '#shared/json/schemas.ts'

/** Mail that agents sort, and the replies that they prepare for the person's approval. */

export const MailPriority = Schema.Literals(['vip', 'actionable', 'fyi'])
export type MailPriority = typeof MailPriority.Type

/**
 * `priority` is optional here, since a message may not have been sorted yet; `TriagedMessage`
 * requires one.
 */
export const MailMessage = Schema.Struct({
  messageId: text,
  threadId: text,
  from: text,
  fromName: Schema.optional(text),
  to: texts,
  subject: text,
  snippet: text,
  receivedAtMs: number,
  unread: Schema.Boolean,
  labels: texts,
  priority: Schema.optional(MailPriority),
  isNewsletter: Schema.optional(Schema.Boolean),
})
export interface MailMessage extends Schema.Schema.Type<typeof MailMessage> {}

export const MailThreadMessage = Schema.Struct({
  messageId: text,
  from: text,
  to: texts,
  cc: Schema.optional(texts),
  subject: text,
  body: text,
  sentAtMs: number,
})
export interface MailThreadMessage extends Schema.Schema.Type<typeof MailThreadMessage> {}

export const MailThread = Schema.Struct({
  threadId: text,
  subject: text,
  participants: texts,
  messages: Schema.Array(MailThreadMessage),
  updatedAtMs: number,
})
export interface MailThread extends Schema.Schema.Type<typeof MailThread> {}

/**
 * These are states, not decisions: `approve_send` has its counterpart in `approved_sent`, while
 * `edit` has none of its own.
 */
export const MailDraftStatus = Schema.Literals(['pending_approval', 'approved_sent', 'snoozed', 'archived', 'rejected'])
export type MailDraftStatus = typeof MailDraftStatus.Type

/**
 * `snoozedUntilMs` and `sentAtMs` may each be missing, null or a number. A test for null alone
 * would overlook the missing key.
 */
export const MailDraft = Schema.Struct({
  draftId: text,
  accountId: text,
  connectionId: text,
  /** One text, unlike a message's; so is `cc`. */
  to: text,
  cc: Schema.optional(text),
  subject: text,
  body: text,
  inReplyToThreadId: Schema.optional(text),
  priority: MailPriority,
  status: MailDraftStatus,
  /** The token itself comes with the person's decision. */
  approvalTokenHash: text,
  snoozedUntilMs: Schema.optional(Schema.NullOr(number)),
  createdAtMs: number,
  sentAtMs: Schema.optional(Schema.NullOr(number)),
})
export interface MailDraft extends Schema.Schema.Type<typeof MailDraft> {}

export const MailDraftList = Schema.Struct({ drafts: Schema.Array(MailDraft), checkedAtMs: number })
export interface MailDraftList extends Schema.Schema.Type<typeof MailDraftList> {}

export type MailDraftDecision = 'approve_send' | 'edit' | 'snooze' | 'archive' | 'reject'

/**
 * Only `decision` is required. The type doesn't tie the other fields to it, so the compiler
 * accepts a `snooze` without a time or an `edit` without a body.
 */
export interface MailDraftDecisionInput {
  readonly decision: MailDraftDecision
  readonly body?: string
  readonly approvalToken?: string
  readonly snoozedUntilMs?: number
}

/**
 * Every field is optional, so an empty object is a valid request.
 */
export interface MailTriageRequest {
  readonly vipSenders?: readonly string[]
  readonly priorityKeywords?: readonly string[]
  readonly maxMessages?: number
  readonly conversationId?: string
  readonly includeActionableDrafts?: boolean
}

/**
 * `message` may bring a `priority` of its own; the one beside it is the outcome of the sorting.
 * `filteredAsSlop` is separate from both, so a filtered message still has a priority and a reason.
 */
export const TriagedMessage = Schema.Struct({
  message: MailMessage,
  priority: MailPriority,
  filteredAsSlop: Schema.Boolean,
  reason: text,
  /** The reply that was prepared. */
  draftId: Schema.optional(text),
})
export interface TriagedMessage extends Schema.Schema.Type<typeof TriagedMessage> {}

/** What became of the notice that tells the person's phones of a draft. */
export const PushDispatch = Schema.Struct({
  draftId: text,
  action: Schema.Literals(['queued', 'coalesced', 'deduped', 'no_devices', 'skipped']),
  dispatchId: Schema.NullOr(text),
})
export interface PushDispatch extends Schema.Schema.Type<typeof PushDispatch> {}

/**
 * The counts are sent along with the lists. The schema checks that they are numbers, not that they
 * agree with the lists.
 */
export const MailTriageResult = Schema.Struct({
  scannedCount: number,
  filteredSlopCount: number,
  vipCount: number,
  actionableCount: number,
  fyiCount: number,
  triagedMessages: Schema.Array(TriagedMessage),
  drafts: Schema.Array(MailDraft),
  pushDispatches: Schema.Array(PushDispatch),
})
export interface MailTriageResult extends Schema.Schema.Type<typeof MailTriageResult> {}
