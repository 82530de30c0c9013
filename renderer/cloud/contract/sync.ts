/*
 * Describes one mutation through which a device sends a conversation change, along with the events
 * that belong to it, and one query that looks up an operation already taken. The operation key and
 * the digest stored with it tell a harmless repeat from a different request under the same key.
 * The stored `responseJson` keeps the answer that was given.
 */
import { docOf, group, mutation, query, refusal, table } from './define.ts'
import { ChatEventKind, ChatEventUsage, ComputeKind, eventDetails, sealedWrite } from './events.ts'
import { either, flag, list, maybe, nullable, number, oneOf, orNull, record, storedFile, text } from './fields.ts'

/** How devices write their conversations: each write has a key, and a repeated one changes nothing. */

const tables = {
  /** Writes that were taken, with the digest of what was asked and the answer. */
  syncOperations: table(
    { ...text('accountId operation digest responseJson'), ...number('createdMs') },
    { by_account_op: 'accountId operation', by_created: 'createdMs' },
  ),
}

/**
 * Besides the sealing fields only `kind` is demanded, since an event may carry its body as `text`
 * or as a stored file with its length. `usage` may be missing or null, and readers must accept
 * both.
 */
const SyncEvent = record({
  kind: ChatEventKind,
  ...maybe({
    ...text('text'),
    ...storedFile('blobStorageId'),
    ...number('blobByteLength'),
    ...eventDetails,
    ...nullable({ usage: ChatEventUsage }),
    ...text('stopReason'),
  }),
  ...sealedWrite,
  ...maybe(number('createdMs')),
})

/**
 * Only the operation and conversation are needed outright, so a write can change a single thing,
 * such as `pinned`, and leave the rest unsaid. The sealing fields appear here for the write and
 * again in each event for that event's own content.
 */
export const syncWrite = {
  ...text('operation conversation'),
  ...maybe({
    ...text('turn title'),
    ...flag('pinned archived'),
    compute: ComputeKind,
    ...text('model'),
    ...number('costMsat'),
    ...text('sourceDevice workspace userText output stopReason error'),
  }),
  ...sealedWrite,
  ...maybe({ events: list(SyncEvent) }),
}

export const SyncReply = record({
  ...text('schema conversation turn'),
  ...number('revision lastEventSeq'),
  /** The write was taken before. */
  ...flag('replayed'),
})

/**
 * `SyncConflictError` carries two digests because the same `operation` came with different
 * content; a retry must therefore repeat its request unchanged, and a changed request needs a new
 * key. The device and epoch refusals have a fixed `code` that clients can branch on.
 * `getOperation` gives null for a key that is not on record.
 */
export const sync = group('sync', {
  tables,
  functions: {
    applySync: mutation(
      syncWrite,
      SyncReply,
      either(
        refusal('SyncConflictError', text('operation expectedDigest actualDigest')),
        refusal('InvalidSyncRequestError', text('reason')),
        refusal('DeviceRevokedError', { code: oneOf('DEVICE_REVOKED'), ...text('deviceId reason') }),
        refusal('EpochStaleError', {
          code: oneOf('EPOCH_STALE'),
          ...number('providedEpoch minWriteEpoch currentEpoch'),
        }),
      ),
    ),
    getOperation: query(text('operation'), orNull(docOf(tables.syncOperations))),
  },
})
