import { numberOf, textOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { CloudSession } from './cloud-account.ts'
import { type CloudAnswer, type CloudApi, isGood, isRefusal } from './cloud-api.ts'
import type { StoredSession } from './stored-session.ts'

type Listener = (session: CloudSession | null) => void
/** `refused` also when there's nothing to renew the token with. */
type Renewal = 'renewed' | 'refused' | 'unreachable'

/** A token that ends sooner is renewed before it's used. */
const renewalMargin = 90_000
/** Seconds; for answers that don't say how long a token holds. */
const usualLifetime = 3600

/**
 * Who is signed in, with tokens that are renewed in time. Only the person or a cloud that refuses the tokens ends a
 * session; a cloud that is away changes nothing.
 *
 * Whatever waits for the cloud may find another session afterwards, or none. The access token tells them apart.
 */
export class AccountSession {
  readonly #api: CloudApi
  readonly #stored: StoredSession
  readonly #listeners = new Set<Listener>()
  #session: CloudSession | null
  /** Its refresh token is good for one request, which all who need it share. */
  #renewal: Promise<Renewal> | undefined

  constructor(api: CloudApi, stored: StoredSession) {
    this.#api = api
    this.#stored = stored
    this.#session = stored.load(api.origin)
  }

  get current(): CloudSession | null {
    return this.#session
  }

  onChange(listener: Listener): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  dropListeners(): void {
    this.#listeners.clear()
  }

  /** Fails, and leaves everything as it was, when the tokens can't be kept safely. */
  begin(session: CloudSession): void {
    this.#stored.save(session)
    this.#renewal = undefined
    this.#change(session)
  }

  /** Ends the given session, when it's still the current one. */
  end(session = this.#session): void {
    if (!session || !this.#isCurrent(session)) return
    this.#stored.clear()
    this.#change(null)
  }

  // Tokens

  /** A value for the `Authorization` header. `force` when the last one was refused. */
  async authHeader(force: boolean): Promise<string | null> {
    const session = this.#session
    if (!session) return null
    if (!force && !isEnding(session)) return `Bearer ${session.accessToken}`

    const renewal = await this.#renew(session)
    if (force && renewal === 'refused') this.end(session)
    const isStillGood = renewal === 'unreachable' && !force && session.expiresAtMs > Date.now()
    return this.#session && (renewal === 'renewed' || isStillGood) ? `Bearer ${this.#session.accessToken}` : null
  }

  /** Makes the session ready for a request. Gives the reason when there's none, for the person. */
  async prepare(): Promise<string | undefined> {
    const session = this.#session
    if (!session) return 'Not logged in.'
    if (isEnding(session)) await this.#renew(session)
    // Somebody else may have logged in meanwhile.
    if (this.#session?.accountId !== session.accountId) return 'Session expired.'
  }

  /**
   * Sends a request with the session's token, and once more with a renewed one when the first is refused. When it's
   * refused for good and `ends` says so, the session ends.
   */
  async send(
    request: (token: string) => Promise<CloudAnswer>,
    isRefused: (answer: CloudAnswer) => boolean,
    ends = isRefused,
  ): Promise<CloudAnswer> {
    let session = this.#session
    if (!session) return { status: 401, json: null }
    let answer = await request(session.accessToken)
    if (!isRefused(answer)) return answer
    const renewal = await this.#renew(session)
    if (renewal === 'unreachable') return answer
    if (renewal === 'renewed' && this.#session) {
      session = this.#session
      answer = await request(session.accessToken)
    }
    if (ends(answer)) this.end(session)
    return answer
  }

  async #renew(session: CloudSession): Promise<Renewal> {
    if (!this.#isCurrent(session)) return this.#fateOf(session)
    if (!session.refreshToken) return 'refused'
    const renewal = this.#renewal ?? this.#requestTokens(session)
    this.#renewal = renewal
    try {
      return await renewal
    } finally {
      if (this.#renewal === renewal) this.#renewal = undefined
    }
  }

  async #requestTokens(session: CloudSession): Promise<Renewal> {
    const answer = await this.#api.request('POST', '/api/auth/refresh', {
      body: { refresh_token: session.refreshToken },
    })
    if (!this.#isCurrent(session)) return this.#fateOf(session)
    const accessToken = textOf(answer.json?.access_token)
    if (isGood(answer) && accessToken) {
      this.#update({
        accessToken,
        refreshToken: textOf(answer.json?.refresh_token) || session.refreshToken,
        accountId: textOf(answer.json?.account) || session.accountId,
        expiresAtMs: endOfToken(answer.json?.expires_in),
      })
      return 'renewed'
    }
    if (!isRefusal(answer)) return 'unreachable'
    this.end(session)
    return 'refused'
  }

  /** What happened to a session that isn't the current one any more. Another account doesn't take over its requests. */
  #fateOf({ accountId }: CloudSession): Renewal {
    return this.#session?.accountId === accountId ? 'renewed' : 'refused'
  }

  // The account

  /** Asks the cloud who is signed in. Null with `offline`: it didn't say, and the session stays. */
  async verify(): Promise<{ session: CloudSession | null; offline: boolean }> {
    const session = this.#session
    if (session && isEnding(session) && (await this.#renew(session)) === 'unreachable') {
      return { session: null, offline: true }
    }
    if (!this.#session) return { session: null, offline: false }

    let token = ''
    const answer = await this.send(
      (current) => {
        token = current
        return this.#api.request('GET', '/api/auth/account', { token })
      },
      (answer) => isRefusal(answer) || (isGood(answer) && answer.json?.logged_in === false),
    )
    // Signed out, signed in again or renewed while the cloud took its time.
    if (this.#session?.accessToken !== token) return { session: this.#session, offline: false }
    const { logged_in, account, email, label, workos_user_id } = answer.json ?? {}
    const accountId = textOf(account)
    if (!isGood(answer) || logged_in !== true || !accountId) return { session: null, offline: true }

    const knownEmail = textOf(email) ?? this.#session.email
    this.#update({
      accountId,
      email: knownEmail,
      label: (textOf(label) ?? this.#session.label) || knownEmail,
      workosUserId: textOf(workos_user_id) ?? this.#session.workosUserId,
    })
    return { session: this.#session, offline: false }
  }

  #isCurrent({ accessToken }: CloudSession): boolean {
    return this.#session?.accessToken === accessToken
  }

  /** News of the current session count even when they can't be stored: the old tokens may be spent. */
  #update(news: Partial<CloudSession>) {
    if (!this.#session) return
    const session = { ...this.#session, ...news }
    try {
      this.#stored.save(session)
    } catch (error) {
      report(error, 'store-session')
    }
    this.#change(session)
  }

  #change(session: CloudSession | null) {
    this.#session = session
    for (const listener of this.#listeners) {
      try {
        listener(session)
      } catch (error) {
        report(error, 'session-listener')
      }
    }
  }
}

/** When a token ends that holds for so many seconds from now. */
export const endOfToken = (seconds: unknown): number => Date.now() + (numberOf(seconds) ?? usualLifetime) * 1000

const isEnding = ({ expiresAtMs }: CloudSession) => expiresAtMs <= Date.now() + renewalMargin

const report = (error: unknown, context: string) => logNonFatalError('desktop/auth', error, context)
