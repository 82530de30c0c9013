/*
 * Derives from the page's model which cloud queries it needs, without fetching anything itself.
 * The route picks the groups, the ids of session, team and project fill the arguments, and the
 * counters in `invalidations` go in as `refresh`, so raising one rereads just the queries that
 * carry it.
 */
import { isAppRoute, isChatRoute, isMeshRoute, isUiGalleryRoute, routeTeamId } from './app-routes.ts'
import type { WebAppModel } from './web-app-model.ts'

/** A query of the cloud with its arguments. Other arguments, and a raised `refresh`, read it anew. */
export interface QueryUse {
  readonly query: string
  readonly args: Readonly<Record<string, string | number | null>>
}

/** What the shown page needs to know. */
export function webAppQueries(model: WebAppModel): readonly QueryUse[] {
  const { route, sessionId, activeTeamId: teamId, activeProjectId: projectId, invalidations } = model
  const { auth, balance, desktop, environments, hydrated, introspect, projects, sidebar, teams } = invalidations
  const use = (query: string, args: QueryUse['args'] = {}): QueryUse => ({ query, args })

  // A team named in the address wins over the active one, but only for balances and usage;
  // projects and runtimes below stay with the active team.
  const ofTeam = { refresh: balance, teamId: routeTeamId(route) ?? teamId }
  const ofPerson = [
    use('vx-spike/SessionStream', { sessionId }),
    use('vantrel/EnvironmentsQuery', { refresh: environments }),
    use('vantrel/TeamsQuery', { refresh: teams }),
    use('vantrel/ProjectsQuery', { refresh: projects, teamId }),
    use('vantrel/AccountBalancesQuery', ofTeam),
    use('vantrel/UsageSummaryQuery', ofTeam),
    use('vantrel/IntrospectQuery', { refresh: introspect }),
    use('vantrel/ProviderAccountsQuery', { refresh: auth }),
    use('vantrel/RuntimesQuery', { refresh: auth, teamId }),
    use('vantrel/DesktopHostsQuery', { refresh: desktop }),
  ]
  // Without a team or project the key is left out altogether, not sent as null.
  const mentions = [
    use('vantrel/ConversationsStreamQuery', {
      ...(teamId && { teamId }),
      ...(projectId && { projectId }),
      refresh: sidebar,
    }),
    ...(projectId ? [use('vantrel/ProjectWorkspaceQuery', { projectId, refresh: projects })] : []),
  ]
  const isApp = isAppRoute(route)
  // The gallery and mesh pages ask for the sign-in status but for nothing else of the person. The
  // file tree has a constant `refresh` of 0, so no counter rereads it, only another session.
  return [
    use('vantrel/DesktopHostStateQuery', { refresh: desktop }),
    use('vantrel/PlatformCapabilitiesQuery'),
    ...(isApp || isUiGalleryRoute(route) || isMeshRoute(route)
      ? [use('vantrel/AuthStatusQuery', { refresh: auth })]
      : []),
    ...(isApp ? ofPerson : []),
    ...(isChatRoute(route) && hydrated ? mentions : []),
    ...(hasWorkspace(model) ? [use('vantrel/WorkspaceTreeQuery', { sessionId, dir: '', refresh: 0 })] : []),
  ]
}

/** The server has files for the conversation; drafts and the demonstration have none. */
const hasWorkspace = ({ route, sessionId, ...model }: WebAppModel) =>
  route._tag === 'Conversation' &&
  model.invalidations.hydrated &&
  !['', 'demo', model.unsavedDraftSessionId].includes(sessionId) &&
  sessionId === model.verifiedExistingSessionId
