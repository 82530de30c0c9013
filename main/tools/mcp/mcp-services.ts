/*
 * Builds the parts through which agents reach the person's tool servers, joins them to one store,
 * and tells the pages whenever their state changes. The store holds the servers and secrets, the
 * sign-in part writes tokens into it, and the session host reads both through a small source
 * object. Changes end the relays concerned first and then go through one path: the change
 * callback, a fresh snapshot, and an event for the pages. On closing, the store goes last.
 */
import type { McpStateSnapshot } from '#shared/contracts/mcp-connector.ts'
import type { IdeEvent } from '#shared/ipc/events.ts'
import { createHostBackend, type HostBackend, type HostBackendOptions } from '../host/host-backend.ts'
import { AgentServers } from './agent-servers.ts'
import { ChildServers } from './host/child-servers.ts'
import type { ServerSource } from './host/server-relay.ts'
import { SessionMcpHost, type SessionMcpHostOptions } from './host/session-mcp-host.ts'
import { ServerSignIn, type ServerSignInOptions } from './sign-in/server-sign-in.ts'
import { recommendedMcpCatalog } from './store/catalog.ts'
import { DesktopMcpStore, type McpStoreOptions } from './store/mcp-store.ts'

export interface McpServicesOptions
  extends Pick<ServerSignInOptions, 'openBrowser'>,
    Pick<SessionMcpHostOptions, 'control'> {
  readonly store: McpStoreOptions
  /** What agents from outside work with; comments on files come from the store. */
  readonly neighbours: Omit<HostBackendOptions, 'review'>
  readonly pushToPages: (event: IdeEvent) => void
  /** The person's servers aren't what they were. */
  readonly onChange: () => void
}

/** The person's tool servers, and all through which agents reach them. */
export class McpServices {
  readonly store: DesktopMcpStore
  /** What the program does for agents from outside. */
  readonly backend: HostBackend
  readonly host: SessionMcpHost
  readonly signIn: ServerSignIn
  readonly agents: AgentServers
  readonly children: ChildServers
  readonly #options: McpServicesOptions

  constructor(options: McpServicesOptions) {
    const { control, neighbours, openBrowser } = options
    const { activeFolder, person } = neighbours
    const store = new DesktopMcpStore(options.store)
    // The callback below uses `this.host`, which is assigned only further down. That works because
    // it runs after a finished sign-in, not while this constructor runs.
    const signIn = new ServerSignIn({
      store,
      openBrowser,
      userId: () => person()?.userId ?? null,
      onSignedIn: (serverId) => {
        this.host.relay.clearSignInRequired(serverId)
        this.serverChanged(serverId)
      },
    })
    // The host and the child servers get this narrow view in place of the store. Only the token
    // refresh goes to the sign-in part, which shares one running refresh among requests.
    const source: ServerSource = {
      listServers: () => store.listServers(),
      getExcludedServerIdsForRepo: (repoRoot) => store.getExcludedServerIdsForRepo(repoRoot),
      getAccessTokenForServer: (serverId) => store.getAccessTokenForServer(serverId),
      getSecretHeadersForServer: (serverId) => store.secrets.all(serverId, 'header'),
      refreshServerToken: (serverId, oldToken) => signIn.refresh(serverId, oldToken),
    }
    this.#options = options
    this.store = store
    this.signIn = signIn
    // Has to exist before the host, which takes it as an option.
    this.backend = createHostBackend({
      ...neighbours,
      review: { comments: store.comments, showComments: (repoRoot) => this.pushComments(repoRoot) },
    })
    this.host = new SessionMcpHost({
      source,
      control,
      workspace: activeFolder,
      backend: this.backend,
      onSignInChange: () => this.pushState(),
    })
    this.agents = new AgentServers(store, this.host)
    this.children = new ChildServers({ host: this.host, source, workspace: activeFolder })
  }

  async close(): Promise<void> {
    // Sign-ins stop first, so that no browser comes back while the rest shuts down. The store
    // stays open until the host has ended, as the host reads servers and tokens from it.
    this.signIn.close()
    await this.host.close()
    this.store.close()
  }

  /** Ends what runs for a server as it was before, and tells everybody how it is now. */
  serverChanged(serverId: string): McpStateSnapshot {
    this.host.relay.revokeServerRelays(serverId)
    return this.changed()
  }

  /** The same when it may be any server. */
  allChanged(repoRoot?: string): McpStateSnapshot {
    // The predicate accepts every relay, since it isn't known which server changed.
    this.host.relay.end(() => true)
    return this.changed(repoRoot)
  }

  changed(repoRoot?: string): McpStateSnapshot {
    this.#options.onChange()
    return this.pushState(repoRoot)
  }

  pushState(repoRoot?: string): McpStateSnapshot {
    const mcpState = this.buildMcpState(repoRoot)
    this.#options.pushToPages({ kind: 'mcp_state', mcpState })
    return mcpState
  }

  /** Of a project; without one, of the open folder. */
  buildMcpState(given?: string): McpStateSnapshot {
    const { host, store } = this
    // A missing or blank path falls back to the open folder: '  ' is trimmed to '' and so counts
    // as not given.
    const repoRoot = given?.trim() || this.#options.neighbours.activeFolder()
    // The gateway address is null until the host has a port above 0. The folder is encoded into
    // its query, so '/a b' becomes '%2Fa%20b'.
    return {
      repoRoot,
      servers: store.listServers(),
      excludedServerIds: [...store.getExcludedServerIdsForRepo(repoRoot)],
      signInRequiredServerIds: host.relay.signInRequiredServerIds,
      catalog: recommendedMcpCatalog,
      revision: store.getRevision(),
      gatewayEndpoint: host.port > 0 ? `${host.baseUrl}/mcp/gateway?repo=${encodeURIComponent(repoRoot)}` : null,
    }
  }

  /** Gives the open ones. */
  pushComments(repoRoot: string) {
    const comments = this.store.comments.listDiffComments({ repoRoot })
    this.#options.pushToPages({ kind: 'diff_comments_updated', repoRoot, comments })
    return comments
  }
}
