/** An MCP server as pages list it. */
export interface McpConnector {
  id: string
  /** Under which agents see its tools. */
  name: string
  /** In all projects that don't leave it out. */
  enabled: boolean
}

export type McpTransport = 'stdio' | 'sse' | 'http'

/** A server that the person has connected. Secrets are only named here, never told. */
export interface McpServerRecord extends McpConnector {
  readonly displayName: string
  readonly transport: McpTransport
  readonly command?: string
  readonly args?: readonly string[]
  readonly url?: string
  /** Header and variable names with references to the environment, such as "Bearer ${TOKEN}". */
  readonly headers?: Readonly<Record<string, string>>
  readonly env?: Readonly<Record<string, string>>
  readonly catalogId?: string
  /** Present, also empty, when the server wants a sign-in. */
  readonly oauth?: McpOAuthSettings
  readonly hasAccessToken: boolean
  readonly secretHeaderKeys?: readonly string[]
  readonly secretEnvKeys?: readonly string[]
  readonly createdAtMs: number
  readonly updatedAtMs: number
}

/** What signing in to a server has taught about it. */
export interface McpOAuthSettings {
  readonly issuer?: string
  readonly authorizationEndpoint?: string
  readonly tokenEndpoint?: string
  readonly registrationEndpoint?: string
  readonly redirectUri?: string
  readonly resourceUri?: string
  readonly clientId?: string
  readonly hasClientSecret?: boolean
  readonly scopes?: readonly string[]
  readonly connectedAtMs?: number
  readonly expiresAtMs?: number
}

/** A well-known server that is added with one click. */
export interface McpCatalogEntry {
  readonly catalogId: string
  readonly name: string
  readonly displayName: string
  readonly description: string
  readonly transport: McpTransport
  readonly url?: string
  readonly command?: string
  readonly args?: readonly string[]
  readonly supportsOAuth: boolean
  readonly oauthScopes?: readonly string[]
}

/** All that pages know of the person's servers. */
export interface McpStateSnapshot {
  readonly repoRoot: string
  /** The one that was added first comes first. */
  readonly servers: readonly McpServerRecord[]
  /** Switched off in this repository. */
  readonly excludedServerIds: readonly string[]
  /** They have turned a request away, and wait for the person to sign in. */
  readonly signInRequiredServerIds: readonly string[]
  readonly catalog: readonly McpCatalogEntry[]
  readonly revision: number
  /** Null while the program serves no agents from outside. */
  readonly gatewayEndpoint: string | null
}

/** A header or variable of a server that another program is configured with. */
export interface McpValueEntry {
  readonly name: string
  /** A reference to the environment; empty for a secret, which is never copied. */
  readonly value: string
  readonly sensitive: boolean
}

/** A server that another agent on this computer uses already. */
export interface DiscoveredMcpServer {
  /** Equal for equal definitions. */
  readonly key: string
  readonly name: string
  readonly transport?: 'stdio' | 'http'
  readonly unsupported?: 'sse'
  readonly command?: string
  readonly args?: readonly string[]
  readonly env?: readonly McpValueEntry[]
  readonly url?: string
  readonly headers?: readonly McpValueEntry[]
  /** Names of the secrets that the person has to type in. */
  readonly valuesToEnter: readonly string[]
  /** Settings of the other program that mean nothing here. */
  readonly dropped: readonly string[]
  /** In every place where it was found. */
  readonly disabled: boolean
  readonly sources: readonly McpServerSource[]
  readonly alreadyManaged: boolean
}

export interface McpServerSource {
  readonly agent: 'claude' | 'gemini' | 'antigravity' | 'cursor' | 'codex'
  readonly filePath: string
  /** With "~" for the home folder. */
  readonly displayPath: string
  /** The file belongs to the open folder, so anyone who made that may have written it. */
  readonly ofWorkspace?: boolean
  readonly project?: string
  readonly disabled?: boolean
}
