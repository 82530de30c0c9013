import { homedir } from 'node:os'
import type { McpTransport } from '#shared/contracts/mcp-connector.ts'
import type { ConnectedServerCalls } from '#shared/ipc/calls/connected-servers.ts'
import { booleanOf, type JsonRecord, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { type InvokeHandlers, invokeFamily } from '../../host/ipc/invoke-family.ts'
import type { McpServices } from './mcp-services.ts'

/** What the calls need. The servers are read when somebody first asks for them. */
export interface McpInvokeHost {
  readonly open: () => Promise<McpServices>
  readonly activeFolder: () => string
  /** Null when nobody is signed in. */
  readonly email: () => string | null
}

type Handlers = InvokeHandlers<ConnectedServerCalls, McpInvokeHost>

const discover: Handlers['discoverImportableMcpServers'] = async ({ open, activeFolder }, said) => {
  const { discoverImportableMcpServers } = await import('./import/import-servers.ts')
  const services = await open()
  const workspaceDir = trimmedTextOf(said.workspaceDir) ?? trimmedTextOf(said.repoRoot) ?? activeFolder()
  const servers = discoverImportableMcpServers(services.store, {
    workspaceDir,
    homeDir: trimmedTextOf(said.homeDir),
    geminiHome: trimmedTextOf(said.geminiHome),
    includeAlreadyManaged: said.includeAlreadyManaged !== false,
  })
  return { servers, mcpState: services.buildMcpState(workspaceDir) }
}

const importServers: Handlers['importDiscoveredMcpServers'] = async ({ open }, { servers }) => {
  const { importDiscoveredMcpServers } = await import('./import/import-servers.ts')
  const services = await open()
  try {
    return { ...importDiscoveredMcpServers(services.store, listOf(servers, recordOf)), mcpState: services.allChanged() }
  } catch (error) {
    services.allChanged() // some of them may be there
    throw error
  }
}

/** Managing the person's tool servers, and comments on changed files. What a call changes, all pages are told. */
export const mcpInvokes = invokeFamily<ConnectedServerCalls, McpInvokeHost>({
  async mcpListState({ open }, { repoRoot }) {
    return { mcpState: (await open()).buildMcpState(textOf(repoRoot)) }
  },
  async mcpAddFromCatalog({ open }, said) {
    const catalogId = trimmedTextOf(said.catalogId)
    if (!catalogId) return { ok: false, error: 'catalogId is required.' }
    const services = await open()
    const { server } = services.store.addFromCatalog(catalogId)
    return { server, mcpState: services.changed() }
  },
  async mcpUpsertServer({ open }, said) {
    const name = trimmedTextOf(said.name)
    if (!name) return { ok: false, error: 'MCP server name is required.' }
    const url = textOf(said.url)?.trim()
    if (url && !isWebAddress(url)) return { ok: false, error: 'An address begins with https:// or http://.' }
    const { parseMcpOAuthConfig } = await import('./store/server-rows.ts')
    const services = await open()
    const { store } = services
    const { id } = store.upsertServer({
      name,
      id: trimmedTextOf(said.id),
      displayName: trimmedTextOf(said.displayName),
      transport: transportOf(said.transport),
      command: fromHome(textOf(said.command)),
      url,
      args: Array.isArray(said.args) ? listOf(said.args, (arg) => fromHome(textOf(arg))) : undefined,
      headers: textsIn(said.headers),
      env: textsIn(said.env),
      enabled: booleanOf(said.enabled),
      oauth: parseMcpOAuthConfig(said.oauth),
    }).server
    const accessToken = trimmedTextOf(said.accessToken)
    if (accessToken) store.keepServerToken(id, accessToken)
    return { server: store.getServer(id)!, mcpState: services.serverChanged(id) }
  },
  async mcpRemoveServer({ open }, said) {
    const serverId = trimmedTextOf(said.serverId)
    if (!serverId) return { ok: false, error: 'serverId is required.' }
    const services = await open()
    const { ok } = services.store.removeServer(serverId)
    services.host.relay.clearSignInRequired(serverId)
    return { ok, ...(!ok && { error: 'MCP server not found.' }), mcpState: services.serverChanged(serverId) }
  },
  async mcpSetRepoEnabled({ open, activeFolder }, said) {
    const serverId = trimmedTextOf(said.serverId)
    if (!serverId) return { ok: false, error: 'serverId is required.' }
    const services = await open()
    const repoRoot = trimmedTextOf(said.repoRoot) ?? activeFolder()
    services.store.setServerEnabledForRepo({ repoRoot, serverId, enabled: said.enabled !== false })
    return { mcpState: services.allChanged(repoRoot) }
  },
  async mcpStartOAuth({ open }, said) {
    const services = await open()
    const started = await services.signIn.start({
      serverId: textOf(said.serverId) ?? '',
      authorizationEndpoint: trimmedTextOf(said.authorizationEndpoint),
      tokenEndpoint: trimmedTextOf(said.tokenEndpoint),
      clientId: trimmedTextOf(said.clientId),
      scopes: Array.isArray(said.scopes) ? listOf(said.scopes, trimmedTextOf) : undefined,
      redirectUri: trimmedTextOf(said.redirectUri),
      organizationId: trimmedTextOf(said.organizationId),
      startCallbackServer: booleanOf(said.startCallbackServer),
      openBrowser: booleanOf(said.openBrowser),
    })
    return { ...started, mcpState: services.pushState() }
  },
  async mcpCompleteOAuth({ open }, said) {
    const services = await open()
    const organization = said.expectedOrganizationId
    const serverId = await services.signIn.completeMcpOAuth({
      state: textOf(said.state) ?? '',
      code: textOf(said.code),
      accessToken: textOf(said.accessToken),
      tokenEndpoint: trimmedTextOf(said.tokenEndpoint),
      clientId: trimmedTextOf(said.clientId),
      expectedOrganizationId: organization === null ? null : textOf(organization),
    })
    return { serverId, mcpState: services.buildMcpState() }
  },
  discoverImportableMcpServers: discover,
  mcpDiscoverImportableServers: discover,
  importDiscoveredMcpServers: importServers,
  mcpImportDiscoveredServers: importServers,

  async diffCommentsList({ open, activeFolder }, said) {
    const { comments } = (await open()).store
    const repoRoot = trimmedTextOf(said.repoRoot) ?? activeFolder()
    return { comments: comments.listDiffComments({ repoRoot, includeResolved: said.includeResolved === true }) }
  },
  async diffCommentsAdd({ open, activeFolder, email }, said) {
    const [filePath, body] = [trimmedTextOf(said.filePath), trimmedTextOf(said.body)]
    if (!filePath || !body) return { ok: false, error: 'filePath and body are required.' }
    const services = await open()
    const repoRoot = trimmedTextOf(said.repoRoot) ?? activeFolder()
    const comment = services.store.comments.addDiffComment({
      repoRoot,
      filePath,
      body,
      line: numberOf(said.line) ?? 1,
      side: said.side === 'LEFT' ? 'LEFT' : 'RIGHT',
      author: 'user',
      authorName: email() || 'You',
    })
    return { comment, comments: services.pushComments(repoRoot) }
  },
  async diffCommentsResolve({ open, activeFolder }, said) {
    const services = await open()
    const ok = services.store.comments.resolveDiffComment(textOf(said.commentId) ?? '', said.resolved !== false)
    return { ok, ...(!ok && { error: 'Comment not found.' }), comments: services.pushComments(activeFolder()) }
  },
})

const transportOf = (value: unknown): McpTransport => (value === 'stdio' || value === 'sse' ? value : 'http')

/** People copy their lines from a terminal, whose shell does this. */
const fromHome = (word: string | undefined) => word?.replace(/^~(?=$|[\\/])/, () => homedir())

/** Undefined also for an empty record. */
function textsIn(values: unknown): Record<string, string> | undefined {
  const texts = Object.entries((recordOf(values) ?? {}) as JsonRecord).filter((entry): entry is [string, string] => {
    return typeof entry[1] === 'string'
  })
  return texts.length > 0 ? Object.fromEntries(texts) : undefined
}

/** Variables in it are filled in later. */
const isWebAddress = (url: string) => url.includes('${') || /^https?:$/.test(URL.parse(url)?.protocol ?? '')
