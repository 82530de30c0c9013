import { Schema } from 'effect'

/** Browsers in which the person is signed in somewhere, lent to agents. */

export const BrowserSessionStatus = Schema.Literals(['awaiting_signin', 'active', 'revoked', 'expired'])
export type BrowserSessionStatus = typeof BrowserSessionStatus.Type

/** Where the sign-in is kept. */
export const BrowserStorageMode = Schema.Literals(['encrypted_vault', 'ephemeral', 'desktop_profile'])
export type BrowserStorageMode = typeof BrowserStorageMode.Type

/** Where the browser runs. */
export const BrowserHostKind = Schema.Literals(['cloud_cdp', 'desktop_host'])
export type BrowserHostKind = typeof BrowserHostKind.Type

export const BrowserSession = Schema.Struct({
  sessionId: Schema.String,
  accountId: Schema.String,
  /** The site that it is signed in to. */
  origin: Schema.String,
  label: Schema.String,
  status: BrowserSessionStatus,
  storageMode: BrowserStorageMode,
  hostKind: BrowserHostKind,
  lastUsedAtMs: Schema.Number,
  createdAtMs: Schema.Number,
  expiresAtMs: Schema.NullOr(Schema.Number),
  cookieCount: Schema.Number,
  /** Further sites that agents may visit with it. */
  grantedOrigins: Schema.optional(Schema.Array(Schema.String)),
  previewSessionId: Schema.optional(Schema.String),
})
export interface BrowserSession extends Schema.Schema.Type<typeof BrowserSession> {}

export const BrowserSessionPolicy = Schema.Struct({
  managed: Schema.Boolean,
  allowExternalBrowserSessions: Schema.Boolean,
  /** Null allows every one. */
  allowedBrowserOrigins: Schema.NullOr(Schema.Array(Schema.String)),
})
export interface BrowserSessionPolicy extends Schema.Schema.Type<typeof BrowserSessionPolicy> {}

export const BrowserSessionsSnapshot = Schema.Struct({
  sessions: Schema.Array(BrowserSession),
  policy: BrowserSessionPolicy,
  checkedAtMs: Schema.Number,
})
export interface BrowserSessionsSnapshot extends Schema.Schema.Type<typeof BrowserSessionsSnapshot> {}

/** What is known before the cloud has answered. Each caller gets lists of its own. */
export const noBrowserSessions = (): BrowserSessionsSnapshot => ({
  sessions: [],
  policy: { managed: false, allowExternalBrowserSessions: true, allowedBrowserOrigins: null },
  checkedAtMs: 0,
})

/** A site that agents may visit with a session, and who allowed it. */
export const BrowserOriginGrant = Schema.Struct({
  origin: Schema.String,
  grantedAtMs: Schema.Number,
  grantedBy: Schema.String,
  allowSubdomains: Schema.optional(Schema.Boolean),
  note: Schema.optional(Schema.String),
})
export interface BrowserOriginGrant extends Schema.Schema.Type<typeof BrowserOriginGrant> {}

/** Asks the person to sign in, in a session that waits for it. */
export const BrowserSignInRequest = Schema.Struct({
  sessionId: Schema.String,
  origin: Schema.String,
  label: Schema.String,
  status: BrowserSessionStatus,
  hostKind: BrowserHostKind,
  signInUrl: Schema.String,
  prompt: Schema.String,
})
export interface BrowserSignInRequest extends Schema.Schema.Type<typeof BrowserSignInRequest> {}

export interface BrowserSessionCreateInput {
  readonly url: string
  readonly label?: string
  readonly hostKind?: BrowserHostKind
  readonly storageMode?: BrowserStorageMode
  readonly previewSessionId?: string
  /** How long it lives. */
  readonly ttlMs?: number
}

/** A sign-in that is brought along from another browser. */
export interface BrowserSessionImportInput {
  readonly cookies: readonly BrowserCookie[]
  readonly localStorage?: Readonly<Record<string, string>>
  readonly grantedOrigins?: readonly string[]
  readonly label?: string
  readonly expiresAtMs?: number
}

export interface BrowserCookie {
  readonly name: string
  readonly value: string
  readonly domain: string
  readonly path: string
  readonly secure?: boolean
  readonly httpOnly?: boolean
  readonly sameSite?: 'Strict' | 'Lax' | 'None'
  readonly expires?: number
}
