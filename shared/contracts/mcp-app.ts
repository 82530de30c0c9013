import { Schema } from 'effect'

/** The MIME type of a document that an MCP server offers as a panel. */
export const MCP_APP_MIME_TYPE = 'text/html;profile=mcp-app'

/** The domains that a panel asks for, each list for one kind of use. */
export const McpAppCspDomains = Schema.Struct({
  connectDomains: Schema.optional(Schema.Array(Schema.String)),
  resourceDomains: Schema.optional(Schema.Array(Schema.String)),
  frameDomains: Schema.optional(Schema.Array(Schema.String)),
  baseUriDomains: Schema.optional(Schema.Array(Schema.String)),
})
export interface McpAppCspDomains extends Schema.Schema.Type<typeof McpAppCspDomains> {}

/** A panel that a tool call produced. `html` is the page itself when it came with the result. */
export const McpAppView = Schema.Struct({
  id: Schema.String,
  resourceUri: Schema.String,
  title: Schema.String,
  serverName: Schema.optional(Schema.String),
  connectorId: Schema.optional(Schema.String),
  toolName: Schema.optional(Schema.String),
  html: Schema.optional(Schema.String),
  toolResultJson: Schema.optional(Schema.String),
  prefersBorder: Schema.optional(Schema.Boolean),
  /** In CSS pixels. */
  initialHeight: Schema.optional(Schema.Number),
  csp: Schema.optional(McpAppCspDomains),
})
export interface McpAppView extends Schema.Schema.Type<typeof McpAppView> {}
