/*
 * Holds the fixed list of recommended tool servers and recognises stored records that still carry
 * Linear's former address. Remote services with a sign-in go through one small builder, while the
 * last two entries are written out because they have none. The list is plain data: nothing is
 * connected or stored until a caller turns an entry into a server.
 */
import type { McpCatalogEntry, McpServerRecord } from '#shared/contracts/mcp-connector.ts'
import { CLOUD_ORIGIN } from '#shared/net/cloud-origins.ts'

type RemoteService = Pick<McpCatalogEntry, 'displayName' | 'description' | 'oauthScopes'> & { readonly url: string }

/**
 * One name serves as catalogId and as server name. Scopes are left out altogether when a service
 * gives none, as with notion, so that no undefined property appears.
 */
const signedIn = (name: string, { url, displayName, description, oauthScopes }: RemoteService): McpCatalogEntry => ({
  catalogId: name,
  name,
  displayName,
  description,
  transport: 'http',
  url,
  supportsOAuth: true,
  ...(oauthScopes && { oauthScopes }),
})

/**
 * Shared by the catalog entry and the renewal of old records, so that a new server and a renewed
 * one end at the same address.
 */
export const linearUrl = 'https://mcp.linear.app/mcp'

/**
 * An added server is recognised by its name. Renaming an entry would make it look new, and adding
 * it again would create a second server.
 */
export const recommendedMcpCatalog: readonly McpCatalogEntry[] = [
  signedIn('vantrel', {
    displayName: 'Vantrel Cloud',
    description: 'Team Docs, projects, memory, and cloud control-plane tools.',
    url: `${CLOUD_ORIGIN}/mcp/gateway`,
    oauthScopes: ['mcp:read', 'mcp:write'],
  }),
  signedIn('github', {
    displayName: 'GitHub',
    description: 'Pull requests, issues, code search, and repository workflows.',
    url: 'https://api.githubcopilot.com/mcp/',
    oauthScopes: ['repo', 'read:org'],
  }),
  signedIn('linear', {
    displayName: 'Linear',
    description: 'Issues, cycles, projects, and engineering triage.',
    url: linearUrl,
    oauthScopes: ['read', 'write'],
  }),
  signedIn('sentry', {
    displayName: 'Sentry',
    description: 'Production stack traces, error groups, and release health.',
    url: 'https://mcp.sentry.dev/mcp',
    oauthScopes: ['org:read', 'project:read', 'event:read'],
  }),
  signedIn('notion', {
    displayName: 'Notion',
    description: 'Workspace docs, specs, and knowledge bases.',
    url: 'https://mcp.notion.com/mcp',
  }),
  signedIn('figma', {
    displayName: 'Figma',
    description: 'Design inspection, layout tokens, and Code Connect mapping.',
    url: 'https://mcp.figma.com/mcp',
  }),
  {
    catalogId: 'context7',
    name: 'context7',
    displayName: 'Context7 Docs',
    description: 'Up-to-date library & framework reference documentation.',
    transport: 'http',
    url: 'https://mcp.context7.com/mcp',
    supportsOAuth: false,
  },
  {
    catalogId: 'playwright',
    name: 'playwright',
    displayName: 'Playwright',
    description: 'Headless browser automation and accessibility snapshots.',
    transport: 'stdio',
    command: 'npx',
    args: ['-y', '@playwright/mcp@latest', '--headless'],
    supportsOAuth: false,
  },
]

/** Linear no longer answers at the address that older versions of this program have stored. */
export const isFormerLinearServer = ({ url = '' }: Pick<McpServerRecord, 'url'>): boolean =>
  url.replace(/\/+$/, '').toLowerCase() === 'https://mcp.linear.app/sse'
