/*
 * Describes storage and calls for agent traces: a table of finished traces with their counts and
 * search text, and a table of uploads in progress. A large trace starts an upload, sends its
 * chunks, is read back with them, is saved by the upsert, and then has its upload cleaned up. A
 * trace can also be saved directly, with its content in the row or in a stored file. Clients can
 * only list and read; the writing is internal.
 */
import { Schema } from 'effect'
import { docOf, group, internalMutation, internalQuery, query, refusal, table } from './define.ts'
import { either, flag, list, maybe, number, oneOf, orNull, record, storedFile, text, texts, without } from './fields.ts'
import { ConversationAccess } from './thread-settings.ts'

/** What agents did, step by step, in the ATIF format: uploaded whole, or piece by piece. */

const TraceSourceHarness = oneOf('antigravity claude codex vantrel engine custom')
/**
 * Kept as a one-field object so that it can be spread like the other groups, both as a required
 * field and inside an optional part.
 */
const sourceHarness = { sourceHarness: TraceSourceHarness }
/**
 * Required as a group here and made optional where it is spread, so a trace can exist without a
 * team.
 */
const access = { ...text('teamId'), access: ConversationAccess, ...texts('memberAccountIds') }
const TraceState = oneOf('ended interrupted')

/**
 * The trace content may be in `rawAtif` or in the file behind `blobStorageId`; both are optional,
 * so readers must handle either. `by_account_digest` finds a trace by its content within one
 * account, while `by_trace_id` has no account in it, so whoever uses it must check access
 * separately. Indexes ending in `uploadedMs` give the traces of one account, source or team in
 * time order, and `by_expires` finds uploads past their time.
 */
const tables = {
  atifTraces: table(
    {
      ...text('traceId accountId'),
      ...maybe(access),
      ...text('schemaVersion trajectoryId externalSessionId'),
      ...sourceHarness,
      ...text('title project'),
      ...maybe(text('cwd gitBranch')),
      ...text('agentName'),
      ...texts('modelNames toolNames tags'),
      state: TraceState,
      ...number('stepCount turnCount toolCallCount failedToolCallCount'),
      ...number('promptTokens completionTokens cachedTokens costUsdMicros byteLength'),
      ...text('artifactSha256 stepsDigest'),
      ...maybe(text('startedAt endedAt')),
      ...text('searchText'),
      ...maybe({ ...text('rawAtif'), ...storedFile('blobStorageId') }),
      ...number('uploadedMs updatedMs'),
    },
    {
      by_account_trace_id: 'accountId traceId',
      by_account_digest: 'accountId artifactSha256',
      by_account_uploaded: 'accountId uploadedMs',
      by_account_source_uploaded: 'accountId sourceHarness uploadedMs',
      by_account_external: 'accountId sourceHarness externalSessionId',
      by_trace_id: 'traceId',
      by_team_uploaded: 'teamId uploadedMs',
    },
  ),
  atifTraceUploads: table(
    {
      ...text('uploadId accountId'),
      ...maybe({ ...access, ...sourceHarness, ...text('externalSessionId project title') }),
      ...texts('tags'),
      ...number('totalChunks totalBytes'),
      ...text('expectedSha256'),
      ...number('createdMs expiresMs'),
    },
    { by_account_upload_id: 'accountId uploadId', by_expires: 'expiresMs' },
  ),
}
const Trace = docOf(tables.atifTraces)
const Upload = docOf(tables.atifTraceUploads)
/**
 * Used both for sending a piece and for reading it back, so the index, digest and length survive
 * the trip and the pieces can be ordered and checked.
 */
const chunk = { ...number('chunkIndex'), ...text('sha256 data'), ...number('byteLength') }

const TraceError = either(
  refusal('TraceNotFoundError', text('traceId')),
  refusal('TraceUploadNotFoundError', text('uploadId')),
  refusal('InvalidTraceInputError', text('code reason')),
)

/**
 * `created` tells a new trace from one that was already there and got updated; the full row comes
 * back in both cases.
 */
const TraceUpsertResult = record({ ...flag('created'), doc: Trace })
/**
 * Repeats the digest beside the trace id, so a caller can pair an answer with its question without
 * counting on list positions.
 */
const TraceDigestMatch = record(text('artifactSha256 traceId'))
const TraceUploadChunk = record(chunk)
/**
 * The upload row has only the totals, so the pieces come beside it. Comparing `chunks` with
 * `totalChunks` shows whether the upload is complete.
 */
const TraceChunkUpload = record({ upload: Upload, chunks: list(TraceUploadChunk) })

/**
 * The inputs are the table fields minus what the server fills in, so `uploadedMs`, `createdMs` and
 * `expiresMs` cannot be sent; `nowMs` can stand in for the clock. Uploaders can ask
 * `checkDigestsInternal` first and skip what is already held. Cleanup belongs after the chunks
 * have been read and the trace saved, because a later retry would have to send them again. Both
 * lookups by id give null when nothing matches.
 */
export const traces = group('traces', {
  tables,
  functions: {
    listTraces: query(maybe({ ...sourceHarness, ...text('teamId'), ...number('limit') }), list(Trace)),
    getTrace: query(text('traceId'), orNull(Trace)),
    upsertTraceInternal: internalMutation(
      {
        ...text('accountId'),
        ...without(tables.atifTraces.fields, 'accountId uploadedMs updatedMs'),
        ...maybe(number('nowMs')),
      },
      TraceUpsertResult,
      TraceError,
    ),
    checkDigestsInternal: internalQuery({ ...text('accountId'), ...texts('digests') }, list(TraceDigestMatch)),
    listTracesInternal: internalQuery(
      { ...text('accountId'), ...maybe({ ...text('teamId'), ...sourceHarness, ...number('limit') }) },
      list(Trace),
    ),
    getTraceInternal: internalQuery(text('accountId traceId'), orNull(Trace)),
    deleteTraceInternal: internalMutation(text('accountId traceId'), record(flag('deleted'))),
    generateTraceUploadUrlInternal: internalMutation(text('accountId'), Schema.String),
    getTraceBlobUrlInternal: internalQuery({ ...text('accountId'), ...storedFile('storageId') }, orNull(Schema.String)),
    startChunkUploadInternal: internalMutation(
      {
        ...text('accountId'),
        ...without(tables.atifTraceUploads.fields, 'accountId createdMs expiresMs'),
        ...maybe(number('nowMs')),
      },
      Upload,
      TraceError,
    ),
    putUploadChunkInternal: internalMutation(
      { ...text('accountId uploadId'), ...chunk, ...maybe(number('nowMs')) },
      record({ ok: Schema.Literal(true), ...number('chunkIndex') }),
      TraceError,
    ),
    getChunkUploadInternal: internalQuery(text('accountId uploadId'), orNull(TraceChunkUpload)),
    cleanupChunkUploadInternal: internalMutation(text('accountId uploadId'), Schema.Null),
  },
})
