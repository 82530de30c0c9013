/*
 * Turns a row of the server table into the record that the rest of the program reads, and reads
 * sign-in settings given from outside. Columns with JSON go through small readers that give
 * undefined when nothing usable is stored, and `serverRecord` then leaves the member out. Secret
 * values don't pass through here: the secret store is asked for key names alone.
 */
import type { McpOAuthSettings, McpServerRecord } from '#shared/contracts/mcp-connector.ts'
import { listOf, numberOf, parseRecord, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import type { ServerSecrets } from './server-secrets.ts'

/** A server as the table keeps it. `args_json` and `url` often hold tokens, so they are sealed. */
export interface ServerRow {
  readonly id: string
  readonly name: string
  readonly display_name: string
  readonly transport: string
  readonly command: string | null
  readonly args_json: string | null
  readonly url: string | null
  readonly headers_json: string | null
  readonly env_json: string | null
  readonly enabled: number
  readonly catalog_id: string | null
  readonly oauth_json: string | null
  readonly has_access_token: number
  readonly created_at_ms: number
  readonly updated_at_ms: number
}

/**
 * Takes `args_json` and `url` as they stand in the row and opens nothing itself. Spreading null,
 * an empty text or undefined adds no member, so a `command` of null is absent from the record
 * rather than null. An unknown `transport` becomes `http`. A token counts as present by the flag
 * or by a stored secret: `has_access_token` 0 with one `token` key still gives true.
 */
export function serverRecord(row: ServerRow, secrets: Pick<ServerSecrets, 'keys'>): McpServerRecord {
  const { id, name, command, url, catalog_id: catalogId } = row
  const args = readArguments(row.args_json)
  const headers = readReferences(row.headers_json)
  const env = readReferences(row.env_json)
  const oauth = readOAuthSettings(row.oauth_json)
  const secretHeaderKeys = secrets.keys(id, 'header')
  const secretEnvKeys = secrets.keys(id, 'env')
  return {
    id,
    name,
    displayName: row.display_name,
    transport: row.transport === 'stdio' || row.transport === 'sse' ? row.transport : 'http',
    ...(command && { command }),
    ...(args && { args }),
    ...(url && { url }),
    ...(headers && { headers }),
    ...(env && { env }),
    enabled: row.enabled !== 0,
    ...(catalogId && { catalogId }),
    ...(oauth && { oauth }),
    hasAccessToken: row.has_access_token !== 0 || secrets.keys(id, 'token').length > 0,
    ...(secretHeaderKeys.length > 0 && { secretHeaderKeys }),
    ...(secretEnvKeys.length > 0 && { secretEnvKeys }),
    createdAtMs: row.created_at_ms,
    updatedAtMs: row.updated_at_ms,
  }
}

function readArguments(json: string | null): string[] | undefined {
  // Wrapping makes the bare array a member of a record: `["-y"]` is parsed as `{"args":["-y"]}`.
  // Valid JSON that isn't an array, such as `{}`, fails the check below and gives undefined.
  const wrapped = json ? parseRecord(`{"args":${json}}`) : undefined
  return Array.isArray(wrapped?.args) ? listOf(wrapped.args, textOf) : undefined
}

function readReferences(json: string | null): Record<string, string> | undefined {
  const stored = json ? parseRecord(json) : undefined
  if (!stored) return undefined
  // Entries without a text value drop out one by one. If all of them do, the result is an empty
  // object, which is truthy, so the record still gets the member.
  return Object.fromEntries(Object.entries(stored).filter((entry): entry is [string, string] => !!textOf(entry[1])))
}

/** What others may set of a server's sign-in; the rest is learned. */
export function parseMcpOAuthConfig(given: unknown): McpOAuthSettings | undefined {
  const told = recordOf(given)
  if (!told) return undefined
  // Other members are ignored, so a caller can't set `registrationEndpoint`, `redirectUri` or the
  // times this way.
  const names = ['issuer', 'authorizationEndpoint', 'tokenEndpoint', 'clientId'] as const
  const texts = names.flatMap((name) => [[name, trimmedTextOf(told[name])] as const]).filter(([, text]) => text)
  return {
    ...Object.fromEntries(texts),
    ...(Array.isArray(told.scopes) && { scopes: listOf(told.scopes, trimmedTextOf) }),
  }
}

function readOAuthSettings(json: string | null): McpOAuthSettings | undefined {
  const stored = json ? parseRecord(json) : undefined
  if (!stored) return undefined
  const texts = ['issuer', 'authorizationEndpoint', 'tokenEndpoint', 'registrationEndpoint'] as const
  const others = ['redirectUri', 'resourceUri', 'clientId'] as const
  const times = ['connectedAtMs', 'expiresAtMs'] as const
  // Unlike the settings given from outside, stored ones include what was learned during sign-in.
  // `hasClientSecret` counts when it is exactly true; false, 1 or "true" become undefined and
  // disappear below.
  const members = [
    ...[...texts, ...others].map((name) => [name, trimmedTextOf(stored[name])]),
    ...times.map((name) => [name, numberOf(stored[name])]),
    ['hasClientSecret', stored.hasClientSecret === true || undefined],
    ['scopes', Array.isArray(stored.scopes) ? listOf(stored.scopes, trimmedTextOf) : undefined],
  ]
  return Object.fromEntries(members.filter(([, value]) => value !== undefined))
}
