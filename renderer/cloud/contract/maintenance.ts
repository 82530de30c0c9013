/*
 * Declares internal clean-up jobs and one id migration, each callable without any argument because
 * every argument is optional. The clean-ups answer with counts and `hasMore`, so a caller can
 * repeat a job until that flag is false. The migration answers with a report that has no such
 * flag.
 */
import { group, internalMutation } from './define.ts'
import { flag, list, maybe, number, record, text } from './fields.ts'

/** How the backend tidies up, some rows at a time. */

const batch = maybe(number('retentionMs batchSize'))
const CleanupResult = record({ ...number('deletedCount'), ...flag('hasMore') })
const IdRewrite = record(text('oldId newId label'))
const idRewrites = list(IdRewrite)
/**
 * Deliveries and iterations are counted apart here, next to the `deletedCount` that the other
 * clean-ups report as well.
 */
const WebhookStateCleanupResult = record({
  ...number('deletedCount deletedDeliveries deletedIterations'),
  ...flag('hasMore'),
})

/**
 * Teams, projects and conversations list each replaced id as a pair of old and new; the other
 * kinds of row are only counted. `dryRun` is required here though optional as an argument, so a
 * reader can tell which kind of run the numbers describe.
 */
const IdMigrationReport = record({
  ...flag('dryRun'),
  ...number('teamsMigrated teamMembersUpdated teamInvitationsMigrated environmentsMigrated projectsMigrated'),
  ...number('conversationsMigrated turnsUpdated turnEventsUpdated streamDeltasUpdated pullRequestsMigrated'),
  ...number('libraryItemsMigrated routinesMigrated routineRunsMigrated connectorsMigrated'),
  ...number('projectActivityUpdated memoryFactsUpdated memoryEventsUpdated'),
  teamRewrites: idRewrites,
  projectRewrites: idRewrites,
  conversationRewrites: idRewrites,
})

export const maintenance = group('maintenance', {
  tables: {},
  functions: {
    cleanupExpiredSyncOperations: internalMutation(batch, CleanupResult),
    cleanupStaleRevokedSessions: internalMutation(batch, CleanupResult),
    cleanupOrphanedStreamDeltas: internalMutation(batch, CleanupResult),
    migrateUserFacingIdsToUuids: internalMutation(maybe(flag('dryRun')), IdMigrationReport),
    cleanupEmptyDraftConversations: internalMutation(
      maybe({ ...flag('dryRun'), ...number('minAgeMs') }),
      CleanupResult,
    ),
    cleanupExpiredWebhookState: internalMutation(maybe(number('prRetentionMs batchSize')), WebhookStateCleanupResult),
    cleanupExpiredMcpCredentials: internalMutation(maybe(number('nowMs batchSize')), CleanupResult),
  },
})
