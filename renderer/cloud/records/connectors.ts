/*
 * Describes the providers that can be connected, the connections an account has, and the snapshot
 * that holds both. Each schema shares its name with the type derived from it, so a field is
 * changed in the schema and the type follows. `CONNECTOR_PROVIDERS` is the fixed table from which
 * `defaultConnectors` builds a snapshot with no connections. The two OAuth interfaces are plain
 * types, so nothing here checks their values at run time.
 */
import { Schema } from 'effect'
import { texts } from '#shared/json/schemas.ts'

/** Apps that a person connects to the account, so that agents can read mail, calendars and notes. */

export const ConnectorProvider = Schema.Literals(['google_workspace', 'slack', 'notion'])
/**
 * A provider added to the literals also needs an entry in `CONNECTOR_PROVIDERS`. That table is an
 * array, so the compiler doesn't notice when one is absent.
 */
export type ConnectorProvider = typeof ConnectorProvider.Type

export const ConnectorConnectionStatus = Schema.Literals(['connected', 'pending', 'revoked', 'error'])
export type ConnectorConnectionStatus = typeof ConnectorConnectionStatus.Type

export const ConnectorProviderInfo = Schema.Struct({
  provider: ConnectorProvider,
  displayName: Schema.String,
  shortLabel: Schema.String,
  capabilitiesLabel: Schema.String,
  authorizeEndpoint: Schema.String,
  tokenEndpoint: Schema.String,
  revokeEndpoint: Schema.String,
  defaultScopes: texts,
  supportsPkceS256: Schema.Boolean,
})
export interface ConnectorProviderInfo extends Schema.Schema.Type<typeof ConnectorProviderInfo> {}

/**
 * `grantedScopes` is kept apart from the provider's `defaultScopes`, since a sign-in may ask for
 * others. `expiresAtMs` may be null, but the key has to be there.
 */
export const ConnectorConnection = Schema.Struct({
  connectionId: Schema.String,
  accountId: Schema.String,
  provider: ConnectorProvider,
  displayName: Schema.String,
  accountLabel: Schema.String,
  grantedScopes: texts,
  status: ConnectorConnectionStatus,
  connectedAtMs: Schema.Number,
  expiresAtMs: Schema.NullOr(Schema.Number),
})
export interface ConnectorConnection extends Schema.Schema.Type<typeof ConnectorConnection> {}

export const ConnectorsSnapshot = Schema.Struct({
  connections: Schema.Array(ConnectorConnection),
  /** Those that can be connected. */
  providers: Schema.Array(ConnectorProviderInfo),
  checkedAtMs: Schema.Number,
})
export interface ConnectorsSnapshot extends Schema.Schema.Type<typeof ConnectorsSnapshot> {}

/** How a sign-in with a provider begins, and what it comes back with. */
export interface ConnectorOAuthStart {
  /** Instead of the provider's default ones. */
  readonly scopes?: readonly string[]
  /**
   * OAuth wants the same address again when the code is exchanged, if one was sent at the start.
   */
  readonly redirectUri?: string
  readonly publicOrigin?: string
  /** The account that the provider offers first. */
  readonly accountHint?: string
  /** Where the person is led afterwards. */
  readonly returnTo?: string
}

export interface ConnectorOAuthCallback {
  /**
   * The provider hands this back as it was sent, which ties the callback to the sign-in that was
   * begun.
   */
  readonly state: string
  /**
   * Exchanged for tokens at the provider's `tokenEndpoint`; by the OAuth standard it works only
   * once.
   */
  readonly code: string
}

/**
 * Only the last part of each scope. Google names scopes by full address, so the table puts the
 * common beginning in front, while the other providers' short names go in as they are.
 */
const googleScopes = ['gmail.readonly', 'gmail.compose', 'calendar.readonly', 'calendar.events', 'drive.readonly']

/**
 * `readonly` binds only the compiler, and the array isn't frozen, so callers that need lists of
 * their own should use `defaultConnectors`. Entries must stay plain data, because
 * `structuredClone` throws on functions.
 */
export const CONNECTOR_PROVIDERS: readonly ConnectorProviderInfo[] = [
  {
    provider: 'google_workspace',
    displayName: 'Google Workspace (Gmail · Calendar · Drive)',
    shortLabel: 'Google Workspace',
    capabilitiesLabel: 'Gmail · Calendar · Drive',
    authorizeEndpoint: 'https://accounts.google.com/o/oauth2/v2/auth',
    tokenEndpoint: 'https://oauth2.googleapis.com/token',
    revokeEndpoint: 'https://oauth2.googleapis.com/revoke',
    defaultScopes: googleScopes.map((scope) => `https://www.googleapis.com/auth/${scope}`),
    supportsPkceS256: true,
  },
  {
    provider: 'slack',
    displayName: 'Slack',
    shortLabel: 'Slack',
    capabilitiesLabel: 'Channels · Messages',
    authorizeEndpoint: 'https://slack.com/oauth/v2/authorize',
    tokenEndpoint: 'https://slack.com/api/oauth.v2.access',
    revokeEndpoint: 'https://slack.com/api/auth.revoke',
    defaultScopes: ['channels:read', 'channels:history', 'im:read', 'users:read'],
    supportsPkceS256: true,
  },
  {
    provider: 'notion',
    displayName: 'Notion',
    shortLabel: 'Notion',
    capabilitiesLabel: 'Pages · Databases',
    authorizeEndpoint: 'https://api.notion.com/v1/oauth/authorize',
    tokenEndpoint: 'https://api.notion.com/v1/oauth/token',
    revokeEndpoint: 'https://api.notion.com/v1/oauth/revoke',
    defaultScopes: ['read_content', 'update_content', 'insert_content'],
    supportsPkceS256: true,
  },
]

/** What is known before the cloud has answered. Each caller gets lists of its own. */
export const defaultConnectors = (): ConnectorsSnapshot => ({
  connections: [],
  providers: structuredClone(CONNECTOR_PROVIDERS),
  checkedAtMs: 0,
})
