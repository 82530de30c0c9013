/*
 * Declares internal functions that export rows, count tables and bring over rows from an older
 * store. It has no tables of its own: the arguments of the backfills are cut from the tables of
 * other groups, so they change along with them. Exports go page by page from a point in time, and
 * every backfill takes one row and tells whether it was inserted.
 */
import { conversations } from './conversations.ts'
import { group, internalMutation, internalQuery } from './define.ts'
import { desktop } from './desktop.ts'
import { environments } from './environments.ts'
import { ComputeKind } from './events.ts'
import { flag, list, maybe, nullable, number, oneOf, only, record, text, without } from './fields.ts'
import { github } from './github.ts'
import { events } from './turn-events.ts'

/** What is counted and exported, and how rows of an older store are brought over. */

const sealedNames = 'encryptionTier keyEpoch ciphertextEnvelope deviceId deviceOpSeq'
const BackfillResult = record(flag('inserted'))
const since = { ...number('sinceMs'), ...maybe(number('limit')) }
/**
 * `nextSinceMs` of one page is the `sinceMs` of the next, for as long as `hasMore` is true.
 */
const more = { ...number('nextSinceMs'), ...flag('hasMore') }

const { conversations: conversationTable, turns: turnTable } = conversations.tables
const { githubStatus, githubTokens } = github.tables
const { desktopHosts, desktopGrants, desktopExecs, desktopAudit } = desktop.tables

/**
 * The status allows only turns that have ended. The three measures of speed can be null, so leave
 * such rows out of an average instead of counting them as 0.
 */
const CompletedTurnRow = record({
  ...text('turnId accountId conversationId conversationTitle'),
  ...number('ordinal'),
  status: oneOf('completed failed cancelled'),
  ...text('model'),
  compute: ComputeKind,
  ...number('costMsat'),
  ...text('workspace stopReason error'),
  ...number('inputTokens outputTokens cacheReadTokens cacheWriteTokens reasoningTokens'),
  ...nullable(number('ttftMs decodeMs toksPerSec')),
  ...number('eventCount toolCallCount createdMs updatedMs durationMs'),
})

/**
 * Only the exit code and the duration can be null; the texts, such as the refusal code, must be
 * there in every row.
 */
const DesktopAuditRow = record({
  ...text('id accountId hostId grantId execId action command cwd outcome refusalCode'),
  ...nullable(number('exitCode durationMs')),
  ...number('createdMs'),
})

const CompletedTurnExport = record({ turns: list(CompletedTurnRow), ...more })
const DesktopAuditExport = record({ rows: list(DesktopAuditRow), ...more })
const TableCounts = record({
  ...number('conversations turns turnEvents environments desktopHosts desktopGrants desktopExecs desktopAudit'),
  ...number('accountBalances referralStats'),
})

/**
 * Backfills built with `only` take just the named fields, so a new column has to be added to their
 * list. Those built with `without`, or with all fields of a table, take a new column by
 * themselves, and if it is required, older callers no longer fit. Turns and their events lose the
 * fields in `sealedNames`, and also those that point to stored files, so a row comes over without
 * either.
 */
export const analytics = group('analytics', {
  tables: {},
  functions: {
    exportCompletedTurnsInternal: internalQuery(since, CompletedTurnExport),
    exportDesktopAuditInternal: internalQuery(since, DesktopAuditExport),
    tableCountsInternal: internalQuery({}, TableCounts),
    backfillConversationInternal: internalMutation(
      {
        ...only(conversationTable.fields, 'accountId externalId projectId title pinned archived revision'),
        ...only(conversationTable.fields, 'sourceDevice workspace lastEventSeq createdMs updatedMs'),
      },
      BackfillResult,
    ),
    backfillTurnEventInternal: internalMutation(
      without(without(events.tables.turnEvents.fields, 'blobStorageId blobByteLength'), sealedNames),
      BackfillResult,
    ),
    backfillTurnInternal: internalMutation(
      without(without(turnTable.fields, 'checkpointRef checkpointStorageId'), sealedNames),
      BackfillResult,
    ),
    backfillEnvironmentInternal: internalMutation(
      only(
        environments.tables.environments.fields,
        'accountId envId name description image repos setupCommand isDefault updatedMs',
      ),
      BackfillResult,
    ),
    backfillGitHubConnectionInternal: internalMutation(
      { ...without(githubStatus.fields, 'updatedMs'), ...without(githubTokens.fields, 'accountId') },
      BackfillResult,
    ),
    backfillDesktopHostInternal: internalMutation(
      {
        ...only(desktopHosts.fields, 'accountId hostId label hostname platform arch generation epoch workspaceRoots'),
        ...only(desktopHosts.fields, 'capabilities lastSeenMs updatedMs'),
      },
      BackfillResult,
    ),
    backfillDesktopGrantInternal: internalMutation(desktopGrants.fields, BackfillResult),
    backfillDesktopExecInternal: internalMutation(without(desktopExecs.fields, 'stdoutStorageId'), BackfillResult),
    backfillDesktopAuditInternal: internalMutation(desktopAudit.fields, BackfillResult),
  },
})
