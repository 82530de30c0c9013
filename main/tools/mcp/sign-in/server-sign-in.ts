/*
 * Takes a person through an OAuth sign-in to an MCP server and keeps the resulting tokens fresh.
 * Starting settles endpoints and client, stores a pending sign-in under its state and opens the
 * browser; the way back, through the local listener or handed in by the caller, looks up that
 * state, trades the code for tokens and stores them. Pending sign-ins and running refreshes live
 * only in memory, while settings, secrets and tokens go to the store. At most one listener is kept
 * at a time, and a new one closes the one before.
 */
import type { McpOAuthSettings, McpServerRecord } from '#shared/contracts/mcp-connector.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { type LoopbackCallback, startLoopbackCallback } from '../../../base/sign-in/loopback-callback.ts'
import type { DesktopMcpStore } from '../store/mcp-store.ts'
import { buildMcpAuthorizeUrl, defaultClientId } from './authorize-url.ts'
import { callbackPage } from './callback-page.ts'
import { discoverMcpOAuthEndpoints } from './discover-endpoints.ts'
import {
  createMcpOAuthBinding,
  type McpOAuthBinding,
  type SignInOwner,
  signInMs,
  verifyMcpOAuthCallback,
} from './pending-sign-in.ts'
import { exchangeMcpOAuthCode, type McpTokens, refreshMcpTokens, type TokenClient } from './token-request.ts'

export interface ServerSignInOptions {
  readonly store: DesktopMcpStore
  /** Of the person who is signed in to the program, if any. */
  readonly userId: () => string | null
  readonly openBrowser: (url: string) => void
  readonly onSignedIn: (serverId: string) => void
}

/** What the caller chooses counts more than what the server is known to want. */
export interface SignInRequest
  extends Pick<McpOAuthSettings, 'authorizationEndpoint' | 'tokenEndpoint' | 'clientId' | 'scopes' | 'redirectUri'>,
    Pick<SignInOwner, 'organizationId'> {
  readonly serverId: string
  /** Waits for the browser here; else the caller hands in the code. */
  readonly startCallbackServer?: boolean
  readonly openBrowser?: boolean
}

export interface SignInCompletion {
  readonly state: string
  readonly code?: string
  /** In place of a code: a token that the person has pasted. */
  readonly accessToken?: string
  readonly tokenEndpoint?: string
  readonly clientId?: string
  readonly expectedOrganizationId?: string | null
}

const callbackPath = '/oauth/callback'
/** Some servers know only the clients that come back here. */
const preferredPort = 45891

/** Signs the person in to their servers: in their own browser, which comes back to this computer with a code. */
export class ServerSignIn {
  /**
   * Read anew through its callbacks, so that the user is the one signed in at that moment.
   */
  readonly #options: ServerSignInOptions
  /**
   * By state, the only thing that the browser brings back to tell sign-ins apart.
   */
  readonly #pending = new Map<string, McpOAuthBinding>()
  /**
   * By server: requests that fail together wait for one refresh, since a refresh token may be good
   * for a single use.
   */
  readonly #refreshing = new Map<string, Promise<string | null>>()
  /**
   * The listener that now runs, if any.
   */
  #callback: LoopbackCallback | undefined

  constructor(options: ServerSignInOptions) {
    this.#options = options
  }

  /** Fails with a message for people. */
  async start(request: SignInRequest) {
    const store = this.#options.store
    const found = store.getServer(request.serverId)
    if (!found) throw new Error('MCP server not found.')
    const server = store.renewAddress(found)
    const { openBrowser = true } = request
    // By default it listens here. With a redirect address of the caller's, or with `openBrowser:
    // false`, it doesn't, unless `startCallbackServer` asks for it.
    const waitsHere = request.startCallbackServer || (!request.redirectUri && openBrowser)
    const callback = waitsHere ? await this.#listen(server.displayName || server.name) : undefined
    try {
      const ownAddress = callback?.origin ?? `http://127.0.0.1:${preferredPort}`
      const redirectUri = callback || !request.redirectUri ? ownAddress + callbackPath : request.redirectUri
      const settings = await this.#settle(server, request, redirectUri)
      const pending = createMcpOAuthBinding({
        serverId: server.id,
        redirectUri,
        resource: settings.resourceUri,
        organizationId: request.organizationId ?? null,
        userId: this.#options.userId(),
      })
      const authorizeUrl = buildMcpAuthorizeUrl(settings, pending)
      // Stored before the browser opens, so that even a quick answer finds its state.
      this.#pending.set(pending.state, pending)
      if (openBrowser && process.env.SSH_CONNECTION !== '1') this.#options.openBrowser(authorizeUrl)
      const { codeChallenge, state } = pending
      // The code verifier isn't among what is given back; it stays in the pending sign-in for the
      // exchange.
      return { state, clientId: settings.clientId ?? defaultClientId, authorizeUrl, redirectUri, codeChallenge }
    } catch (error) {
      // A failed start would otherwise keep the port open for a browser that never comes.
      if (callback) this.close()
      throw error
    }
  }

  /** Gives the server. Fails with a message for people; the sign-in can then still be completed, until it expires. */
  async completeMcpOAuth(completion: SignInCompletion): Promise<string> {
    const { accessToken, code, expectedOrganizationId: organizationId, state } = completion
    const pending = this.#pending.get(state.trim())
    if (!pending) throw new Error('Unknown or expired MCP OAuth state.')
    // The user is checked on each completion, even when nobody is signed in, as null is compared
    // too. The organization is checked only if the caller names one.
    verifyMcpOAuthCallback(pending, state, { organizationId, userId: this.#options.userId() })
    const { serverId } = pending
    const pasted = accessToken?.trim()
    // A pasted token goes before a code and needs no exchange. Its empty scopes leave the stored
    // ones as they are.
    let tokens: McpTokens | undefined = pasted ? { accessToken: pasted, scopes: [] } : undefined
    if (!tokens && code) {
      const { clientId, tokenEndpoint } = completion
      const chosen = { ...(clientId && { clientId }), ...(tokenEndpoint && { tokenEndpoint }) }
      // What the caller gives replaces the stored client's fields. Until this succeeds the state
      // stays pending, so a failed exchange can be tried again.
      tokens = await exchangeMcpOAuthCode({ ...this.#clientOf(serverId), ...chosen }, pending, code)
    }
    // Whoever came first has used it up.
    if (!this.#pending.delete(pending.state)) throw new Error('Unknown or expired MCP OAuth state.')
    // Reached by one caller per state: two may both pass the exchange, but only the first delete
    // succeeds. Storing comes before the callback, which lets others read the new token.
    if (tokens) this.#keep(serverId, tokens, Date.now())
    if (tokens) this.#options.onSignedIn(serverId)
    return serverId
  }

  /** A new token in place of one that the server no longer takes; null when the person has to sign in again. */
  refresh(serverId: string, oldToken: string): Promise<string | null> {
    const store = this.#options.store
    const current = store.getAccessTokenForServer(serverId)
    // If two requests fail with token A and the first refresh stores B, the second still asks with
    // A and gets B at once.
    if (current !== oldToken) return Promise.resolve(current) // another request has brought it
    const running = this.#refreshing.get(serverId)
    if (running) return running
    const refreshToken = store.secrets.get(serverId, 'token', 'refresh_token')
    const client = this.#clientOf(serverId)
    if (!refreshToken || !client.tokenEndpoint) return Promise.resolve(null)
    const refreshing = refreshMcpTokens(client, refreshToken)
      .then((tokens) => {
        // The old refresh token is kept when the answer has none of its own.
        this.#keep(serverId, { refreshToken, ...tokens })
        return tokens.accessToken
      })
      .catch((error) => {
        // Callers get null and no error, so a failed refresh looks like a missing refresh token:
        // the person has to sign in again.
        logNonFatalError('mcpSignIn', error, 'refresh-token')
        return null
      })
      .finally(() => this.#refreshing.delete(serverId))
    // Nothing is awaited since the lookup above, so no second refresh can slip in. The clean-up
    // runs later than this line, even if the request ends at once.
    this.#refreshing.set(serverId, refreshing)
    return refreshing
  }

  /**
   * Stops listening but leaves the pending sign-ins, which can still be completed by hand.
   */
  close(): void {
    this.#callback?.close()
    this.#callback = undefined
  }

  /** Learns where to sign in, as far as that isn't known, and remembers it. */
  async #settle(server: McpServerRecord, request: SignInRequest, redirectUri: string): Promise<McpOAuthSettings> {
    const store = this.#options.store
    const { authorizationEndpoint, clientId, scopes, tokenEndpoint } = request
    const known = server.oauth ?? {}
    // Undefined values are dropped, since spreading them would wipe out what is known.
    const chosen = Object.fromEntries(
      Object.entries({ authorizationEndpoint, tokenEndpoint, clientId, scopes }).filter(
        ([, value]) => value !== undefined,
      ),
    )
    let settings: McpOAuthSettings = { ...known, ...chosen }
    // A registered client fits only the way back it was registered for. If the known address has
    // port 45891 and the listener now has another, this is false and discovery runs again. A
    // client with no recorded address is taken as fitting.
    const isKnown =
      (known.clientId ?? defaultClientId) !== defaultClientId && (known.redirectUri ?? redirectUri) === redirectUri
    // A client id from the caller is enough, even the default one; otherwise a registered client
    // is needed besides both endpoints.
    const isReady = settings.authorizationEndpoint && settings.tokenEndpoint && (clientId !== undefined || isKnown)
    if (server.url && !isReady) {
      const search = { resourceUrl: server.url, redirectUri, known, clientId, scopes }
      // The secret is taken out here so that it goes to the secret store and not into the server's
      // settings. A new client without one has the former client's secret removed, as the two
      // don't belong together.
      const { clientSecret, ...found } = await discoverMcpOAuthEndpoints(search)
      if (clientSecret) store.secrets.set(server.id, 'oauth_client_secret', 'client_secret', clientSecret)
      else if (found.clientId !== known.clientId)
        store.secrets.remove(server.id, 'oauth_client_secret', 'client_secret')
      settings = { ...settings, ...found, ...(clientSecret && { hasClientSecret: true }) }
    }
    if (!settings.authorizationEndpoint) {
      throw new Error('Configure an HTTPS OAuth authorization endpoint or paste a personal token.')
    }
    // The way back is stored with the client, so that the next sign-in can tell whether the client
    // still fits.
    return this.#remember(server, { ...settings, redirectUri })
  }

  /**
   * Gives the settings as the store returns them, so that later steps work with what was really
   * saved.
   */
  #remember({ id, name, transport }: McpServerRecord, oauth: McpOAuthSettings): McpOAuthSettings {
    return this.#options.store.upsertServer({ id, name, transport, oauth }).server.oauth ?? {}
  }

  /**
   * Joins the settings with the secret that is stored apart from them. For an unknown server
   * without a secret the result is empty.
   */
  #clientOf(serverId: string): TokenClient {
    const store = this.#options.store
    const clientSecret = store.secrets.get(serverId, 'oauth_client_secret', 'client_secret')
    return { ...store.getServer(serverId)?.oauth, ...(clientSecret && { clientSecret }) }
  }

  #keep(serverId: string, { accessToken, expiresAtMs, refreshToken, scopes }: McpTokens, connectedAtMs?: number): void {
    const store = this.#options.store
    const server = store.getServer(serverId)
    // The exchange or refresh takes time, and writing now would bring a removed server back.
    if (!server) return // removed meanwhile
    store.keepServerToken(serverId, accessToken, refreshToken)
    // The old expiry belongs to the old token. It is left out, so that a new token without an
    // expiry doesn't take it over.
    const { expiresAtMs: _, ...known } = server.oauth ?? {}
    // The time of connecting is passed in only by a completed sign-in; a refresh leaves the
    // earlier one. An empty list of scopes changes nothing.
    this.#remember(server, {
      ...known,
      ...(scopes.length > 0 && { scopes }),
      ...(connectedAtMs && { connectedAtMs }),
      ...(expiresAtMs && { expiresAtMs }),
    })
  }

  /** One at a time: they share an address. */
  async #listen(label: string): Promise<LoopbackCallback> {
    // Closed before the new one starts, so that the preferred port is free again.
    this.close()
    const callback = await startLoopbackCallback({
      preferredPort,
      answer: async (url, method) => {
        // A browser may ask for other things, such as an icon. These get a 404 and don't touch the
        // sign-in.
        if (method !== 'GET' || url.pathname !== callbackPath) return { status: 404, text: 'Not found.' }
        const { isOver, ...answer } = await this.#comeBack(url.searchParams, label)
        if (isOver) end()
        return answer
      },
    })
    // Ends the listener when a sign-in begun with it would expire, ten minutes on. Unreferenced,
    // the timer doesn't keep the program running.
    const timer = setTimeout(() => end(), signInMs).unref()
    const end = () => {
      clearTimeout(timer)
      callback.close()
      // A newer listener may have taken the place by now, and it must not be forgotten when this
      // older one ends.
      if (this.#callback === callback) this.#callback = undefined
    }
    this.#callback = callback
    return callback
  }

  /**
   * Turns the browser's return into a page, and says through `isOver` whether to stop listening.
   * Only a request with a known state can end it, so stray ones don't cut off the person's real
   * return.
   */
  async #comeBack(given: URLSearchParams, label: string) {
    const failed = (text: string, isOver = true) => ({
      ...callbackPage(400, `Could not connect ${label}`, text),
      isOver,
    })
    const [state, code, error] = ['state', 'code', 'error'].map((name) => given.get(name)?.trim())
    if (!state || !(code || error)) {
      const text = 'The authorization callback did not include a code and state parameter.'
      return { ...callbackPage(400, 'Missing OAuth callback parameters', text), isOver: false }
    }
    // Any website can call this. What comes without a state of ours is neither believed nor shown.
    if (!this.#pending.has(state)) return failed('Unknown or expired MCP OAuth state.', false)
    if (error) {
      // The person or the server has refused, so this state can't be completed any more.
      this.#pending.delete(state)
      const advice = 'You can close this tab and try again in Vantrel.'
      return failed(given.get('error_description')?.trim() || `Authorization failed (${error}). ${advice}`)
    }
    try {
      // Goes the same way as a code handed in by the caller, so expiry and user are checked here
      // as well.
      await this.completeMcpOAuth({ state, code })
      return {
        ...callbackPage(200, `${label} connected`, 'You can close this tab and return to Vantrel.'),
        isOver: true,
      }
    } catch (failure) {
      // The listener ends here too, but the state may still be pending, and the caller can then
      // complete it without the browser.
      return failed(messageOf(failure) || 'OAuth token exchange failed.')
    }
  }
}
