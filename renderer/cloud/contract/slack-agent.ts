/*
 * Declares the stored state of a Slack agent and the internal calls that maintain it. A workspace
 * row ties a team to a Slack team and holds the defaults, a binding ties a channel to a project, a
 * thread session ties a Slack thread to a session, and an activity row records one piece of work
 * with its cost. An incoming event can be followed from the Slack team to the workspace, from team
 * and channel to the binding, and from the thread key to the session.
 */
import { Schema } from 'effect'
import { docOf, group, internalMutation, internalQuery, table } from './define.ts'
import { flag, list, maybe, number, oneOf, orNull, text, without } from './fields.ts'

/** A team's agent in Slack: its workspace, the projects of its channels, a session for each thread, and what it did. */

const SlackExecutionTarget = oneOf('self_hosted_agent_tavik cloud')
/**
 * Spread into bindings, sessions and activity so that they share one key and one set of values.
 * The workspace reuses only the schema, under the name `defaultExecutionTarget`, so a new target
 * value reaches all four tables at once.
 */
const target = { executionTarget: SlackExecutionTarget }
const SlackTransportMode = oneOf('socket_and_http socket_only http_only')
/**
 * Set once for the workspace, whereas the ambient mode and invocation policy below are set for
 * each channel binding.
 */
const SlackDmPolicy = oneOf('enabled team_members_only disabled')
const SlackChannelVisibility = oneOf('public private slack_connect dm')
const SlackAmbientMode = oneOf('active mentions_only')
const SlackInvocationPolicy = oneOf('workspace_members team_members_only rbac_capability_only')
/**
 * Where one activity took place, recorded with each log row. It is separate from the channel
 * visibility on a binding, although both lists contain `dm`.
 */
const SlackSurface = oneOf('channel thread dm assistant slash_command ambient')
/**
 * `running` is the one value for work still going on. A log row is therefore upserted under its
 * `activityId`, first as `running` and later, for example, as `completed`, instead of gaining a
 * second row.
 */
const SlackActivityStatus = oneOf(
  'running completed steered stopped approval_required declined_budget declined_policy error',
)

/**
 * Amounts are in millionths of a dollar, so 2.50 USD is stored as 2500000. A spent amount means
 * something only together with the `spentMonthKey` beside it; compare that key before adding to
 * the amount or checking it against a budget. The workspace row has one `keyVersion` for up to
 * three encrypted texts, so replacing one of them under another key version means replacing the
 * others too.
 */
const tables = {
  slackWorkspaces: table(
    {
      ...text('connectionId teamId slackTeamId slackTeamName botUserId botUserName'),
      ...maybe(text('botAppId')),
      transportMode: SlackTransportMode,
      ...maybe(text('botTokenEnc appTokenEnc signingSecretEnc')),
      ...text('keyVersion'),
      dmPolicy: SlackDmPolicy,
      defaultExecutionTarget: target.executionTarget,
      ...text('defaultModel'),
      ...maybe(text('defaultEnvironmentId')),
      ...number('teamMonthlyBudgetUsdMicros teamSpentMonthUsdMicros'),
      ...text('spentMonthKey'),
      ...number('defaultChannelBudgetUsdMicros'),
      ...text('updatedByAccountId'),
      ...number('createdMs updatedMs'),
    },
    { by_connectionId: 'connectionId', by_teamId: 'teamId', by_slackTeamId: 'slackTeamId' },
  ),
  slackChannelBindings: table(
    {
      ...text('bindingId teamId slackTeamId slackChannelId slackChannelName'),
      channelVisibility: SlackChannelVisibility,
      ...flag('botJoined'),
      ...text('projectId agentPersonaName'),
      ...target,
      ...text('model'),
      ...maybe(text('environmentId')),
      /** Whether it also speaks when nobody names it. */
      ambientMode: SlackAmbientMode,
      ...number('ambientWindowMessages unmentionedCount'),
      ...flag('allowSlackConnectReplies allowGuestInvocations allowPersonalConnectors'),
      invocationPolicy: SlackInvocationPolicy,
      ...number('monthlyBudgetUsdMicros spentMonthUsdMicros'),
      ...text('spentMonthKey'),
      ...maybe(text('alert75SentMonth alert95SentMonth')),
      ...number('revision'),
      ...text('updatedByAccountId'),
      ...number('createdMs updatedMs'),
    },
    {
      by_bindingId: 'bindingId',
      by_slack_channel: 'slackTeamId slackChannelId',
      by_team_updated: 'teamId updatedMs',
      by_project: 'projectId updatedMs',
    },
  ),
  slackThreadSessions: table(
    {
      ...text('threadKey teamId slackTeamId slackChannelId threadTs sessionId projectId personaName'),
      ...target,
      ...text('model'),
      ...maybe(text('statusMessageTs')),
      /** It has read what can't be trusted. */
      ...flag('tainted archived'),
      ...number('createdMs updatedMs'),
    },
    { by_threadKey: 'threadKey', by_sessionId: 'sessionId', by_team_updated: 'teamId updatedMs' },
  ),
  slackActivityLogs: table(
    {
      ...text('activityId teamId slackChannelId slackChannelName threadTs sessionId'),
      surface: SlackSurface,
      ...text('actorSlackUserId actorLabel'),
      ...target,
      ...text('model'),
      ...flag('tainted'),
      status: SlackActivityStatus,
      ...number('costUsdMicros'),
      ...text('summary'),
      ...number('createdMs updatedMs'),
    },
    { by_activityId: 'activityId', by_team_created: 'teamId createdMs', by_sessionId: 'sessionId createdMs' },
  ),
}
/**
 * Includes the encrypted tokens that are present, so it is meant for backend callers. Any of the
 * three may be missing, and a reader has to check for the one its transport needs.
 */
const Workspace = docOf(tables.slackWorkspaces)
/**
 * Shows the `revision`, which the upsert input leaves out: a caller can read the number but can't
 * choose it.
 */
const Binding = docOf(tables.slackChannelBindings)
/**
 * `tainted` and `archived` are required in the upsert too, so a caller has to state both at every
 * write and should carry over the values it has read.
 */
const ThreadSession = docOf(tables.slackThreadSessions)
const Activity = docOf(tables.slackActivityLogs)

/**
 * Each upsert takes a single `nowMs` in place of `createdMs` and `updatedMs`, so a caller needn't
 * know whether the row exists and can't send a different creation time. Deleting a workspace
 * answers with a boolean, and lookups that find nothing answer null; neither is an error.
 */
export const slackAgent = group('slackAgent', {
  tables,
  functions: {
    upsertSlackWorkspaceInternal: internalMutation(
      { ...without(tables.slackWorkspaces.fields, 'createdMs updatedMs'), ...number('nowMs') },
      Workspace,
    ),
    getSlackWorkspaceByTeamInternal: internalQuery(text('teamId'), orNull(Workspace)),
    getSlackWorkspaceBySlackTeamInternal: internalQuery(text('slackTeamId'), orNull(Workspace)),
    listAllSlackWorkspacesInternal: internalQuery({}, list(Workspace)),
    deleteSlackWorkspaceByTeamInternal: internalMutation(text('teamId'), Schema.Boolean),
    upsertSlackChannelBindingInternal: internalMutation(
      { ...without(tables.slackChannelBindings.fields, 'revision createdMs updatedMs'), ...number('nowMs') },
      Binding,
    ),
    listSlackChannelsByTeamInternal: internalQuery(text('teamId'), list(Binding)),
    getSlackChannelBindingInternal: internalQuery(text('slackTeamId slackChannelId'), orNull(Binding)),
    upsertSlackThreadSessionInternal: internalMutation(
      { ...without(tables.slackThreadSessions.fields, 'createdMs updatedMs'), ...number('nowMs') },
      ThreadSession,
    ),
    getSlackThreadSessionInternal: internalQuery(text('threadKey'), orNull(ThreadSession)),
    upsertSlackActivityInternal: internalMutation(
      { ...without(tables.slackActivityLogs.fields, 'createdMs updatedMs'), ...number('nowMs') },
      Activity,
    ),
    listSlackActivityByTeamInternal: internalQuery({ ...text('teamId'), ...maybe(number('limit')) }, list(Activity)),
  },
})
