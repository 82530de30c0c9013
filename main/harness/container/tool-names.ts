/** Tools that work in a session's container instead of on this computer, by the names that models and people know. */
const proxies: ReadonlyMap<string, string> = new Map(
  ['read', 'write', 'edit', 'glob', 'grep'].map((name) => [name, `__vx_container_${name}__`]),
)
const publicNames = new Map([...proxies].map(([name, proxy]) => [proxy, name]))

/** Undefined for tools that have no place in a container. */
export const toContainerProxyTool = (tool: string): string | undefined => proxies.get(tool)

/** Any other name stays. */
export const toPublicToolName = (tool: string): string => publicNames.get(tool) ?? tool
