import { Context, Effect, Layer } from 'effect'
import { apiHttpClientFacade } from '#shared/http/api-http-client.ts'
import { REALTIME_ORIGIN } from '#shared/net/cloud-origins.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { fetchDesktopSyncToken, type SyncTokenResult } from '../host-bridge/desktop-calls.ts'
import { getDesktopInitMeta } from '../host-bridge/desktop-init-meta.ts'
import { hasDesktopBridge } from '../host-bridge/host-kind.ts'
import { decodeSyncToken, type SyncToken } from '../host-bridge/sync-token.ts'
import type { RealtimeClient } from './realtime-client.ts'

/** A token that ends sooner isn't used any more. */
const TOKEN_MARGIN_MS = 60_000
const TOKEN_WITHIN_MS = 15_000
const NEW_TOKEN_GOOD_FOR_MS = 300_000

/** The page's access to the realtime backend, in the name of whoever is signed in. */
export class ConvexBrowserClient extends Context.Service<ConvexBrowserClient, ConvexAccess>()(
  'vantrel/ConvexBrowserClient',
) {
  static readonly layer = Layer.effect(
    ConvexBrowserClient,
    Effect.acquireRelease(
      Effect.sync(() => new ConvexAccess()),
      (access) => Effect.sync(() => access.clearAuthCache()),
    ),
  )
}

/** Gives null while nobody is signed in or the cloud can't be reached. */
export class ConvexAccess {
  #token: SyncToken | null = null
  #asking: Promise<SyncToken | null> | null = null
  #connection: { convexUrl: string; client: Promise<RealtimeClient | null> } | null = null
  /** Grows with each sign-out; what began before one ends with null. */
  #epoch = 0

  /** `forceRefreshToken` when the last token was refused. */
  fetchSyncToken({ forceRefreshToken = false } = {}): Promise<SyncToken | null> {
    if (!forceRefreshToken) {
      if (this.#token && this.#token.expiresAtMs > Date.now() + TOKEN_MARGIN_MS) return Promise.resolve(this.#token)
      if (this.#asking) return this.#asking
    }
    const asking = this.#askForToken(forceRefreshToken).finally(() => {
      if (this.#asking === asking) this.#asking = null
    })
    this.#asking = asking
    return asking
  }

  async #askForToken(forceRefreshToken: boolean): Promise<SyncToken | null> {
    const epoch = this.#epoch
    const answer = await askForToken(forceRefreshToken)
    if (epoch !== this.#epoch || answer.kind === 'fallback') return null
    this.#token = answer.kind === 'token' ? inTimeOfHere(answer.token) : null
    return this.#token
  }

  /** The connection that the whole page shares. */
  async getClient(): Promise<{ client: RealtimeClient; accountId: string; convexUrl: string } | null> {
    const epoch = this.#epoch
    const token = await this.fetchSyncToken()
    if (!token || !isCloudAccount(token.accountId) || epoch !== this.#epoch) return null
    const convexUrl = backendOf(token)
    if (this.#connection?.convexUrl !== convexUrl) this.#connect(convexUrl)
    const client = await this.#connection?.client
    return client && epoch === this.#epoch ? { client, accountId: token.accountId, convexUrl } : null
  }

  #connect(convexUrl: string) {
    this.#disconnect()
    const epoch = this.#epoch
    const fetchToken = async (forceRefreshToken: boolean) => {
      const token = epoch === this.#epoch ? await this.fetchSyncToken({ forceRefreshToken }) : null
      return token?.token ?? null
    }
    // Whoever needs a connection next gets a new one.
    const onRefused = () => {
      if (this.#connection === connection) this.#disconnect()
    }
    const connection = {
      convexUrl,
      client: import('./realtime-client.ts').then(
        ({ RealtimeClient }) => new RealtimeClient(convexUrl, fetchToken, onRefused),
        (error) => {
          logNonFatalError('page/cloud', error, 'load-client')
          return null
        },
      ),
    }
    this.#connection = connection
  }

  #disconnect() {
    void this.#connection?.client.then((client) => client?.close())
    this.#connection = null
  }

  /** Somebody signs out. */
  clearAuthCache(): void {
    this.#epoch++
    this.#token = null
    this.#asking = null
    this.#disconnect()
  }
}

/** By a clock that is ahead, each new token would be an old one. */
const inTimeOfHere = (token: SyncToken): SyncToken => ({
  ...token,
  expiresAtMs: Math.max(token.expiresAtMs, Date.now() + NEW_TOKEN_GOOD_FOR_MS),
})

/** Where the backend is that a token is good for. */
export const backendOf = ({ convexUrl }: SyncToken): string =>
  convexUrl ?? getDesktopInitMeta()?.convexUrl ?? REALTIME_ORIGIN

const isCloudAccount = (accountId: string) => /^(acct|wos)_/.test(accountId)

/** On the desktop the host holds the session and asks; a page of the web asks its own origin. */
const askForToken = (forceRefreshToken: boolean): Promise<SyncTokenResult> =>
  hasDesktopBridge() ? fetchDesktopSyncToken(forceRefreshToken) : askOwnOrigin()

async function askOwnOrigin(): Promise<SyncTokenResult> {
  try {
    const { status, json } = await apiHttpClientFacade.request({
      method: 'POST',
      url: '/api/auth/sync-token',
      headers: { accept: 'application/json' },
      credentials: 'same-origin',
      cache: 'no-store',
      timeoutMs: TOKEN_WITHIN_MS,
    })
    if (status === 401 || status === 403) return { kind: 'signed_out' }
    const token = decodeSyncToken(json())
    return token && token.expiresAtMs > 0 ? { kind: 'token', token } : { kind: 'fallback' }
  } catch {
    return { kind: 'fallback' }
  }
}
