/*
 * Declares two logs: lasting events of a conversation, and small text pieces of a turn while it
 * streams. A running turn appends deltas that clients poll by number, and compaction then turns
 * them into events. Large bodies go through an upload URL, and the event keeps the id of the
 * stored file.
 */
import { Schema } from 'effect'
import { docOf, group, mutation, query, refusal, table } from './define.ts'
import { ChatEventKind, ChatEventUsage, ComputeKind, eventDetails, sealedWrite } from './events.ts'
import { either, list, maybe, nullable, number, oneOf, orNull, record, storedFile, text, without } from './fields.ts'

/** What happened in conversations, and the pieces of the turn that runs. */

const StreamDeltaKind = oneOf('text_delta thinking_delta')

/**
 * The two counters differ in scope. If a first turn took four events, the next turn's events carry
 * on after them, while its deltas start their own count. `by_turn_seq` therefore gives a turn's
 * events in the right order, but their numbers need not begin at the start.
 */
const tables = {
  /** Numbered within the conversation. */
  turnEvents: table(
    {
      ...text('accountId conversationId turnId'),
      ...number('sequence'),
      kind: ChatEventKind,
      ...text('text'),
      ...maybe({ ...storedFile('blobStorageId'), ...number('blobByteLength') }),
      ...eventDetails,
      compute: ComputeKind,
      ...text('model'),
      ...number('costMsat'),
      ...text('sourceDevice workspace'),
      ...nullable({ usage: ChatEventUsage }),
      ...text('stopReason'),
      ...sealedWrite,
      ...number('createdMs'),
    },
    { by_conv_seq: 'accountId conversationId sequence', by_turn_seq: 'accountId turnId sequence' },
  ),
  /** Numbered within the turn. */
  streamDeltas: table(
    {
      ...text('accountId conversationId turnId'),
      ...number('deltaSeq'),
      kind: StreamDeltaKind,
      ...text('text'),
      ...sealedWrite,
      ...number('createdMs'),
    },
    { by_turn_deltaSeq: 'accountId turnId deltaSeq', by_conv: 'accountId conversationId', by_created: 'createdMs' },
  ),
}
export const TurnEventDoc = docOf(tables.turnEvents)
export const StreamDeltaDoc = docOf(tables.streamDeltas)

/**
 * Names the field that was too large and gives both sizes, so the caller can tell which part to
 * shorten or upload as a file.
 */
const PayloadTooLargeError = refusal('PayloadTooLargeError', { ...text('field'), ...number('byteLength maxBytes') })
const EventConversationNotFoundError = refusal('EventConversationNotFoundError', text('conversationId'))
/**
 * Returns the rejected pair, since it is the cost in combination with where the turn ran that is
 * refused.
 */
const InvalidEventComputeCostError = refusal('InvalidEventComputeCostError', {
  compute: ComputeKind,
  ...number('costMsat'),
})

/**
 * The counts are separate because many deltas can become few events; `lastEventSeq` gives a reader
 * the point to continue from.
 */
const CompactStreamDeltasResult = record(number('compactedDeltas createdEvents lastEventSeq'))

/**
 * `appendEvent` requires the ids and the kind, and makes the other columns optional. `sequence` is
 * not accepted, so the caller learns its number from the returned row; the encryption and device
 * fields are left out as well. A reader that holds events up to 12 passes 12 as `afterSeq` and
 * next gets 13. Compaction accepts compute, model, device and workspace because events need them
 * and delta rows do not have them.
 */
export const events = group('events', {
  tables,
  functions: {
    generateUploadUrl: mutation({}, Schema.String),
    getBlobUrl: query(storedFile('storageId'), orNull(Schema.String)),
    appendEvent: mutation(
      {
        ...text('conversationId turnId'),
        kind: ChatEventKind,
        ...maybe(
          without(
            tables.turnEvents.fields,
            'accountId conversationId turnId sequence kind encryptionTier keyEpoch ciphertextEnvelope deviceId deviceOpSeq',
          ),
        ),
      },
      TurnEventDoc,
      either(PayloadTooLargeError, InvalidEventComputeCostError, EventConversationNotFoundError),
    ),
    /** In their order, and only those after `afterSeq`. */
    listEvents: query({ ...text('conversationId'), ...maybe(number('afterSeq limit')) }, list(TurnEventDoc)),
    appendStreamDelta: mutation(
      {
        ...text('conversationId turnId'),
        kind: StreamDeltaKind,
        ...text('text'),
        ...maybe(number('deltaSeq')),
        ...sealedWrite,
      },
      StreamDeltaDoc,
      PayloadTooLargeError,
    ),
    listStreamDeltas: query({ ...text('turnId'), ...maybe(number('afterDeltaSeq')) }, list(StreamDeltaDoc)),
    compactStreamDeltas: mutation(
      { ...text('conversationId turnId'), ...maybe({ compute: ComputeKind, ...text('model sourceDevice workspace') }) },
      CompactStreamDeltasResult,
      EventConversationNotFoundError,
    ),
  },
})
