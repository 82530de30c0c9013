import { Schema } from 'effect'

/** What the cloud keeps of a chat, and what it tells while a turn runs: a list of events. */

const text = Schema.String
const number = Schema.Number
const maybeText = Schema.optional(text)
const maybeNumber = Schema.optional(number)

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

export const EncryptionTier = Schema.Literals(['e2ee_pq', 'pro_cloud_cmek', 'pro_tee'])
export type EncryptionTier = typeof EncryptionTier.Type

/** In tokens. */
export const ChatEventUsage = Schema.Struct({
  input: number,
  output: number,
  cacheRead: number,
  cacheWrite: number,
  reasoning: number,
  ttftMs: maybeNumber,
  decodeMs: maybeNumber,
  costUsdMicros: maybeNumber,
})
export interface ChatEventUsage extends Schema.Schema.Type<typeof ChatEventUsage> {}

/** One event. What doesn't belong to its kind is empty, and `createdAtMs` is 0 when nobody knows the time. */
export const ChatEventV2 = Schema.Struct({
  /** `vantrel.chat.event.v2` */
  schema: maybeText,
  /** Grows over the whole conversation. */
  eventId: number,
  conversation: text,
  turn: text,
  sequence: number,
  kind: ChatEventKind,
  text,
  toolId: text,
  toolName: text,
  toolArgs: text,
  diff: text,
  failed: Schema.Boolean,
  approvalStatus: ApprovalStatus,
  ticket: maybeNumber,
  question: Schema.optional(Schema.Boolean),
  options: Schema.optional(Schema.Array(text)),
  compute: text,
  model: text,
  /** In thousandths of a satoshi. */
  costMsat: number,
  sourceDevice: text,
  workspace: text,
  usage: Schema.NullOr(ChatEventUsage),
  /** How a turn ended, but also the way that a prompt takes, the phase of a start, the exit code of a command. */
  stopReason: text,
  encryptionTier: Schema.optional(EncryptionTier),
  keyEpoch: maybeNumber,
  /** The sealed content, whose own fields are then empty. */
  ciphertextEnvelope: maybeText,
  deviceId: maybeText,
  deviceOpSeq: maybeNumber,
  createdAtMs: number,
})
export interface ChatEventV2 extends Schema.Schema.Type<typeof ChatEventV2> {}
