/*
 * Trades an authorization code or a refresh token for an access token at an OAuth token endpoint.
 * The two exported functions only pick the fields of their grant; requestTokens then checks the
 * endpoint, sends one form-encoded POST and turns the JSON answer into McpTokens. Nothing is
 * stored here, so the caller has to keep what comes back, including a refresh token that may have
 * changed.
 */
import type { McpOAuthSettings } from '#shared/contracts/mcp-connector.ts'
import { numberOf, trimmedTextOf } from '#shared/json/fields.ts'
import { parseSecureOAuthUrl } from '../secure-url.ts'
import { defaultClientId, joinScopes } from './authorize-url.ts'
import { AnswerTooLarge, askOAuthServer } from './oauth-request.ts'
import type { McpOAuthBinding } from './pending-sign-in.ts'

export interface McpTokens {
  readonly accessToken: string
  readonly refreshToken?: string
  readonly scopes: readonly string[]
  /**
   * Absent when the server names no positive lifetime, which means unknown and not expired.
   */
  readonly expiresAtMs?: number
}

/** What a client needs to ask for tokens. */
export type TokenClient = McpOAuthSettings & { readonly clientSecret?: string }

/** Others could hold anything, also secrets. */
const knownErrors = [
  ...['invalid_request', 'invalid_client', 'invalid_grant', 'unauthorized_client', 'unsupported_grant_type'],
  ...['invalid_scope', 'access_denied', 'server_error', 'temporarily_unavailable'],
]

/** Tokens for the code that the person came back with. Fails with a message for people. */
export async function exchangeMcpOAuthCode(
  client: TokenClient,
  pending: McpOAuthBinding,
  code: string,
): Promise<McpTokens> {
  if (!code.trim()) throw new Error('MCP OAuth authorization code is required.')
  return requestTokens(client, {
    grant_type: 'authorization_code',
    code: code.trim(),
    redirect_uri: pending.redirectUri,
    code_verifier: pending.codeVerifier,
    resource: pending.resource,
  })
}

/** New tokens without the person. */
export const refreshMcpTokens = (client: TokenClient, refreshToken: string): Promise<McpTokens> =>
  requestTokens(client, { grant_type: 'refresh_token', refresh_token: refreshToken })

async function requestTokens(
  client: TokenClient,
  grant: Readonly<Record<string, string | undefined>>,
): Promise<McpTokens> {
  const { clientId = defaultClientId, clientSecret, resourceUri, scopes, tokenEndpoint = '' } = client
  // Has to come before the request, because the code, the verifier and the client secret all
  // travel in its body.
  if (!parseSecureOAuthUrl(tokenEndpoint)) throw new Error('MCP OAuth tokenEndpoint must use HTTPS (or loopback HTTP).')
  const fields = {
    client_id: clientId,
    scope: joinScopes(scopes),
    resource: resourceUri,
    client_secret: clientSecret?.trim(),
  }
  // The last resource wins on purpose: spreading fields alone would put the client's resourceUri
  // over the one the sign-in was started for. A refresh grant names no resource and falls back to
  // resourceUri.
  const form = { ...grant, ...fields, resource: grant.resource ?? resourceUri }
  // URLSearchParams would send a missing value as the text "undefined", so empty fields are
  // dropped first.
  const given = Object.entries(form).filter((field): field is [string, string] => Boolean(field[1]))
  const headers = { accept: 'application/json', 'content-type': 'application/x-www-form-urlencoded' }
  const request = { method: 'POST', headers, body: new URLSearchParams(given).toString() }
  const { body, ok, status } = await askOAuthServer(tokenEndpoint, request, 15_000).catch((error) => {
    if (error instanceof AnswerTooLarge) throw new Error('MCP OAuth token response exceeded maximum allowed size.')
    throw error
  })
  if (status >= 300 && status < 400) throw new Error('MCP OAuth token endpoint redirected unexpectedly.')
  if (!ok || !body) {
    // Only a code from knownErrors is quoted: "invalid_grant" shows as itself, while an unfamiliar
    // one with status 400 shows as "http_400".
    const code = trimmedTextOf(body?.error) ?? ''
    throw new Error(`MCP OAuth token exchange failed (${knownErrors.includes(code) ? code : `http_${status}`}).`)
  }
  const accessToken = trimmedTextOf(body.access_token)
  if (!accessToken) throw new Error('MCP OAuth token response did not include an access_token.')
  const refreshToken = trimmedTextOf(body.refresh_token)
  const lifetime = numberOf(body.expires_in) ?? 0
  // Lifetimes count seconds, so 3600 puts the expiry 3,600,000 ms from now. Without a scope in the
  // answer, the scopes that were asked for are taken as granted.
  return {
    accessToken,
    ...(refreshToken && { refreshToken }),
    scopes: trimmedTextOf(body.scope)?.split(/\s+/) ?? scopes ?? [],
    ...(lifetime > 0 && { expiresAtMs: Math.round(Date.now() + lifetime * 1000) }),
  }
}
