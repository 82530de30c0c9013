/*
 * Builds the address that opens a server's sign-in page, from the stored OAuth settings and one
 * pending sign-in. The endpoint is checked first, then the request's parameters are laid over
 * whatever query it already has.
 */
import type { McpOAuthSettings } from '#shared/contracts/mcp-connector.ts'
import { parseSecureOAuthUrl } from '../secure-url.ts'
import type { McpOAuthBinding } from './pending-sign-in.ts'

/** For servers that know the program without a registration. */
export const defaultClientId = 'vantrel-desktop'

/** The page on which the person signs in. Fails with a message for people. */
export function buildMcpAuthorizeUrl(settings: McpOAuthSettings, pending: McpOAuthBinding): string {
  const { authorizationEndpoint: endpoint, clientId = defaultClientId, resourceUri } = settings
  if (!endpoint?.trim()) throw new Error('MCP OAuth authorizationEndpoint is required.')
  const url = parseSecureOAuthUrl(endpoint)
  if (!url) throw new Error('MCP OAuth authorizationEndpoint must use HTTPS (or loopback HTTP).')
  // The resource bound to this sign-in goes before the one in the settings.
  const parameters = {
    response_type: 'code',
    client_id: clientId,
    redirect_uri: pending.redirectUri,
    code_challenge: pending.codeChallenge,
    code_challenge_method: 'S256',
    state: pending.state,
    scope: joinScopes(settings.scopes),
    resource: pending.resource ?? resourceUri,
    organization_id: pending.organizationId,
  }
  // Setting replaces a parameter of the same name and leaves others: '?tenant=7&state=old' keeps
  // the tenant but gets our state. Empty, null and undefined values are left out.
  for (const [name, value] of Object.entries(parameters)) if (value) url.searchParams.set(name, value)
  return url.href
}

/**
 * Blank entries vanish: ['a', ' b', ''] gives 'a b', and no list gives ''.
 */
export const joinScopes = (scopes: readonly string[] = []): string =>
  scopes
    .map((scope) => scope.trim())
    .filter(Boolean)
    .join(' ')
