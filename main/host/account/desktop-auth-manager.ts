import { unexplainedRefusal } from '#shared/http/unexplained-refusal.ts'
import { type JsonRecord, numberOf, textOf } from '#shared/json/fields.ts'
import { REALTIME_ORIGIN } from '#shared/net/cloud-origins.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { SecretSlot } from '../../base/settings/secret-slot.ts'
import { desktopShell } from '../../base/shell.ts'
import { AccountSession } from './account-session.ts'
import type { AccountAnswer, CloudAccount, CloudSession, SignInResult } from './cloud-account.ts'
import { type CloudAnswer, CloudApi, type CloudRequest, isGood, isRefusal, resolveApiOrigin } from './cloud-api.ts'
import { proxiedRequest } from './cloud-proxy.ts'
import { EmailSignIn } from './email-sign-in.ts'
import { noBrowser, OAuthSignIn } from './oauth-sign-in.ts'
import { StoredSession } from './stored-session.ts'

/** A sync token that ends sooner isn't given out again. */
const syncTokenMargin = 60_000

export interface DesktopAuthOptions {
  /** Where the tokens are kept. */
  readonly secret: (name: string) => SecretSlot
  /** By default the one that the environment chooses. */
  readonly apiOrigin?: string
  /** Where the rest of the session is kept; by default in the configuration folder. */
  readonly authFilePath?: string
  /** Opens an address in the person's browser. */
  readonly openExternal?: (url: string) => Promise<void>
}

/** The person's account at the cloud: signing in and out, and what the cloud does in the account's name. */
export class DesktopAuthManager implements CloudAccount {
  readonly apiOrigin: string
  readonly #api: CloudApi
  readonly #account: AccountSession
  readonly #email: EmailSignIn
  readonly #oauth: OAuthSignIn
  readonly #openExternal: (url: string) => Promise<void>
  #syncToken: { ok: true; expiresAtMs: number; [field: string]: unknown } | null = null
  #onGitHubCallback = () => {}

  constructor(options: DesktopAuthOptions) {
    this.apiOrigin = options.apiOrigin ?? resolveApiOrigin()
    this.#openExternal = options.openExternal ?? desktopShell.files.openExternal
    this.#api = new CloudApi(this.apiOrigin)
    this.#account = new AccountSession(this.#api, new StoredSession(options.secret, options.authFilePath))
    this.#email = new EmailSignIn(this.#api, this.#account)
    this.#oauth = new OAuthSignIn(this.#api, this.#account, this.#openExternal)
    this.#account.onChange(() => {
      this.#syncToken = null
    })
  }

  // The session

  get currentSession(): CloudSession | null {
    return this.#account.current
  }

  get isAuthenticated(): boolean {
    return this.#account.current !== null
  }

  onSessionChange(listener: (session: CloudSession | null) => void): () => void {
    return this.#account.onChange(listener)
  }

  getFreshAuthHeader({ force = false } = {}): Promise<string | null> {
    return this.#account.authHeader(force)
  }

  verifyOrRefreshSessionWithStatus(): Promise<{ session: CloudSession | null; offline: boolean }> {
    return this.#account.verify()
  }

  // Signing in and out

  startMagicAuth(email: string): Promise<AccountAnswer> {
    this.#oauth.cancel()
    return this.#email.start(email)
  }

  verifyMagicAuth(email: string, code: string): Promise<SignInResult> {
    return this.#email.verify(email, code)
  }

  startOAuth(provider: string, emailHint = ''): Promise<SignInResult> {
    return this.#oauth.signIn(provider, emailHint)
  }

  cancelOAuth(): void {
    this.#oauth.cancel()
  }

  /** Here the session is gone at once. Done when the cloud was told, or didn't answer. */
  async logout(): Promise<void> {
    const token = this.currentSession?.accessToken
    this.#oauth.cancel()
    this.#email.forget()
    this.#account.end()
    if (token) await this.#api.request('POST', '/api/auth/logout', { token })
  }

  dispose(): void {
    this.#oauth.cancel()
    this.#account.dropListeners()
  }

  // What the cloud does for the account

  /** Asks the cloud in the account's name. */
  async authorizedJson(
    method: string,
    path: string,
    body?: JsonRecord,
    limits: Pick<CloudRequest, 'idempotencyKey' | 'limit'> = {},
  ): Promise<CloudAnswer> {
    const error = await this.#account.prepare()
    if (error) return { status: 401, json: { ok: false, error } }
    return this.#account.send(
      (token) => this.#api.request(method, path, { ...limits, body, token }),
      isRefusedToken,
      ({ status }) => status === 401, // 403 may be about this request alone
    )
  }

  /** For the pages, which speak to the realtime backend themselves. `force` when the last one was refused. */
  async getSyncToken(force: boolean): Promise<AccountAnswer> {
    if (!force && this.#syncToken && this.#syncToken.expiresAtMs > Date.now() + syncTokenMargin) return this.#syncToken
    const message = await this.#account.prepare()
    if (message) return { ok: false, message }
    const asker = this.currentSession?.accountId
    const answer = await this.#account.send(
      (token) => this.#api.request('POST', '/api/auth/sync-token', { token }),
      isRefusedToken,
    )
    const [token, accountId] = [textOf(answer.json?.token), textOf(answer.json?.accountId)]
    // After a logout nobody may get the token of the last account.
    if (!isGood(answer) || !token || !accountId || this.currentSession?.accountId !== asker) {
      return { ok: false, message: 'Could not mint Convex sync token.' }
    }
    const expiresAtMs = numberOf(answer.json?.expiresAtMs) ?? 0
    const convexUrl = textOf(answer.json?.convexUrl) || REALTIME_ORIGIN
    this.#syncToken = { ok: true, token, expiresAtMs, accountId, convexUrl }
    return this.#syncToken
  }

  async getCreditsStatus(teamId = ''): Promise<AccountAnswer> {
    const query = teamId.trim() && `?teamId=${encodeURIComponent(teamId.trim())}`
    const answer = await this.authorizedJson('GET', `/api/credits/status${query}`)
    if (isGood(answer) && answer.json) return { ok: true, ...answer.json }
    return { ok: false, error: textOf(answer.json?.error) ?? 'Could not load credits status.' }
  }

  /** Lets the person connect their GitHub account in the browser, which then calls the program. */
  async startGitHubConnect(): Promise<AccountAnswer> {
    const answer = await this.authorizedJson('POST', '/api/auth/github/connect', {
      returnTo: '/settings/accounts',
      nativeRedirectUri: 'vantrel://github/callback',
    })
    const authorizeUrl = textOf(answer.json?.authorizeUrl) ?? textOf(answer.json?.url) ?? ''
    if (!isGood(answer) || !authorizeUrl.startsWith('https://')) {
      return { ok: false, message: textOf(answer.json?.error) ?? 'Could not start GitHub connection.' }
    }
    try {
      await this.#openExternal(authorizeUrl)
      return { ok: true, authorizeUrl }
    } catch (error) {
      logNonFatalError('desktop/auth', error, 'open-external-authorize-url')
      return { ok: false, message: noBrowser }
    }
  }

  /** A request that a page makes, if it's one that pages may make. */
  async cloudApiRequest(
    method: string,
    path: string,
    payload?: JsonRecord,
    idempotencyKey?: string,
  ): Promise<AccountAnswer> {
    const request = proxiedRequest(this.apiOrigin, method, path, payload)
    // With data, as the cloud refuses: without any, pages would take it for a network's page, and try again.
    if (typeof request === 'string') return { ok: false, status: 400, error: request, data: { error: request } }
    const answer = await this.authorizedJson(request.method, request.path, payload, {
      idempotencyKey,
      limit: request.limit,
    })
    const { status, json } = answer
    if (isGood(answer)) return { ok: true, status, data: json ?? {} }
    const error = this.#api.reasonOf(answer, unexplainedRefusal(status))
    return { ok: false, status, ...(json && { data: json }), error }
  }

  // Links that call the program

  setGitHubCallbackHandler(callback: () => void): void {
    this.#onGitHubCallback = callback
  }

  handleDeepLink(link: string): void {
    const url = URL.parse(link)
    if (url?.protocol !== 'vantrel:') return
    if (url.host === 'auth') this.#oauth.receive(url)
    else if (url.host === 'github') this.#onGitHubCallback()
  }
}

const isRefusedToken = (answer: CloudAnswer) => isRefusal(answer) && [401, 403].includes(answer.status)
