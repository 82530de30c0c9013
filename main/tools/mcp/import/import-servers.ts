import type { DiscoveredMcpServer, McpServerRecord } from '#shared/contracts/mcp-connector.ts'
import { booleanOf, type JsonRecord, listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { isEnvironmentReference } from '../store/environment-reference.ts'
import { type DesktopMcpStore, normalizeServerName } from '../store/mcp-store.ts'
import { parseMcpOAuthConfig } from '../store/server-rows.ts'
import { type AgentPlaces, discoverMcpConfigServers } from './discover-servers.ts'

export interface ImportResult {
  readonly imported: readonly McpServerRecord[]
  readonly skipped: readonly { readonly name: string; readonly reason: SkipReason }[]
  readonly revision: number
}
type SkipReason = 'missing_name' | 'unsupported_sse' | 'unsupported_transport'

export function discoverImportableMcpServers(
  store: Pick<DesktopMcpStore, 'listServers'>,
  { includeAlreadyManaged = true, ...places }: AgentPlaces & { readonly includeAlreadyManaged?: boolean } = {},
): DiscoveredMcpServer[] {
  const managed = new Set(store.listServers().map(({ name }) => name))
  return discoverMcpConfigServers(places)
    .map((server) => ({ ...server, alreadyManaged: managed.has(normalizeServerName(server.name)) }))
    .filter(({ alreadyManaged }) => includeAlreadyManaged || !alreadyManaged)
}

/**
 * Takes over what the person has picked: each entry holds the `server` that was found, what they have changed in it, and
 * the secrets that they typed in (`enteredValues`). The first one that can't be kept ends it; those before it stay.
 */
export function importDiscoveredMcpServers(store: DesktopMcpStore, entries: readonly JsonRecord[]): ImportResult {
  const imported: McpServerRecord[] = []
  const skipped: ImportResult['skipped'][number][] = []
  for (const entry of entries) {
    const given: JsonRecord = { ...recordOf(entry.server), ...entry }
    const name = trimmedTextOf(given.name)
    const reason = name ? refusalOf(given) : 'missing_name'
    if (!name || reason) skipped.push({ name: name ?? '<unnamed>', reason: reason ?? 'missing_name' })
    else imported.push(importServer(store, name, given))
  }
  return { imported, skipped, revision: store.getRevision() }
}

function refusalOf({ transport, unsupported }: JsonRecord): SkipReason | undefined {
  if (unsupported === 'sse' || transport === 'sse') return 'unsupported_sse'
  return transport === 'stdio' || transport === 'http' ? undefined : 'unsupported_transport'
}

function importServer(store: DesktopMcpStore, name: string, given: JsonRecord): McpServerRecord {
  const transport = given.transport === 'stdio' ? 'stdio' : 'http'
  const { id } = store.upsertServer({
    name,
    transport,
    displayName: trimmedTextOf(given.displayName) ?? name,
    command: textOf(given.command),
    args: Array.isArray(given.args) ? listOf(given.args, textOf) : undefined,
    url: textOf(given.url),
    headers: referencesIn(given.headers),
    env: referencesIn(given.env),
    enabled: booleanOf(given.enabled) ?? (given.disabled !== true && !isOfStrangers(given)),
    oauth: parseMcpOAuthConfig(given.oauth),
  }).server

  for (const [label, value] of Object.entries({ ...recordOf(given.secrets), ...recordOf(given.enteredValues) })) {
    const key = label.replace(/\s+header$/i, '').trim()
    const typed = textOf(value)?.trim()
    if (!key || !typed) continue
    if (transport === 'stdio') store.secrets.set(id, 'env', key, typed)
    else store.keepHeader(id, key, isBareToken(key, typed) ? `Bearer ${typed}` : typed)
  }
  const accessToken = trimmedTextOf(given.accessToken)
  if (accessToken) store.keepServerToken(id, accessToken)
  return store.getServer(id)!
}

/** Whoever made the open folder chose this server, and it may run any program. The person has to switch it on. */
const isOfStrangers = ({ sources }: JsonRecord): boolean =>
  Array.isArray(sources) && sources.length > 0 && sources.every((source) => recordOf(source)?.ofWorkspace === true)

const isBareToken = (header: string, value: string) =>
  header.toLowerCase() === 'authorization' && !/^(Bearer|Basic|Token)\s/i.test(value)

/** Secrets of other agents' files are never taken over; only what the person types in counts. */
function referencesIn(values: unknown): Record<string, string> | undefined {
  if (values === undefined) return undefined
  const pairs = Array.isArray(values)
    ? listOf(values, recordOf).map(({ name, value, sensitive }) => [name, sensitive === true ? '' : value])
    : Object.entries(recordOf(values) ?? {})
  return Object.fromEntries(
    pairs.filter(([name, value]) => textOf(name) && isEnvironmentReference(textOf(value) ?? '')),
  )
}
