/*
 * Declares the tables and internal functions for versioned agents and for the sessions that run
 * them. An agent row holds a definition and its version number, while `agentVersions` keeps a row
 * per version; threads, events and resources hang on a session by `sessionId`. A session is
 * created together with its primary thread, and events are appended afterwards in calls that can
 * also move its status and usage. The field sets `definition` and `event` are spread into tables
 * and arguments alike, so one edit changes both storage and input.
 */
import { docOf, group, internalMutation, internalQuery, refusal, table } from './define.ts'
import { flag, list, maybe, number, oneOf, orNull, record, text, texts, without } from './fields.ts'
import { metadata, owner } from './owner.ts'

/** Agents as people have defined them, with every version, and the sessions in which they run in the cloud. */

const ManagedSessionStatus = oneOf('idle running rescheduled requires_action terminated')
/**
 * Why a run stopped, kept beside the status. `requires_action` is a value of both this list and
 * the session status, so the two fields have to be read separately.
 */
const StopReasonType = oneOf('end_turn requires_action retries_exhausted budget_reached')

/**
 * All six numbers are required wherever this is used, also in `usagePatch`. A patch of
 * `outputTokens: 120` alone doesn't fit the schema; the other five have to be sent too, as 0 if
 * there is nothing to report. Cost is in millionths of a dollar, so 2500000 is 2.50 dollars.
 */
const ManagedUsage = record(
  number('inputTokens outputTokens cacheCreationInputTokens cacheReadInputTokens activeDurationMs costUsdMicros'),
)

/** What makes an agent the one it is. */
const definition = {
  ...text('model'),
  ...maybe(text('effort inferenceGeo system')),
  ...text('toolsJson skillsJson mcpServersJson'),
  ...maybe(text('multiagentJson autonomyJson')),
}

/**
 * Optional on an event, so a reader has to handle an event without a verdict as well as the three
 * values.
 */
const PermissionVerdict = oneOf('allow ask deny')

/** An event of a session. Its kinds are the backend's own. */
const event = {
  ...text('eventType payloadJson'),
  ...maybe({ evaluatedPermission: PermissionVerdict, ...text('evaluationReasonCode interactionId') }),
  ...flag('isSettleEvent'),
  ...number('processedAtMs'),
}

/**
 * An agent has both this status and an optional `archivedMs`, and the schema doesn't tie them
 * together. Code that archives has to keep the two in step.
 */
const AgentStatus = oneOf('active archived')
/**
 * Close to the session status but not the same list: a thread is `rescheduling` where a session is
 * `rescheduled`, and a thread has no `requires_action`. A value can't simply be copied from one to
 * the other.
 */
const ManagedThreadStatus = oneOf('running idle rescheduling terminated')
const ManagedThreadRole = oneOf('primary subagent advisor workflow')
const SessionResourceKind = oneOf('file github_repository memory_store connector_mount')
const ResourceAccessMode = oneOf('read_only read_write')

/**
 * The owner indexes name `ownerScope` and `ownerId`, which come in through the `owner` spread and
 * not from fields written here. In an index the last field gives the order within the ones before
 * it: `by_owner_updated` reads the agents of one owner by time of change. Events have one `seq`,
 * indexed by session and by thread, so the same row can be read in order along either path.
 */
const tables = {
  agents: table(
    {
      ...text('agentId'),
      ...owner,
      ...maybe(text('projectId teamId')),
      ...text('name'),
      ...maybe(text('description')),
      ...number('version'),
      ...definition,
      ...maybe({ ...text('forkedFromAgentId'), ...number('forkedFromVersion') }),
      ...metadata,
      status: AgentStatus,
      ...text('createdByAccountId'),
      ...number('createdMs updatedMs'),
      ...maybe(number('archivedMs')),
    },
    {
      by_agentId: 'agentId',
      by_owner_updated: 'ownerScope ownerId updatedMs',
      by_owner_name: 'ownerScope ownerId name',
      by_project: 'projectId updatedMs',
      by_team: 'teamId updatedMs',
    },
  ),
  agentVersions: table(
    {
      ...text('agentVersionId agentId'),
      ...number('version'),
      ...text('name'),
      ...maybe(text('description')),
      ...definition,
      ...metadata,
      ...text('createdByAccountId'),
      ...number('createdMs'),
    },
    { by_agentVersionId: 'agentVersionId', by_agent_version: 'agentId version' },
  ),
  managedSessions: table(
    {
      ...text('sessionId'),
      ...owner,
      ...maybe({
        ...text('projectId teamId title agentId'),
        ...number('agentVersion'),
        ...text('agentOverridesJson environmentId desktopHostId'),
      }),
      ...texts('vaultIds memoryStoreIds'),
      ...text('primaryThreadId'),
      status: ManagedSessionStatus,
      ...maybe({ stopReasonType: StopReasonType }),
      ...texts('stopReasonEventIds'),
      ...maybe(number('budgetUsdMicros')),
      ...flag('budgetCleared'),
      usage: ManagedUsage,
      ...maybe(text('outcomeSpecJson deploymentRunId')),
      ...number('lastEventSeq'),
      ...metadata,
      ...text('createdByAccountId'),
      ...number('createdMs updatedMs'),
      ...maybe(number('archivedMs terminatedMs')),
    },
    {
      by_sessionId: 'sessionId',
      by_owner_updated: 'ownerScope ownerId updatedMs',
      by_owner_status: 'ownerScope ownerId status updatedMs',
      by_project: 'projectId updatedMs',
      by_team: 'teamId updatedMs',
      by_agentId: 'agentId createdMs',
      by_environmentId: 'environmentId status',
    },
  ),
  managedSessionThreads: table(
    {
      ...text('threadId sessionId'),
      ...maybe(text('parentThreadId workflowRunId')),
      role: ManagedThreadRole,
      status: ManagedThreadStatus,
      ...maybe({ stopReasonType: StopReasonType }),
      ...text('agentSnapshotJson'),
      usage: ManagedUsage,
      ...number('lastEventSeq createdMs updatedMs'),
      ...maybe(number('archivedMs')),
    },
    {
      by_threadId: 'threadId',
      by_session_created: 'sessionId createdMs',
      by_session_status: 'sessionId status updatedMs',
      by_parentThreadId: 'parentThreadId createdMs',
    },
  ),
  managedSessionEvents: table(
    { ...text('eventId sessionId threadId'), ...number('seq'), ...event },
    {
      by_eventId: 'eventId',
      by_session_seq: 'sessionId seq',
      by_thread_seq: 'threadId seq',
      by_session_type: 'sessionId eventType seq',
    },
  ),
  /** What a session finds in its folder. */
  managedSessionResources: table(
    {
      ...text('resourceId sessionId'),
      kind: SessionResourceKind,
      ...text('sourceRefId mountPath'),
      accessMode: ResourceAccessMode,
      ...maybe(text('repoRef')),
      ...number('createdMs updatedMs'),
    },
    { by_resourceId: 'resourceId', by_session: 'sessionId createdMs' },
  ),
}
/**
 * These row schemas are derived from the tables and serve as the results of the functions below,
 * so storage and answers can't drift apart.
 */
const Agent = docOf(tables.agents)
const AgentVersion = docOf(tables.agentVersions)
const Session = docOf(tables.managedSessions)
const Thread = docOf(tables.managedSessionThreads)
const SessionEvent = docOf(tables.managedSessionEvents)
const Resource = docOf(tables.managedSessionResources)

/**
 * Shared by the agent upsert and the appending of events, which is why its codes cover both agents
 * and sessions. `currentVersion` is optional since it means nothing for a session that wasn't
 * found. It gives a caller that sent `expectedVersion` 3 the chance to learn that the stored
 * version is 4 and to start again from there.
 */
const ManagedAgentConflictError = refusal('ManagedAgentConflictError', {
  code: oneOf('version_conflict agent_archived session_not_found'),
  ...maybe(number('currentVersion')),
})

/**
 * The caller names the event with `eventId` but can't send a `seq`, so the order is given out on
 * the backend. `threadId` may be missing here although a stored event requires one, so the handler
 * has to find a thread for it.
 */
const ManagedSessionEventInput = record({ ...text('eventId'), ...maybe(text('threadId')), ...event })

/**
 * Time comes in as `nowMs`, not as `createdMs` or `updatedMs`, so a caller gives one instant and
 * the handler sets the stored times. `agentSnapshotJson` is an argument for creating a session but
 * is a field of the thread row, which is one reason why session and primary thread are made and
 * returned together. The upserts of threads and resources take their arguments from the table less
 * a few names; a new required column therefore becomes a required argument, and a misspelt name
 * fails the type check. `archivedMs` is among the names left out, so a thread can't be archived
 * through its upsert.
 */
export const managedAgents = group('managedAgents', {
  tables,
  functions: {
    upsertAgentInternal: internalMutation(
      {
        ...text('agentId agentVersionId'),
        ...owner,
        ...maybe({ ...text('projectId teamId'), ...number('expectedVersion') }),
        ...text('name'),
        ...maybe(text('description')),
        ...definition,
        ...maybe({ ...text('forkedFromAgentId'), ...number('forkedFromVersion') }),
        ...metadata,
        ...text('actorAccountId'),
        ...number('nowMs'),
      },
      record({ agent: Agent, version: AgentVersion }),
      ManagedAgentConflictError,
    ),
    archiveAgentInternal: internalMutation({ ...text('agentId'), ...number('nowMs') }, orNull(Agent)),
    getAgentInternal: internalQuery(text('agentId'), orNull(Agent)),
    listAgentsByOwnerInternal: internalQuery({ ...owner, ...maybe(flag('includeArchived')) }, list(Agent)),
    listAgentVersionsInternal: internalQuery(text('agentId'), list(AgentVersion)),
    createManagedSessionInternal: internalMutation(
      {
        ...text('sessionId primaryThreadId'),
        ...owner,
        ...maybe({
          ...text('projectId teamId title agentId'),
          ...number('agentVersion'),
          ...text('agentOverridesJson'),
        }),
        ...text('agentSnapshotJson'),
        ...maybe(text('environmentId desktopHostId')),
        ...texts('vaultIds memoryStoreIds'),
        initialStatus: ManagedSessionStatus,
        ...maybe({ ...number('budgetUsdMicros'), ...text('outcomeSpecJson deploymentRunId') }),
        ...metadata,
        ...text('actorAccountId'),
        ...number('nowMs'),
      },
      record({ session: Session, primaryThread: Thread }),
    ),
    appendManagedSessionEventsInternal: internalMutation(
      {
        ...text('sessionId'),
        events: list(ManagedSessionEventInput),
        ...maybe({
          nextStatus: ManagedSessionStatus,
          stopReasonType: StopReasonType,
          ...texts('stopReasonEventIds'),
          usagePatch: ManagedUsage,
        }),
        ...number('nowMs'),
      },
      record({ session: Session, insertedEvents: list(SessionEvent) }),
      ManagedAgentConflictError,
    ),
    upsertManagedSessionThreadInternal: internalMutation(
      {
        ...without(tables.managedSessionThreads.fields, 'lastEventSeq createdMs updatedMs archivedMs'),
        ...number('nowMs'),
      },
      Thread,
    ),
    listManagedSessionEventsInternal: internalQuery(
      { ...text('sessionId'), ...maybe({ ...text('threadId'), ...number('afterSeq limit') }) },
      list(SessionEvent),
    ),
    upsertManagedSessionResourceInternal: internalMutation(
      { ...without(tables.managedSessionResources.fields, 'createdMs updatedMs'), ...number('nowMs') },
      Resource,
    ),
    listManagedSessionResourcesInternal: internalQuery(text('sessionId'), list(Resource)),
  },
})
