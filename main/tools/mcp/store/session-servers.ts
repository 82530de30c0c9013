import type { McpServerRecord } from '#shared/contracts/mcp-connector.ts'

/** Ids or names of servers that one session has, or hasn't, whatever the settings say. */
export interface SessionToolOverrides {
  readonly enabledServerIds?: readonly string[]
  readonly disabledServerIds?: readonly string[]
}

export interface SessionServersOptions {
  readonly servers: readonly McpServerRecord[]
  readonly excludedServerIds?: ReadonlySet<string>
  readonly overrides?: SessionToolOverrides
  /** In lower case: servers that the agent is configured with itself. */
  readonly nativeNames?: ReadonlySet<string>
}

/** The servers that a session may use. */
export function filterSessionMcpServers(options: SessionServersOptions): readonly McpServerRecord[] {
  const { servers, excludedServerIds, overrides, nativeNames } = options
  return servers.filter((server) => {
    if (nativeNames?.has(server.name.trim().toLowerCase())) return false
    if (isListed(server, overrides?.disabledServerIds)) return false
    return isListed(server, overrides?.enabledServerIds) || (server.enabled && !excludedServerIds?.has(server.id))
  })
}

export function isListed({ id, name }: McpServerRecord, list: readonly string[] = []): boolean {
  const listed = list.map((entry) => entry.trim()).filter(Boolean)
  return [id, name, name.trim().toLowerCase()].some((known) => listed.includes(known))
}
