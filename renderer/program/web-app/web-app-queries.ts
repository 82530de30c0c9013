/*
 * Decides from the model which queries the shown page holds, and which messages follow from their
 * answers. `webAppQueries` depends on the model alone: a query whose condition fails is left out
 * of the record, so readers must allow for a missing key. `webAppNews` builds that record again
 * and watches the balance and the session in it. Session snapshots pass through `newestReply`,
 * which sums up the last assistant message.
 */
import { watch } from '#platform/page/index.ts'
import type { ChatSessionSnapshot } from '#shared/contracts/chat-session.ts'
import { DesktopHostStateQuery, PlatformCapabilitiesQuery } from '../../cloud/client/platform-capabilities.ts'
import { projectQueries } from '../../cloud/client/projects/project-queries.ts'
import { accountQueries } from '../../cloud/client/queries/account-queries.ts'
import { connectionQueries } from '../../cloud/client/queries/connection-queries.ts'
import { conversationQueries } from '../../cloud/client/queries/conversation-queries.ts'
import { DesktopHostsQuery } from '../../cloud/client/queries/desktop-hosts-query.ts'
import { SessionStreamQuery } from '../../cloud/client/queries/session-stream.ts'
import { decodeTeamDocRef } from '../../cloud/team-docs/team-doc.ts'
import { WorkspaceTreeQuery } from '../../session/workspace-query.ts'
import { isAppRoute, isChatRoute, isMeshRoute, isUiGalleryRoute, routeTeamId } from './app-routes.ts'
import { WebAppMsg } from './web-app-messages.ts'
import type { WebAppModel } from './web-app-model.ts'

/** What the shown page reads of the cloud, each under the name that its views have for it. A raised counter reads anew. */
export function webAppQueries(model: WebAppModel) {
  const { route, sessionId, activeTeamId, activeProjectId: projectId, invalidations } = model
  const { auth, balance, desktop, environments, hydrated, introspect, projects, sidebar, teams } = invalidations
  const isApp = isAppRoute(route)
  // The chat lists are filtered by the active team and project, so they wait until what the
  // browser remembers has been read.
  const isChat = isChatRoute(route) && hydrated
  // A team named in the address goes before the active one: at /teams/named/docs/d the balance is
  // that of `named`, whichever team is active. Balance and usage share this, and so one counter.
  const ofTeam = { refresh: balance, teamId: routeTeamId(route) ?? activeTeamId }
  // Spreading false, null or an empty string adds no key, which is how a group drops out. One
  // counter may serve several queries: raising `auth` also reads provider accounts and runtimes
  // anew.
  return {
    desktopHost: DesktopHostStateQuery({ refresh: desktop }),
    platform: PlatformCapabilitiesQuery(),
    ...((isApp || isUiGalleryRoute(route) || isMeshRoute(route)) && {
      auth: accountQueries.AuthStatusQuery({ refresh: auth }),
    }),
    ...(isApp && {
      session: SessionStreamQuery({ sessionId }),
      environments: accountQueries.EnvironmentsQuery({ refresh: environments }),
      teams: accountQueries.TeamsQuery({ refresh: teams }),
      projects: projectQueries.ProjectsQuery({ refresh: projects, teamId: activeTeamId }),
      balance: accountQueries.AccountBalancesQuery(ofTeam),
      usage: accountQueries.UsageSummaryQuery(ofTeam),
      introspect: accountQueries.IntrospectQuery({ refresh: introspect }),
      providerAccounts: connectionQueries.ProviderAccountsQuery({ refresh: auth }),
      runtimes: connectionQueries.RuntimesQuery({ refresh: auth, teamId: activeTeamId }),
      desktopHosts: DesktopHostsQuery({ refresh: desktop }),
    }),
    ...(isChat && {
      mentionConversations: conversationQueries.ConversationsStreamQuery({
        ...(activeTeamId && { teamId: activeTeamId }),
        ...(projectId && { projectId }),
        refresh: sidebar,
      }),
    }),
    ...(isChat &&
      projectId && { mentionProjectWorkspace: projectQueries.ProjectWorkspaceQuery({ projectId, refresh: projects }) }),
    ...(hasWorkspace(model) && { mentionWorkspaceTree: WorkspaceTreeQuery({ sessionId, dir: '', refresh: 0 }) }),
  }
}

/** The server has files for the conversation; drafts and the demonstration have none. */
const hasWorkspace = ({ route, sessionId, ...model }: WebAppModel) =>
  route._tag === 'Conversation' &&
  model.invalidations.hydrated &&
  !['', 'demo', model.unsavedDraftSessionId].includes(sessionId) &&
  sessionId === model.verifiedExistingSessionId

/** Messages that follow from what the queries tell. */
export function webAppNews(model: WebAppModel) {
  // Both are undefined outside the application's pages, and then nothing is watched. The balance
  // clock waits for a settled value, so an old value shown during a reload does not move it.
  const { balance, session } = webAppQueries(model)
  return [
    balance && watch(balance).as(({ loading, value }) => (value && !loading ? WebAppMsg.SyncedBalanceClock() : null)),
    session && watch(session).as(({ value }) => (value ? newestReply(value) : null)),
  ]
}

/** The reply that a voice may read, and the document that it speaks of. Null as long as there is nothing of a thread. */
export function newestReply({ messages, projectId, sessionId, teamId }: ChatSessionSnapshot): WebAppMsg | null {
  const reply = messages.findLast(({ role }) => role === 'assistant')
  const doc = reply && decodeTeamDocRef(reply)
  // Blank ids count as none: without messages, a team id of spaces and no project, the result is
  // null.
  const [sessionTeamId, sessionProjectId] = [teamId?.trim() || null, projectId?.trim() || null]
  const hasExistingThread = messages.length > 0 || sessionTeamId !== null || sessionProjectId !== null
  if (!hasExistingThread) return null
  // In a thread without a reply, id and text are empty and `complete` is true, as nothing is
  // streaming.
  return WebAppMsg.UpdatedSessionAssistantVoice({
    sessionId,
    messageId: reply?.id ?? '',
    text: reply?.text ?? '',
    complete: !reply?.streaming,
    hasExistingThread,
    sessionTeamId,
    sessionProjectId,
    ...(doc && {
      detectedDocId: doc.docId,
      detectedDocTeamId: doc.teamId,
      detectedDocFromWriteTool: doc.fromWriteTool,
    }),
  })
}
