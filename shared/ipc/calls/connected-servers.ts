import type { DiscoveredMcpServer, McpServerRecord, McpStateSnapshot } from '../../contracts/mcp-connector.ts'

interface WithState {
  readonly mcpState: McpStateSnapshot
}

interface ServerFields {
  id?: string
  name: string
  displayName?: string
  transport?: 'stdio' | 'sse' | 'http'
  command?: string
  args?: readonly string[]
  url?: string
  /** Secrets among them are sealed, and never told again. */
  headers?: Readonly<Record<string, string>>
  env?: Readonly<Record<string, string>>
  oauth?: object
  enabled?: boolean
  accessToken?: string
}

interface DiscoveryFields {
  workspaceDir?: string
  repoRoot?: string
  homeDir?: string
  geminiHome?: string
  includeAlreadyManaged?: boolean
}

interface ImportFields {
  servers: readonly {
    server: DiscoveredMcpServer
    /** By the names in `valuesToEnter`. */
    enteredValues?: Readonly<Record<string, string>>
  }[]
}

interface ImportAnswer extends WithState {
  readonly imported: readonly McpServerRecord[]
  readonly skipped: readonly { readonly name: string; readonly reason: string }[]
  readonly revision: number
}

/** The tool servers that the person connects, and comments on changed files. */
export interface ConnectedServerCalls {
  mcpListState(said: { repoRoot?: string }): WithState
  mcpAddFromCatalog(said: { catalogId: string }): WithState & { server: McpServerRecord }
  mcpUpsertServer(said: ServerFields): WithState & { server: McpServerRecord }
  mcpRemoveServer(said: { serverId: string }): WithState
  /** In one project; without one, in the open folder. */
  mcpSetRepoEnabled(said: { serverId: string; enabled?: boolean; repoRoot?: string }): WithState
  /** Opens the person's browser. That they have signed in is told by the event `mcp_state`. */
  mcpStartOAuth(said: {
    serverId: string
    authorizationEndpoint?: string
    tokenEndpoint?: string
    clientId?: string
    scopes?: readonly string[]
    redirectUri?: string
    organizationId?: string
    startCallbackServer?: boolean
    openBrowser?: boolean
  }): WithState & {
    state: string
    clientId: string
    authorizeUrl: string
    redirectUri: string
    codeChallenge: string
  }
  mcpCompleteOAuth(said: {
    state: string
    code?: string
    accessToken?: string
    tokenEndpoint?: string
    clientId?: string
    expectedOrganizationId?: string | null
  }): WithState & { serverId: string }
  /** What other agents on this computer are configured with. */
  discoverImportableMcpServers(said: DiscoveryFields): WithState & { servers: readonly DiscoveredMcpServer[] }
  mcpDiscoverImportableServers(said: DiscoveryFields): WithState & { servers: readonly DiscoveredMcpServer[] }
  importDiscoveredMcpServers(said: ImportFields): ImportAnswer
  mcpImportDiscoveredServers(said: ImportFields): ImportAnswer

  diffCommentsList(said: { repoRoot?: string; includeResolved?: boolean }): { comments: readonly unknown[] }
  diffCommentsAdd(said: {
    filePath: string
    body: string
    repoRoot?: string
    line?: number
    side?: 'LEFT' | 'RIGHT'
  }): {
    comment: unknown
    comments: readonly unknown[]
  }
  diffCommentsResolve(said: { commentId: string; resolved?: boolean }): { comments: readonly unknown[] }
}
