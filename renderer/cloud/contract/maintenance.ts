import { group, internalMutation } from './define.ts'
import { flag, list, maybe, number, record, text } from './fields.ts'

/** How the backend tidies up, some rows at a time. */

const batch = maybe(number('retentionMs batchSize'))
const Cleaned = record({ ...number('deletedCount'), ...flag('hasMore') })
const idRewrites = list(record(text('oldId newId label')))

export const maintenance = group('maintenance', {
  tables: {},
  functions: {
    cleanupExpiredSyncOperations: internalMutation(batch, Cleaned),
    cleanupStaleRevokedSessions: internalMutation(batch, Cleaned),
    cleanupOrphanedStreamDeltas: internalMutation(batch, Cleaned),
    migrateUserFacingIdsToUuids: internalMutation(
      maybe(flag('dryRun')),
      record({
        ...flag('dryRun'),
        ...number('teamsMigrated teamMembersUpdated teamInvitationsMigrated environmentsMigrated projectsMigrated'),
        ...number('conversationsMigrated turnsUpdated turnEventsUpdated streamDeltasUpdated pullRequestsMigrated'),
        ...number('libraryItemsMigrated routinesMigrated routineRunsMigrated connectorsMigrated'),
        ...number('projectActivityUpdated memoryFactsUpdated memoryEventsUpdated'),
        teamRewrites: idRewrites,
        projectRewrites: idRewrites,
        conversationRewrites: idRewrites,
      }),
    ),
    cleanupEmptyDraftConversations: internalMutation(maybe({ ...flag('dryRun'), ...number('minAgeMs') }), Cleaned),
    cleanupExpiredWebhookState: internalMutation(
      maybe(number('prRetentionMs batchSize')),
      record({ ...number('deletedCount deletedDeliveries deletedIterations'), ...flag('hasMore') }),
    ),
    cleanupExpiredMcpCredentials: internalMutation(maybe(number('nowMs batchSize')), Cleaned),
  },
})
