/*
 * Describes two stores side by side: memory stores, whose entries are written under a path and
 * leave versions behind, and context chunks, which are found by text or embedding. An entry names
 * its current version, and a version names its store, its memory and its actor. Every call is
 * internal, and the callers of memory writes supply the ids, digests and times themselves. Chunks
 * are written whole and have no versions here.
 */
import { Schema } from 'effect'
import { docOf, group, internalMutation, internalQuery, refusal, table } from './define.ts'
import { flag, list, maybe, number, oneOf, only, orNull, record, text } from './fields.ts'
import { metadata, owner } from './owner.ts'

/** What agents keep in files of their own, with every version of it, and the texts that they search. */

const ContextScope = oneOf('session user project team public')
/**
 * Kept apart from the scope, and the schema allows every pairing: a chunk of scope `project` may
 * still be `private`. Readers have to look at both.
 */
const ContextVisibility = oneOf('private team public')
const ContextSourceKind = oneOf(
  'memory_fact memory_store library_item connector_file repo_doc conversation_digest work_item',
)
const MemoryActorType = oneOf('session_actor api_actor user_actor')

/** Who wrote: an agent in a session, a program with a key, or a person. */
const actor = {
  actorType: MemoryActorType,
  ...text('actorId'),
  ...maybe(text('sessionId apiKeyId')),
}

const AuthorityTier = oneOf('approved_spec policy memory document digest')
const MemoryStoreStatus = oneOf('active archived')
/**
 * A deletion is a version as well: `deleteMemoryStoreEntryInternal` takes a `versionId` and
 * answers with a version or null.
 */
const MemoryVersionOperation = oneOf('created modified deleted')

/**
 * In a version, path, content, digest and size are optional, so that it can stand without them, as
 * after a deletion or a redaction. An entry requires them. The schema takes an `embedding` of any
 * length, but `by_embedding` is declared for 1536 dimensions, so the writer must keep to that
 * length. `by_text` filters by `sourceKind` and `by_embedding` does not, so a vector search cannot
 * narrow by the kind of source within the index.
 */
const tables = {
  memoryStores: table(
    {
      ...text('memoryStoreId'),
      ...owner,
      ...maybe(text('teamId projectId')),
      ...text('name description'),
      ...number('totalBytes memoryCount'),
      status: MemoryStoreStatus,
      ...metadata,
      ...text('createdByAccountId'),
      ...number('createdMs updatedMs'),
      ...maybe(number('archivedMs')),
    },
    {
      by_memoryStoreId: 'memoryStoreId',
      by_owner: 'ownerScope ownerId updatedMs',
      by_owner_name: 'ownerScope ownerId name',
      by_project: 'projectId updatedMs',
      by_team: 'teamId updatedMs',
    },
  ),
  memoryStoreEntries: table(
    {
      ...text('memoryId memoryStoreId'),
      ...owner,
      ...text('path content contentSha256'),
      ...number('sizeBytes'),
      ...text('currentVersionId'),
      ...number('createdMs updatedMs'),
    },
    { by_memoryId: 'memoryId', by_store_path: 'memoryStoreId path', by_store_updated: 'memoryStoreId updatedMs' },
  ),
  memoryStoreVersions: table(
    {
      ...text('versionId memoryStoreId memoryId'),
      operation: MemoryVersionOperation,
      ...maybe({ ...text('path content contentSha256'), ...number('sizeBytes') }),
      ...actor,
      ...maybe({ ...number('redactedAtMs'), ...text('redactedByActorId') }),
      ...number('createdMs'),
    },
    {
      by_versionId: 'versionId',
      by_store_created: 'memoryStoreId createdMs',
      by_memory_created: 'memoryId createdMs',
      by_store_session: 'memoryStoreId sessionId createdMs',
    },
  ),
  contextChunks: table(
    {
      ...text('chunkId'),
      scope: ContextScope,
      ...text('ownerId'),
      ...maybe(text('projectId teamId')),
      visibility: ContextVisibility,
      sourceKind: ContextSourceKind,
      ...text('sourceId'),
      ...maybe(text('sourceRevision mountId')),
      ...text('title pathOrUrl text sha256'),
      ...maybe(number('tokenCount')),
      authorityTier: AuthorityTier,
      ...maybe({ embedding: list(Schema.Number), ...text('edgesJson') }),
      ...number('updatedMs'),
    },
    {
      by_chunkId: 'chunkId',
      by_scope_owner: 'scope ownerId updatedMs',
      by_source: 'sourceKind sourceId',
      by_project: 'projectId updatedMs',
      by_team: 'teamId updatedMs',
      by_text: { search: 'text', filters: 'scope ownerId visibility projectId teamId sourceKind' },
      by_embedding: { vector: 'embedding', dimensions: 1536, filters: 'scope ownerId visibility projectId teamId' },
    },
  ),
}
const Store = docOf(tables.memoryStores)
const Entry = docOf(tables.memoryStoreEntries)
const Version = docOf(tables.memoryStoreVersions)
const Chunk = docOf(tables.contextChunks)

/**
 * `conflictingMemoryId` is optional because the refusals share one shape: a missing or archived
 * store has no other memory to name. Callers should tell the cases apart by `code`.
 */
const MemoryStorePreconditionError = refusal('MemoryStorePreconditionError', {
  code: oneOf('memory_path_conflict memory_precondition_failed memory_store_archived memory_store_not_found'),
  ...maybe(text('conflictingMemoryId')),
})

/**
 * `upsertMemoryStoreInternal` takes neither status nor `totalBytes` and `memoryCount`, so writes
 * of entries have to keep the counts right. A writer can pass `createOnly`, or in
 * `expectedContentSha256` the digest it last read, and must be ready for
 * `MemoryStorePreconditionError`. The answer holds entry and version together, so no second read
 * is needed. `searchContextChunksInternal` requires scope and owner, and its other narrowing
 * arguments match the filters of `by_text`; `listContextChunksInternal` requires nothing at all.
 */
export const contextStores = group('contextStores', {
  tables,
  functions: {
    upsertMemoryStoreInternal: internalMutation(
      {
        ...only(
          tables.memoryStores.fields,
          'memoryStoreId ownerScope ownerId teamId projectId name description metadata',
        ),
        ...text('actorAccountId'),
        ...number('nowMs'),
      },
      Store,
    ),
    archiveMemoryStoreInternal: internalMutation({ ...text('memoryStoreId'), ...number('nowMs') }, orNull(Store)),
    listMemoryStoresByOwnerInternal: internalQuery({ ...owner, ...maybe(flag('includeArchived')) }, list(Store)),
    writeMemoryStoreEntryInternal: internalMutation(
      {
        ...text('memoryStoreId memoryId versionId path content contentSha256'),
        ...number('sizeBytes'),
        ...maybe({ ...flag('createOnly'), ...text('expectedContentSha256') }),
        ...actor,
        ...number('nowMs'),
      },
      record({ entry: Entry, version: Version }),
      MemoryStorePreconditionError,
    ),
    deleteMemoryStoreEntryInternal: internalMutation(
      {
        ...text('memoryStoreId memoryId versionId'),
        ...maybe(text('expectedContentSha256')),
        ...actor,
        ...number('nowMs'),
      },
      orNull(Version),
      MemoryStorePreconditionError,
    ),
    redactMemoryVersionInternal: internalMutation(
      { ...text('versionId redactedByActorId'), ...number('nowMs') },
      orNull(Version),
    ),
    listMemoryStoreEntriesInternal: internalQuery(
      { ...text('memoryStoreId'), ...maybe(text('pathPrefix')) },
      list(Entry),
    ),
    listMemoryStoreVersionsInternal: internalQuery(
      { ...text('memoryStoreId'), ...maybe({ ...text('memoryId'), ...number('limit') }) },
      list(Version),
    ),
    upsertContextChunkInternal: internalMutation(tables.contextChunks.fields, Chunk),
    searchContextChunksInternal: internalQuery(
      {
        ...text('query'),
        scope: ContextScope,
        ...text('ownerId'),
        ...maybe({
          visibility: ContextVisibility,
          ...text('projectId teamId'),
          sourceKind: ContextSourceKind,
          ...number('limit'),
        }),
      },
      list(Chunk),
    ),
    listContextChunksInternal: internalQuery(
      maybe({ scope: ContextScope, ...text('ownerId projectId teamId'), ...number('limit') }),
      list(Chunk),
    ),
  },
})
