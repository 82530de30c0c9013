/*
 * Declares one table for four kinds of credential row and the internal functions that work on it.
 * A single row is read, deleted or consumed by `lookupKey`, while lists go by account and project.
 * The schema of a row is also the result of reads and writes, so `tokenEnc` is part of what these
 * functions return.
 */
import { docOf, group, internalMutation, internalQuery, table } from './define.ts'
import { flag, list, maybe, number, oneOf, orNull, record, text } from './fields.ts'

/** What projects need to reach MCP servers: connectors, their registrations and tokens, and sign-ins that are going on. */

const McpCredentialKind = oneOf('oauth_token client_registration pkce_state connector')

/**
 * All four kinds share one shape, so each row needs every text field whatever its kind.
 * `expiresAtMs` alone may be missing; `by_kind_expiresAt` orders the rows of one kind by it.
 */
const tables = {
  mcpCredentials: table(
    {
      ...text('lookupKey'),
      kind: McpCredentialKind,
      ...text('accountId projectId connectorId issuer resourceUri tokenEnc keyVersion'),
      ...maybe(number('expiresAtMs')),
      ...number('updatedMs'),
    },
    {
      by_lookupKey: 'lookupKey',
      by_account_project_kind: 'accountId projectId kind',
      by_account_project_resource: 'accountId projectId resourceUri',
      by_kind_expiresAt: 'kind expiresAtMs',
    },
  ),
}
const Credential = docOf(tables.mcpCredentials)

/**
 * `upsertCredentialInternal` takes the table's fields whole, so the caller also supplies
 * `updatedMs`. `consumePendingAuthInternal` is a mutation and not a query because reading a row
 * only once means changing what is stored.
 */
export const mcpCredentials = group('mcpCredentials', {
  tables,
  functions: {
    getCredentialInternal: internalQuery(text('lookupKey'), orNull(Credential)),
    listProjectConnectorsAndTokensInternal: internalQuery(
      text('accountId projectId'),
      record({ connectors: list(Credential), tokens: list(Credential) }),
    ),
    listTokensByResourceInternal: internalQuery(text('accountId projectId resourceUri'), list(Credential)),
    upsertCredentialInternal: internalMutation(tables.mcpCredentials.fields, Credential),
    deleteCredentialInternal: internalMutation(text('lookupKey'), record(flag('deleted'))),
    deleteConnectorCascadeInternal: internalMutation(
      text('lookupKey accountId projectId'),
      record({ ...flag('deleted'), ...number('purgedCount') }),
    ),
    /** Gives it once. */
    consumePendingAuthInternal: internalMutation(text('lookupKey'), orNull(Credential)),
  },
})
