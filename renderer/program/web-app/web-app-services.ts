/*
 * Assembles the layers that the web application runs on, choosing for the workspace tree and each
 * account command either the desktop or the web layer, so that views ask for the same thing on
 * both hosts.
 */
import { Layer } from 'effect'
import { cloudCommands, cloudQueriesLive } from '../../cloud/client/cloud-layers.ts'
import { SessionFolding, SessionStreamQuery } from '../../cloud/client/queries/session-stream.ts'
import { ConvexBrowserClient } from '../../cloud/convex-browser-client.ts'
import { TeamDocsClient } from '../../cloud/team-docs/team-docs-client.ts'
import { createTeamDocsSync } from '../../cloud/team-docs/team-docs-sync.ts'
import { hasDesktopBridge } from '../../host-bridge/host-kind.ts'
import { buildConversationStateFromSnapshot } from '../../session/events/build-conversation-state.ts'
import { WorkspaceTreeQuery } from '../../session/workspace-query.ts'
import { cloudServices } from '../cloud-services.ts'
import { DesktopOAuthLogin, DesktopSelectOrg, PickLocalFolder } from './desktop-account.ts'

const teamDocs = Layer.unwrap(
  ConvexBrowserClient.useSync((access) => createTeamDocsSync((teamId) => new TeamDocsClient(teamId, access))),
)

/** All that the web application asks for: the whole cloud, and the desktop program where one is around the page. */
export const webAppServices = () => {
  // A command added to this list gets its layer on both hosts.
  const account = [PickLocalFolder, DesktopOAuthLogin, DesktopSelectOrg]
  const ofHost = hasDesktopBridge()
    ? [WorkspaceTreeQuery.layerDesktop, ...account.map(({ layerDesktop }) => layerDesktop)]
    : [WorkspaceTreeQuery.layerBrowser, ...account.map(({ layerWeb }) => layerWeb)]
  // SessionFolding is provided to the merged layers only and does not come out of the result.
  // `cloudServices` follows it, so it feeds everything above and also stays available to the page.
  return Layer.mergeAll(cloudCommands, cloudQueriesLive, SessionStreamQuery.layerConvex, teamDocs, ...ofHost).pipe(
    Layer.provide(Layer.succeed(SessionFolding)(buildConversationStateFromSnapshot)),
    Layer.provideMerge(cloudServices),
  )
}
