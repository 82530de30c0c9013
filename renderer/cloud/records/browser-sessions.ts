import { Schema } from 'effect'

/** Browsers in which the person is signed in somewhere, lent to agents. */

export const BrowserSession = Schema.Struct({
  sessionId: Schema.String,
  accountId: Schema.String,
  /** The site that it is signed in to. */
  origin: Schema.String,
  label: Schema.String,
  status: Schema.Literals(['awaiting_signin', 'active', 'revoked', 'expired']),
  storageMode: Schema.Literals(['encrypted_vault', 'ephemeral', 'desktop_profile']),
  hostKind: Schema.Literals(['cloud_cdp', 'desktop_host']),
  lastUsedAtMs: Schema.Number,
  createdAtMs: Schema.Number,
  expiresAtMs: Schema.NullOr(Schema.Number),
  cookieCount: Schema.Number,
  /** Further sites that agents may visit with it. */
  grantedOrigins: Schema.optional(Schema.Array(Schema.String)),
  previewSessionId: Schema.optional(Schema.String),
})
export interface BrowserSession extends Schema.Schema.Type<typeof BrowserSession> {}

export const BrowserSessionsSnapshot = Schema.Struct({
  sessions: Schema.Array(BrowserSession),
  policy: Schema.Struct({
    managed: Schema.Boolean,
    allowExternalBrowserSessions: Schema.Boolean,
    /** Null allows every one. */
    allowedBrowserOrigins: Schema.NullOr(Schema.Array(Schema.String)),
  }),
  checkedAtMs: Schema.Number,
})
export interface BrowserSessionsSnapshot extends Schema.Schema.Type<typeof BrowserSessionsSnapshot> {}

export const noBrowserSessions: BrowserSessionsSnapshot = {
  sessions: [],
  policy: { managed: false, allowExternalBrowserSessions: true, allowedBrowserOrigins: null },
  checkedAtMs: 0,
}
