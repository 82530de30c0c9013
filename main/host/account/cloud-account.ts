/** The person's account at the cloud, as the runtime uses it. */
export interface CloudAccount {
  readonly apiOrigin: string
  readonly currentSession: CloudSession | null
  readonly isAuthenticated: boolean
  /** Null: signed out. Gives the way to stop listening. */
  onSessionChange(listener: (session: CloudSession | null) => void): () => void
  /** A value for the `Authorization` header that is still good. */
  getFreshAuthHeader(options?: { readonly force: boolean }): Promise<string | null>
  verifyOrRefreshSessionWithStatus(): Promise<{ readonly session: CloudSession | null; readonly offline: boolean }>

  startMagicAuth(email: string): Promise<AccountAnswer>
  verifyMagicAuth(email: string, code: string): Promise<SignInResult>
  startOAuth(provider: string, emailHint?: string): Promise<SignInResult>
  /** Whoever goes on without it may leave the browser's page open. */
  cancelOAuth(): void
  logout(): Promise<void>

  getSyncToken(force: boolean): Promise<AccountAnswer>
  getCreditsStatus(teamId?: string): Promise<AccountAnswer>
  startGitHubConnect(): Promise<AccountAnswer>
  /** Only routes that pages may use. */
  cloudApiRequest(
    method: string,
    path: string,
    payload?: Readonly<Record<string, unknown>>,
    /** The cloud does what is asked with one key only once. */
    idempotencyKey?: string,
  ): Promise<AccountAnswer>

  setGitHubCallbackHandler(callback: () => void): void
  handleDeepLink(link: string): void
  dispose(): void
}

export interface CloudSession {
  readonly origin: string
  readonly accountId: string
  /** May be empty. */
  readonly email: string
  readonly label: string
  readonly workosUserId?: string
  readonly accessToken: string
  readonly refreshToken: string
  readonly expiresAtMs: number
}

export interface SignInResult {
  readonly ack: AccountAnswer
  readonly session: CloudSession | null
}

/** Goes to the page as it is. */
export interface AccountAnswer {
  readonly ok: boolean
  readonly [field: string]: unknown
}
