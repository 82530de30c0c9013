/*
 * Turns two untyped answers, one about connectors and one about their tools, into a single
 * `ProjectMcpState`. Connectors are decoded against a schema, while tools and sign-in challenges
 * are read field by field so that missing names can be filled in. Either way a reader gives null
 * for an entry that it can't use, and that entry is left out without failing the rest.
 */
import { Option, Schema } from 'effect'
import { listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { flag, maybe, number, oneOf, record, text, texts } from '../contract/fields.ts'

/** MCP servers elsewhere that a project uses, with their tools. */

const connector = {
  ...text('id name url'),
  ...flag('enabled'),
  authMode: oneOf('oauth bearer none'),
  ...maybe({
    ...flag('hasBearerToken hasOAuthToken hasRefreshToken'),
    ...text('protocolPreference'),
    ...texts('scopes'),
    ...number('updatedAtMs'),
  }),
}

/** `hasToken`: the cloud keeps a credential for it. */
export const ProjectMcpConnector = record({ ...connector, ...flag('hasToken') })
export interface ProjectMcpConnector extends Schema.Schema.Type<typeof ProjectMcpConnector> {}

export const McpConnectorTool = record({
  ...text('connectorId connectorName qualifiedName name'),
  ...maybe(text('description protocolVersion')),
})
export interface McpConnectorTool extends Schema.Schema.Type<typeof McpConnectorTool> {}

/** The person has to sign in there first. */
export const McpAuthChallenge = record(text('connectorId connectorName authorizeUrl reason'))
export interface McpAuthChallenge extends Schema.Schema.Type<typeof McpAuthChallenge> {}

export interface ProjectMcpState {
  readonly connectors: readonly ProjectMcpConnector[]
  readonly tools: readonly McpConnectorTool[]
  readonly authChallenges: readonly McpAuthChallenge[]
  /**
   * Only the first usable message is kept; null when there is none.
   */
  readonly error: string | null
}

/**
 * Differs from `ProjectMcpConnector` only in that `hasToken` may be missing, which
 * `normalizeMcpConnector` then fills in.
 */
const ToldConnector = record({ ...connector, ...maybe(flag('hasToken')) })
const readConnector = Schema.decodeUnknownOption(ToldConnector)

/** Null when it can't be read. */
export function normalizeMcpConnector(value: unknown): ProjectMcpConnector | null {
  const told = Option.getOrNull(readConnector(value))
  // With `??` a stated false stands, even beside `hasOAuthToken: true`. The closing `|| false`
  // makes a boolean of two missing flags. A refresh token alone doesn't count.
  return told && { ...told, hasToken: told.hasToken ?? (told.hasBearerToken || told.hasOAuthToken || false) }
}

/** Puts together what the cloud answers about the connectors and about their tools. */
export function toProjectMcpState(connectors: unknown, tools: unknown): ProjectMcpState {
  const told = recordOf(tools)
  return {
    connectors: listOf(recordOf(connectors)?.connectors, normalizeMcpConnector),
    tools: listOf(told?.tools, readTool),
    authChallenges: listOf(told?.authRequired, readChallenge),
    error: listOf(told?.errors, (entry) => trimmedTextOf(recordOf(entry)?.message))[0] ?? null,
  }
}

function readTool(value: unknown): McpConnectorTool | null {
  const told = recordOf(value)
  const connectorId = textOf(told?.connectorId)
  const name = textOf(told?.name)
  // Both are needed because the fallbacks are built from them: `docs` and `search` give the
  // qualified name `docs__search`.
  if (connectorId === undefined || name === undefined) return null
  const description = textOf(told?.description)
  const protocolVersion = textOf(told?.protocolVersion)
  return {
    connectorId,
    connectorName: textOf(told?.connectorName) ?? connectorId,
    qualifiedName: textOf(told?.qualifiedName) ?? `${connectorId}__${name}`,
    name,
    ...(description !== undefined && { description }),
    ...(protocolVersion !== undefined && { protocolVersion }),
  }
}

function readChallenge(value: unknown): McpAuthChallenge | null {
  const told = recordOf(value)
  const connectorId = textOf(told?.connectorId)
  const authorizeUrl = textOf(told?.authorizeUrl)
  // Without an address there is nowhere to sign in, so the entry is dropped; a missing name or
  // reason only gets a default.
  if (connectorId === undefined || authorizeUrl === undefined) return null
  return {
    connectorId,
    connectorName: textOf(told?.connectorName) ?? connectorId,
    authorizeUrl,
    reason: textOf(told?.reason) ?? 'OAuth authorization required',
  }
}
