/*
 * Gathers the commands and queries of the cloud into single layers, one for each way a page can
 * run. The groups are flattened into two lists, and each exported layer picks the matching host
 * from every entry and merges the picks. The browser commands still need an `Outbox`, and the live
 * queries a Convex client or the local copies; the noop layers need nothing. A command or query
 * missing from these lists is in none of the layers.
 */
import { Layer } from 'effect'
import type { ConvexBrowserClient } from '../convex-browser-client.ts'
import type { CloudCopies } from '../sync/local-cache.ts'
import type { Outbox } from '../sync/offline-outbox.ts'
import { accountCommands } from './account-commands.ts'
import { connectionCommands } from './connection-commands.ts'
import { mcpCommands } from './mcp-commands.ts'
import { SignInWithNostr } from './nostr-sign-in.ts'
import { ResetCloudSync } from './page-commands.ts'
import { DesktopHostStateQuery, PlatformCapabilitiesQuery } from './platform-capabilities.ts'
import { projectCommands } from './projects/project-commands.ts'
import { projectQueries } from './projects/project-queries.ts'
import { sourceControlCommands } from './projects/source-control-commands.ts'
import { sourceControlQueries } from './projects/source-control-queries.ts'
import { workCommands } from './projects/work-commands.ts'
import { workQueries } from './projects/work-queries.ts'
import { workflowCommands } from './projects/workflow-commands.ts'
import { providerCommands } from './provider-commands.ts'
import { accountQueries } from './queries/account-queries.ts'
import { connectionQueries } from './queries/connection-queries.ts'
import { conversationQueries } from './queries/conversation-queries.ts'
import { DesktopHostsQuery } from './queries/desktop-hosts-query.ts'
import { PublicGraphQuery, PublicProjectQuery, PublicTeamQuery } from './queries/public-projects.ts'
import { sessionCommands } from './session-commands.ts'

/** All commands and queries of the cloud, as a page provides them: each by the host that shows it. */

const commands = Object.values({
  ...sessionCommands,
  ...accountCommands,
  ...connectionCommands,
  ...providerCommands,
  ...mcpCommands,
  ...projectCommands,
  ...workflowCommands,
  ...workCommands,
  ...sourceControlCommands,
  SignInWithNostr,
  ResetCloudSync,
})

/**
 * Spreading into one object means that two entries with the same key would leave only the later
 * one. An entry with a `layerConvex` is followed live in `cloudQueriesLive`; the others are read
 * there by `layerBrowser`.
 */
const queries = Object.values({
  ...accountQueries,
  ...connectionQueries,
  ...conversationQueries,
  ...projectQueries,
  ...workQueries,
  ...sourceControlQueries,
  DesktopHostsQuery,
})

/**
 * Starts from `Layer.empty`, so an empty list gives a layer that provides nothing. `Needs` is one
 * type for the whole list, which is why callers with mixed needs spell out the union.
 */
const merged = <Needs>(layers: readonly Layer.Layer<never, never, Needs>[]): Layer.Layer<never, never, Needs> =>
  layers.reduce((all, layer) => Layer.merge(all, layer), Layer.empty)

/**
 * These go into all three query layers, the one without the cloud included, with the same
 * `layerAuto` each time.
 */
const everywhere = [PlatformCapabilitiesQuery.layerAuto, DesktopHostStateQuery.layerAuto]
const publicQueries = [PublicGraphQuery, PublicProjectQuery, PublicTeamQuery]
/**
 * Kept apart from `queries` because these use `layerBrowser` even where the others are followed
 * live.
 */
const ofAnybody = publicQueries.map(({ layerBrowser }) => layerBrowser)

export const cloudCommands: Layer.Layer<never, never, Outbox> = merged<Outbox>(
  commands.map(({ layerBrowser }) => layerBrowser),
)
/** For a page without the cloud. */
export const cloudCommandsNoop: Layer.Layer<never> = merged(commands.map(({ layerNoop }) => layerNoop))

export const cloudQueries: Layer.Layer<never> = merged([
  ...queries.map(({ layerBrowser }) => layerBrowser),
  ...ofAnybody,
  ...everywhere,
])
/** What can be followed is followed over the connection to the backend. */
export const cloudQueriesLive: Layer.Layer<never, never, ConvexBrowserClient | CloudCopies> = merged<
  ConvexBrowserClient | CloudCopies
>([
  ...queries.map((query) => ('layerConvex' in query ? query.layerConvex : query.layerBrowser)),
  ...ofAnybody,
  ...everywhere,
])
/** For a page without the cloud. */
export const cloudQueriesNoop: Layer.Layer<never> = merged([
  ...[...queries, ...publicQueries].map(({ layerNoop }) => layerNoop),
  ...everywhere,
])
