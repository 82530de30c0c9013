/*
 * Declares the storage and call shapes for files, skills, batches, user profiles, deployments and
 * webhook endpoints, without any behaviour. Each table pairs its fields with its indexes. Result
 * shapes are derived from those tables, and so are many argument shapes, so a changed column
 * reaches the calls built on it. `group` binds the tables and the function signatures under one
 * name. Who acts and at what time are passed in as arguments by the caller.
 */
import { docOf, group, internalMutation, internalQuery, table } from './define.ts'
import { either, flag, list, maybe, number, oneOf, only, orNull, record, text, texts, without } from './fields.ts'
import { metadata, owner } from './owner.ts'

/**
 * What programs get from the cloud with a key: files, skills, batches of requests, profiles of their own users, agents
 * that run at set times, and calls to addresses of theirs.
 */

const SkillOwnerScope = oneOf('vantrel account team project')
/**
 * Carries the same two field names as `owner`, but its scope admits one value more than
 * `OwnerScope`. Spreading `owner` into the skills table instead would refuse skills held under
 * that extra scope.
 */
const SkillOwner = { ownerScope: SkillOwnerScope, ...text('ownerId') }
/**
 * The five values pair with the five counters of a batch, `processingCount` to `expiredCount`. A
 * status added here would have no counter there until one is declared too.
 */
const BatchItemStatus = oneOf('processing succeeded errored canceled expired')
/**
 * Used under two names: a deployment has `triggerKind`, its run has `triggerType`. A value added
 * here becomes valid in both tables at once.
 */
const TriggerKind = oneOf('schedule webhook manual')
/**
 * One set of seven values, written as two lists joined by `either`. A run holds it as an optional
 * field next to the required `hasError`, so a run without an error has nothing to fill in here.
 */
const DeploymentRunErrorType = either(
  oneOf('environment_archived agent_archived vault_not_found computer_not_granted session_rate_limited'),
  oneOf('insufficient_balance service_unavailable'),
)

const WorkspaceFileKind = oneOf('upload generated export')
const BatchWireFormat = oneOf('messages responses')
/**
 * Describes the batch as a whole, so it has no succeeded or errored value: those belong to single
 * items and show up here only as counts. A batch whose items partly failed can still be `ended`.
 */
const BatchStatus = oneOf('in_progress canceling ended canceled')
/**
 * Leads the `by_status_nextRun` index, so the active deployments can be read in order of
 * `nextRunMs` without passing over paused or archived ones. It also closes `by_agentId`, to find
 * an agent's deployments by status.
 */
const DeploymentStatus = oneOf('active paused archived')
/**
 * Optional on a run, like `subjectKey`. Neither is an argument of `recordDeploymentRunInternal`,
 * so a caller can't set a place in the pool through that call.
 */
const PoolPosition = oneOf('running queued')
const WebhookEndpointStatus = oneOf('active disabled')

/**
 * Index strings name fields in order, and each name must match a field of the same table. Fields
 * to match come first and the one to sort by last: `by_batch_status` is `batchId status
 * itemIndex`, which gives one batch's items of one status in their order. `ownerId` is indexed
 * only behind `ownerScope`, so a lookup by owner needs both. Fields ending in `Json` are plain
 * text here, and the schema checks nothing inside them.
 */
const tables = {
  workspaceFiles: table(
    {
      ...text('fileId'),
      ...owner,
      ...maybe(text('projectId teamId scopeSessionId')),
      kind: WorkspaceFileKind,
      ...text('filename mimeType'),
      ...number('sizeBytes'),
      ...text('sha256'),
      ...maybe({ ...text('storageId extractedText'), ...number('tokenCount'), ...text('cmkKeyId') }),
      ...text('createdByAccountId'),
      ...number('createdMs'),
      ...maybe(number('deletedMs')),
    },
    {
      by_fileId: 'fileId',
      by_owner_created: 'ownerScope ownerId createdMs',
      by_scopeSession: 'scopeSessionId createdMs',
      by_project: 'projectId createdMs',
      by_owner_sha256: 'ownerScope ownerId sha256',
    },
  ),
  skills: table(
    {
      ...text('skillId'),
      ...SkillOwner,
      ...maybe(text('projectId teamId')),
      ...text('name displayTitle description latestVersion'),
      ...maybe(text('category')),
      ...texts('tags'),
      ...flag('withdrawn'),
      ...metadata,
      ...text('createdByAccountId'),
      ...number('createdMs updatedMs'),
    },
    {
      by_skillId: 'skillId',
      by_owner_name: 'ownerScope ownerId name',
      by_owner_updated: 'ownerScope ownerId updatedMs',
      by_project: 'projectId updatedMs',
      by_team: 'teamId updatedMs',
    },
  ),
  skillVersions: table(
    {
      ...text('skillVersionId skillId version skillMd filesManifestJson'),
      ...texts('allowedOperations'),
      ...maybe(text('hooksJson')),
      ...text('sha256'),
      ...number('sizeBytes'),
      ...text('createdByAccountId'),
      ...number('createdMs'),
    },
    { by_skillVersionId: 'skillVersionId', by_skill_version: 'skillId version' },
  ),
  inferenceBatches: table(
    {
      ...text('batchId'),
      wireFormat: BatchWireFormat,
      ...text('accountId'),
      ...maybe(text('teamId projectId idempotencyKey')),
      status: BatchStatus,
      ...number('processingCount succeededCount erroredCount canceledCount expiredCount createdMs expiresMs'),
      ...maybe(number('cancelInitiatedMs endedMs')),
      ...number('updatedMs'),
    },
    {
      by_batchId: 'batchId',
      by_account_created: 'accountId createdMs',
      by_account_status: 'accountId status createdMs',
      by_account_idempotency: 'accountId idempotencyKey',
      by_status_expires: 'status expiresMs',
    },
  ),
  inferenceBatchItems: table(
    {
      ...text('batchId customId'),
      ...number('itemIndex'),
      status: BatchItemStatus,
      ...text('paramsJson'),
      ...maybe({ ...text('responseId resultJson errorJson'), ...number('costUsdMicros') }),
      ...number('updatedMs'),
    },
    {
      by_batch_customId: 'batchId customId',
      by_batch_index: 'batchId itemIndex',
      by_batch_status: 'batchId status itemIndex',
    },
  ),
  userProfiles: table(
    {
      ...text('profileId'),
      ...owner,
      ...maybe(text('externalUserId displayName')),
      ...text('traitsJson preferencesJson'),
      ...maybe(text('memoryStoreId')),
      ...metadata,
      ...number('createdMs updatedMs'),
    },
    {
      by_profileId: 'profileId',
      by_owner_updated: 'ownerScope ownerId updatedMs',
      by_owner_externalUser: 'ownerScope ownerId externalUserId',
    },
  ),
  /** An agent that starts at set times, when an address is called, or by hand. */
  deployments: table(
    {
      ...text('deploymentId'),
      ...owner,
      ...maybe(text('projectId teamId')),
      ...text('name agentId'),
      ...maybe({ ...number('agentVersion'), ...text('agentOverridesJson') }),
      ...text('environmentId'),
      ...texts('vaultIds memoryStoreIds'),
      ...text('resourcesJson initialEventsJson'),
      triggerKind: TriggerKind,
      ...maybe({
        ...text('cronExpression timezone concurrencyPoolKey'),
        ...number('maxConcurrentRuns budgetUsdMicros'),
      }),
      status: DeploymentStatus,
      ...maybe({ ...text('pausedReasonJson'), ...number('nextRunMs') }),
      ...metadata,
      ...text('createdByAccountId'),
      ...number('createdMs updatedMs'),
      ...maybe(number('archivedMs')),
    },
    {
      by_deploymentId: 'deploymentId',
      by_owner_updated: 'ownerScope ownerId updatedMs',
      by_project: 'projectId updatedMs',
      by_agentId: 'agentId status',
      by_status_nextRun: 'status nextRunMs',
    },
  ),
  deploymentRuns: table(
    {
      ...text('deploymentRunId deploymentId'),
      ...owner,
      ...maybe(text('projectId')),
      triggerType: TriggerKind,
      ...maybe({
        ...number('scheduledAtMs'),
        ...text('subjectKey'),
        poolPosition: PoolPosition,
        ...text('sessionId'),
      }),
      ...text('agentSnapshotJson'),
      ...flag('hasError'),
      ...maybe({ errorType: DeploymentRunErrorType, ...text('errorMessage') }),
      ...number('createdMs'),
      ...maybe(number('endedMs')),
    },
    {
      by_deploymentRunId: 'deploymentRunId',
      by_deployment_created: 'deploymentId createdMs',
      by_deployment_error: 'deploymentId hasError createdMs',
      by_owner_created: 'ownerScope ownerId createdMs',
      by_subjectKey: 'ownerScope ownerId subjectKey createdMs',
    },
  ),
  webhookEndpoints: table(
    {
      ...text('webhookEndpointId'),
      ...owner,
      ...maybe(text('projectId teamId')),
      ...text('url'),
      ...texts('eventTypes'),
      ...text('secretEnc secretDigest keyVersion'),
      status: WebhookEndpointStatus,
      ...maybe(text('disabledReason')),
      ...text('createdByAccountId'),
      ...number('createdMs updatedMs'),
    },
    {
      by_webhookEndpointId: 'webhookEndpointId',
      by_owner_status: 'ownerScope ownerId status updatedMs',
      by_project: 'projectId updatedMs',
    },
  ),
}
/**
 * `deletedMs` is optional in this shape, and `deleteWorkspaceFileInternal` takes that time and
 * answers with the file. Readers of a file must therefore expect a deletion time on it.
 */
const WorkspaceFile = docOf(tables.workspaceFiles)
/**
 * Holds what is shared by the versions of a skill and names the newest in `latestVersion`. The
 * text itself, `skillMd`, is in `SkillVersion`, which is why the upsert answers with both.
 */
const Skill = docOf(tables.skills)
const SkillVersion = docOf(tables.skillVersions)
/**
 * Holds the counters but not the items, so its size doesn't grow with the batch. The items are
 * read separately through `listInferenceBatchItemsInternal`.
 */
const Batch = docOf(tables.inferenceBatches)
const UserProfile = docOf(tables.userProfiles)
/**
 * Wider than what `recordDeploymentRunInternal` accepts: `hasError`, `subjectKey` and
 * `poolPosition` appear in the result but not among the arguments.
 */
const DeploymentRun = docOf(tables.deploymentRuns)
/**
 * Leaves out `secretEnc`, so upserting and listing endpoints don't hand it back, while
 * `secretDigest` and `keyVersion` stay. Only `getWebhookEndpointSecretInternal` answers with the
 * whole row. Another column that must not be listed has to be named here, since `without` lets new
 * fields through.
 */
const WebhookEndpoint = record(without(tables.webhookEndpoints.fields, 'secretEnc'))

/**
 * Stands in for the creator and time columns that the upserts remove from their arguments. User
 * profiles take `nowMs` alone, as their table has no `createdByAccountId`.
 */
const byActor = { ...text('actorAccountId'), ...number('nowMs') }
/**
 * The table also requires `itemIndex` and `status`, which a caller doesn't send. `customId` is the
 * caller's own handle: settling an item names it by `batchId` and `customId`, never by its index.
 */
const InferenceBatchItemInput = record(text('customId paramsJson'))

/**
 * Arguments made with `without` accept a new column at once, while the batch call uses `only` and
 * ignores one until it is named. The deployment upsert drops `concurrencyPoolKey` and
 * `maxConcurrentRuns` but still takes `budgetUsdMicros`. The skill upsert is written out by hand
 * because it mixes two tables: it takes `version` where the skill row has `latestVersion`, and it
 * doesn't take `withdrawn`. Settling an item answers with the batch, so the caller sees the
 * counters, or with null.
 */
export const platformApi = group('platformApi', {
  tables,
  functions: {
    upsertWorkspaceFileInternal: internalMutation(
      { ...without(tables.workspaceFiles.fields, 'createdByAccountId createdMs deletedMs'), ...byActor },
      WorkspaceFile,
    ),
    getWorkspaceFileInternal: internalQuery(text('fileId'), orNull(WorkspaceFile)),
    listWorkspaceFilesInternal: internalQuery({ ...owner, ...maybe(text('scopeSessionId')) }, list(WorkspaceFile)),
    deleteWorkspaceFileInternal: internalMutation({ ...text('fileId'), ...number('deletedMs') }, orNull(WorkspaceFile)),
    upsertSkillWithVersionInternal: internalMutation(
      {
        ...text('skillId skillVersionId'),
        ...SkillOwner,
        ...maybe(text('projectId teamId')),
        ...text('name displayTitle description version'),
        ...maybe(text('category')),
        ...texts('tags'),
        ...text('skillMd filesManifestJson'),
        ...texts('allowedOperations'),
        ...maybe(text('hooksJson')),
        ...text('sha256'),
        ...number('sizeBytes'),
        ...metadata,
        ...byActor,
      },
      record({ skill: Skill, skillVersion: SkillVersion }),
    ),
    listSkillsByOwnerInternal: internalQuery(SkillOwner, list(Skill)),
    listSkillVersionsInternal: internalQuery(text('skillId'), list(SkillVersion)),
    createInferenceBatchInternal: internalMutation(
      {
        ...only(tables.inferenceBatches.fields, 'batchId wireFormat accountId teamId projectId idempotencyKey'),
        items: list(InferenceBatchItemInput),
        ...number('createdMs expiresMs'),
      },
      Batch,
    ),
    settleInferenceBatchItemInternal: internalMutation(
      {
        ...text('batchId customId'),
        status: BatchItemStatus,
        ...maybe({ ...text('responseId resultJson errorJson'), ...number('costUsdMicros') }),
        ...number('nowMs'),
      },
      orNull(Batch),
    ),
    getInferenceBatchInternal: internalQuery(text('batchId'), orNull(Batch)),
    listInferenceBatchItemsInternal: internalQuery(text('batchId'), list(docOf(tables.inferenceBatchItems))),
    upsertUserProfileInternal: internalMutation(
      { ...without(tables.userProfiles.fields, 'createdMs updatedMs'), ...number('nowMs') },
      UserProfile,
    ),
    getUserProfileInternal: internalQuery(text('profileId'), orNull(UserProfile)),
    upsertDeploymentInternal: internalMutation(
      {
        ...without(
          tables.deployments.fields,
          'concurrencyPoolKey maxConcurrentRuns createdByAccountId createdMs updatedMs archivedMs',
        ),
        ...byActor,
      },
      docOf(tables.deployments),
    ),
    recordDeploymentRunInternal: internalMutation(
      without(tables.deploymentRuns.fields, 'subjectKey poolPosition hasError'),
      DeploymentRun,
    ),
    listDeploymentRunsInternal: internalQuery(
      { ...text('deploymentId'), ...maybe(flag('hasErrorOnly')) },
      list(DeploymentRun),
    ),
    upsertWebhookEndpointInternal: internalMutation(
      { ...without(tables.webhookEndpoints.fields, 'createdByAccountId createdMs updatedMs'), ...byActor },
      WebhookEndpoint,
    ),
    listWebhookEndpointsMetadataInternal: internalQuery(owner, list(WebhookEndpoint)),
    getWebhookEndpointSecretInternal: internalQuery(text('webhookEndpointId'), orNull(docOf(tables.webhookEndpoints))),
  },
})
