import type { DiscoveredMcpServer, McpValueEntry } from '#shared/contracts/mcp-connector.ts'
import { type JsonRecord, listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { isEnvironmentReference } from '../store/environment-reference.ts'

/** A server as one file defines it. Of secrets only the names are kept. */
export type ServerDefinition = Omit<DiscoveredMcpServer, 'key' | 'sources' | 'alreadyManaged'> & {
  readonly project?: string
  /** Where it is started there, and looks for its files. */
  readonly cwd?: string
}

/** The `mcpServers` of a configuration file, as most agents write them. */
export const readServers = (file: unknown, project?: string): ServerDefinition[] =>
  Object.entries(recordOf(recordOf(file)?.mcpServers) ?? {}).flatMap(([name, entry]) => {
    const definition = readServer(name, entry)
    return definition ? [{ ...definition, ...(project !== undefined && { project }) }] : []
  })

/** Claude Code also keeps servers for each project. */
export const readServersAndProjects = (file: unknown): ServerDefinition[] => [
  ...readServers(file),
  ...Object.entries(recordOf(recordOf(file)?.projects) ?? {}).flatMap(([project, entry]) =>
    readServers(entry, project),
  ),
]

const known = [
  ...['type', 'transport', 'command', 'args', 'env', 'url', 'serverUrl', 'httpUrl', 'sseUrl', 'headers'],
  ...['disabled', 'enabled'],
]

function readServer(key: string, value: unknown): ServerDefinition | null {
  const entry = recordOf(value)
  const name = key.trim()
  if (!entry || !name) return null
  const facts = { name, ...commonFacts(entry, known) }

  const command = trimmedTextOf(entry.command)
  if (command) return localServer(facts, { command, args: entry.args, env: valueEntries(entry.env) })

  const kind = (textOf(entry.type) ?? textOf(entry.transport))?.trim().toLowerCase()
  const httpUrl = trimmedTextOf(entry.httpUrl)
  const url = trimmedTextOf(entry.url) ?? trimmedTextOf(entry.serverUrl)
  const sseUrl = trimmedTextOf(entry.sseUrl)
  if (!httpUrl && (kind === 'sse' || (!url && sseUrl))) return eventStreamServer(facts, url ?? sseUrl)
  const address = httpUrl ?? url
  return address ? remoteServer(facts, address, valueEntries(entry.headers)) : null
}

type Facts = Pick<ServerDefinition, 'name' | 'dropped' | 'disabled' | 'cwd'>

export const commonFacts = (entry: JsonRecord, knownKeys: readonly string[]) => ({
  dropped: Object.keys(entry).filter((key) => !knownKeys.includes(key)),
  disabled: entry.disabled === true || entry.enabled === false,
  cwd: trimmedTextOf(entry.cwd),
})

export const localServer = (
  facts: Facts,
  { command, args, env }: { readonly command: string; readonly args: unknown; readonly env: readonly McpValueEntry[] },
): ServerDefinition => ({
  ...facts,
  transport: 'stdio',
  command,
  args: listOf(args, textOf),
  env,
  valuesToEnter: secretNames(env),
})

export function remoteServer(facts: Facts, address: string, headers: readonly McpValueEntry[]): ServerDefinition {
  const { url, hadPassword } = withoutPassword(address)
  return { ...facts, transport: 'http', url, headers, valuesToEnter: secretNames(headers, hadPassword) }
}

/** Speaks a version of the protocol that has been given up. */
export function eventStreamServer(facts: Facts, address = ''): ServerDefinition {
  const { url, hadPassword } = withoutPassword(address)
  return { ...facts, unsupported: 'sse', ...(url && { url }), valuesToEnter: secretNames([], hadPassword) }
}

export const valueEntries = (values: unknown): McpValueEntry[] =>
  Object.entries(recordOf(values) ?? {}).flatMap(([key, value]) => {
    const name = key.trim()
    if (!name || typeof value !== 'string') return []
    // What is empty there is no secret, and nobody could type it in.
    const sensitive = value.trim() !== '' && !isEnvironmentReference(value)
    return [{ name, value: sensitive ? '' : value, sensitive }]
  })

const secretNames = (values: readonly McpValueEntry[], hadPassword = false): string[] => {
  const names = values.filter(({ sensitive }) => sensitive).map(({ name }) => name)
  return [...new Set([...(hadPassword ? ['Authorization'] : []), ...names])]
}

function withoutPassword(address: string): { readonly url: string; readonly hadPassword: boolean } {
  const url = URL.parse(address)
  if (!url?.username && !url?.password) return { url: address, hadPassword: false }
  url.username = ''
  url.password = ''
  return { url: url.href, hadPassword: true }
}
