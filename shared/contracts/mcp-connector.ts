/** An MCP server as the settings list it. */
export interface McpConnector {
  id: string
  name: string
  enabled: boolean
}
