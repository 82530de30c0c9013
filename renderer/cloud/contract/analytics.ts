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
const Backfilled = record(flag('inserted'))
const since = { ...number('sinceMs'), ...maybe(number('limit')) }
const more = { ...number('nextSinceMs'), ...flag('hasMore') }

const { conversations: conversationTable, turns: turnTable } = conversations.tables
const { githubStatus, githubTokens } = github.tables
const { desktopHosts, desktopGrants, desktopExecs, desktopAudit } = desktop.tables

export const analytics = group('analytics', {
  tables: {},
  functions: {
    exportCompletedTurnsInternal: internalQuery(
      since,
      record({
        turns: list(
          record({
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
          }),
        ),
        ...more,
      }),
    ),
    exportDesktopAuditInternal: internalQuery(
      since,
      record({
        rows: list(
          record({
            ...text('id accountId hostId grantId execId action command cwd outcome refusalCode'),
            ...nullable(number('exitCode durationMs')),
            ...number('createdMs'),
          }),
        ),
        ...more,
      }),
    ),
    tableCountsInternal: internalQuery(
      {},
      record({
        ...number('conversations turns turnEvents environments desktopHosts desktopGrants desktopExecs desktopAudit'),
        ...number('accountBalances referralStats'),
      }),
    ),
    backfillConversationInternal: internalMutation(
      {
        ...only(conversationTable.fields, 'accountId externalId projectId title pinned archived revision'),
        ...only(conversationTable.fields, 'sourceDevice workspace lastEventSeq createdMs updatedMs'),
      },
      Backfilled,
    ),
    backfillTurnEventInternal: internalMutation(
      without(without(events.tables.turnEvents.fields, 'blobStorageId blobByteLength'), sealedNames),
      Backfilled,
    ),
    backfillTurnInternal: internalMutation(
      without(without(turnTable.fields, 'checkpointRef checkpointStorageId'), sealedNames),
      Backfilled,
    ),
    backfillEnvironmentInternal: internalMutation(
      only(
        environments.tables.environments.fields,
        'accountId envId name description image repos setupCommand isDefault updatedMs',
      ),
      Backfilled,
    ),
    backfillGitHubConnectionInternal: internalMutation(
      { ...without(githubStatus.fields, 'updatedMs'), ...without(githubTokens.fields, 'accountId') },
      Backfilled,
    ),
    backfillDesktopHostInternal: internalMutation(
      {
        ...only(desktopHosts.fields, 'accountId hostId label hostname platform arch generation epoch workspaceRoots'),
        ...only(desktopHosts.fields, 'capabilities lastSeenMs updatedMs'),
      },
      Backfilled,
    ),
    backfillDesktopGrantInternal: internalMutation(desktopGrants.fields, Backfilled),
    backfillDesktopExecInternal: internalMutation(without(desktopExecs.fields, 'stdoutStorageId'), Backfilled),
    backfillDesktopAuditInternal: internalMutation(desktopAudit.fields, Backfilled),
  },
})
