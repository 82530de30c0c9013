/*
 * Finds the endpoints, client and scopes needed to sign in to an MCP server, starting from nothing
 * but its address. It first asks the server which authorization server it relies on, then reads
 * what that one publishes, and registers a client only if neither the caller nor the known
 * settings have a fitting one. Metadata that can't be fetched counts as absent, so the search
 * moves on to the next place. Only missing endpoints and a failed registration end it with an
 * error.
 */
import type { McpOAuthSettings } from '#shared/contracts/mcp-connector.ts'
import { type JsonRecord, listOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { parseSecureOAuthUrl } from '../secure-url.ts'
import { defaultClientId } from './authorize-url.ts'
import { fetchOAuthMetadataJson } from './oauth-request.ts'
import { type RegisteredClient, registerClient } from './register-client.ts'

export interface EndpointSearch {
  /** The MCP server's address. */
  readonly resourceUrl: string
  readonly redirectUri: string
  readonly known?: McpOAuthSettings
  /** Chosen by the caller. */
  readonly clientId?: string
  readonly scopes?: readonly string[]
}

export type DiscoveredEndpoints = Required<
  Pick<McpOAuthSettings, 'issuer' | 'authorizationEndpoint' | 'tokenEndpoint' | 'resourceUri' | 'scopes'>
> &
  Pick<McpOAuthSettings, 'registrationEndpoint'> &
  RegisteredClient

/** Finds out where people sign in to a server, and registers there if need be. Fails with a message for people. */
export async function discoverMcpOAuthEndpoints(search: EndpointSearch): Promise<DiscoveredEndpoints> {
  const { known = {}, redirectUri, scopes = [] } = search
  const url = parseSecureOAuthUrl(search.resourceUrl)
  if (!url) throw new Error('MCP server URL must use HTTPS (or loopback HTTP) for OAuth login.')
  const resource = await describeResource(url)
  // Without a named authorization server, the MCP server's own address is searched.
  const base = resource.authorizationServer ?? url
  const server = await describeAuthorizationServer(base)

  // Each endpoint falls back by itself to the known settings, so these still serve when nothing is
  // published.
  const authorizationEndpoint = textOf(server?.authorization_endpoint) ?? known.authorizationEndpoint
  const tokenEndpoint = textOf(server?.token_endpoint) ?? known.tokenEndpoint
  if (
    !authorizationEndpoint ||
    !tokenEndpoint ||
    !parseSecureOAuthUrl(authorizationEndpoint) ||
    !parseSecureOAuthUrl(tokenEndpoint)
  ) {
    throw new Error(
      `Could not discover HTTPS OAuth endpoints for ${url.hostname}. Paste a personal access token instead.`,
    )
  }
  const registrationEndpoint = textOf(server?.registration_endpoint)
  // A registration address that fails the check counts as none, and then only an existing client
  // can help.
  const registration = parseSecureOAuthUrl(registrationEndpoint) ? registrationEndpoint : undefined
  const client = clientOf(search) ?? (await registerClient({ registration, redirectUri, server, host: url.hostname }))
  // The first list that isn't empty wins, and lists are not merged. With no scopes chosen or known
  // and a challenge naming 'read', the result is ['read'], whatever the metadata offers.
  const offered = [scopes, known.scopes, resource.challengedScopes, resource.scopes, textsIn(server?.scopes_supported)]
  return {
    issuer: textOf(server?.issuer) ?? known.issuer ?? base.origin,
    authorizationEndpoint,
    tokenEndpoint,
    ...(registration && { registrationEndpoint: registration }),
    ...client,
    scopes: offered.find((list) => list && list.length > 0) ?? [],
    resourceUri: resource.uri,
  }
}

/** A client that was registered for another way back isn't taken here. */
function clientOf({ clientId, known = {}, redirectUri }: EndpointSearch): RegisteredClient | undefined {
  if (clientId && clientId !== defaultClientId) return { clientId }
  // The default id means that nothing was registered yet. The way back must match exactly, port
  // included, because a registration names its redirect addresses.
  if (!known.clientId || known.clientId === defaultClientId || known.redirectUri !== redirectUri) return undefined
  return { clientId: known.clientId }
}

interface Resource {
  readonly uri: string
  readonly authorizationServer?: URL
  readonly scopes: readonly string[]
  /** Those that the server named when it turned us away. */
  readonly challengedScopes: readonly string[]
}

async function describeResource(url: URL): Promise<Resource> {
  const path = pathOf(url)
  const wellKnown = `${url.origin}/.well-known/oauth-protected-resource`
  let metadata = await firstOf(path ? [wellKnown + path, wellKnown] : [wellKnown], namesServers)
  let challengedScopes: readonly string[] = []
  // Only when the usual places give nothing is the server itself asked, as its refusal may say
  // where the metadata is.
  if (!metadata) {
    const challenge = await readChallenge(url)
    challengedScopes = challenge.scope?.split(/\s+/).filter(Boolean) ?? []
    metadata = await firstOf(challenge.resourceMetadata ? [challenge.resourceMetadata] : [], namesServers)
  }
  // Entries that fail the address check are passed over, and the first that is left is used.
  const [authorizationServer] = listOf(metadata?.authorization_servers, (server) => parseSecureOAuthUrl(textOf(server)))
  const uri = trimmedTextOf(metadata?.resource)
  return {
    uri: uri && parseSecureOAuthUrl(uri) ? uri.replace(/(?<!\/)\/+$/, '') : url.origin + path,
    ...(authorizationServer && { authorizationServer }),
    scopes: textsIn(metadata?.scopes_supported),
    challengedScopes,
  }
}

/**
 * Metadata without authorization servers doesn't help here, so the search goes on past it.
 */
const namesServers = ({ authorization_servers: servers }: JsonRecord) => Array.isArray(servers) && servers.length > 0

/** What a server says when it turns somebody away who hasn't signed in. */
async function readChallenge(url: URL): Promise<{ readonly scope?: string; readonly resourceMetadata?: string }> {
  try {
    const headers = { accept: 'application/json, text/event-stream' }
    const answer = await fetch(url, { headers, redirect: 'manual', signal: AbortSignal.timeout(10_000) })
    // Only the headers matter, and cancelling the body frees the connection; an event stream might
    // otherwise never end.
    await answer.body?.cancel()
    const challenge = answer.headers.get('www-authenticate') ?? ''
    // Reads quoted values only: from `Bearer scope="a b"` it takes 'a b'. An unquoted value counts
    // as missing.
    const parameter = (name: string) => new RegExp(`\\b${name}="([^"]*)"`, 'i').exec(challenge)?.[1]
    return { scope: parameter('scope'), resourceMetadata: parameter('resource_metadata') }
  } catch {
    // An unreachable or slow server is treated like one that said nothing.
    return {}
  }
}

function describeAuthorizationServer(base: URL): Promise<JsonRecord | undefined> {
  const path = pathOf(base)
  const [oauth, openId] = ['/.well-known/oauth-authorization-server', '/.well-known/openid-configuration']
  const own = path ? [oauth + path, openId + path, path + openId] : []
  return firstOf(
    [...own, oauth, openId].map((place) => base.origin + place),
    (found) => Boolean(textOf(found.authorization_endpoint) && textOf(found.token_endpoint)),
  )
}

/**
 * Asks one place after another, so the order of the list is the order of preference. Undefined
 * when none fits.
 */
async function firstOf(places: readonly string[], isIt: (found: JsonRecord) => boolean) {
  for (const place of places) {
    const found = await fetchOAuthMetadataJson(place)
    if (found && isIt(found)) return found
  }
}

/**
 * '/mcp//' becomes '/mcp' and '/' becomes ''. The lookbehind lets a match begin only at the first
 * slash of a run, which spares repeated scans of long runs.
 */
const pathOf = ({ pathname }: URL) => pathname.replace(/(?<!\/)\/+$/, '')
const textsIn = (list: unknown) => listOf(list, trimmedTextOf)
