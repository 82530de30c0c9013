import { textOf } from '#shared/json/fields.ts'
import { SIGN_IN_ORIGIN } from '#shared/net/cloud-origins.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { startLoopbackCallback } from '../../base/sign-in/loopback-callback.ts'
import { createPkcePair, randomToken, timingSafeStringEqual } from '../../base/sign-in/pkce.ts'
import { themedHtmlDocument } from '../schemes/themed-document.ts'
import type { AccountSession } from './account-session.ts'
import type { SignInResult } from './cloud-account.ts'
import { type CloudAnswer, type CloudApi, isGood } from './cloud-api.ts'
import { finishSignIn, notSignedIn } from './finish-sign-in.ts'

/** For what the person does in the browser. */
const waitLimit = 300_000
const texts = { fallback: 'Log-in incomplete — try again.', advice: ' — try again.' }
export const noBrowser = 'Could not open your browser.'
const cancelled: SignInResult = { ack: { ok: false, cancelled: true }, session: null }

/** What proves that a code is for this sign-in, and redeems it. */
interface Proof {
  readonly state: string
  readonly verifier: string
  readonly redirectUri: string
}

/**
 * Signing in with an account that the person has elsewhere. Their own browser does it and comes back with a code, which
 * only this program can redeem. One at a time: a new one ends the last.
 */
export class OAuthSignIn {
  readonly #api: CloudApi
  readonly #account: AccountSession
  readonly #openExternal: (url: string) => Promise<void>
  /** Of the last sign-in: the address with which the browser came back, why it can't, or null when it didn't. */
  #comeback: PromiseWithResolvers<URL | string | null> | undefined
  /** Only who was sent away with it can come back. */
  #state = ''

  constructor(api: CloudApi, account: AccountSession, openExternal: (url: string) => Promise<void>) {
    this.#api = api
    this.#account = account
    this.#openExternal = openExternal
  }

  async signIn(provider: string, givenEmail: string): Promise<SignInResult> {
    this.cancel()
    const emailHint = givenEmail.trim()
    const comeback = Promise.withResolvers<URL | string | null>()
    this.#comeback = comeback
    const config = await this.#api.request('GET', '/api/auth/workos/config')
    const clientId = config.json?.enabled === true && isGood(config) && textOf(config.json.client_id)
    if (!clientId) return notSignedIn(this.#api.reasonOf(config, 'Login is not available right now.', texts.advice))

    const isSignedIn = Promise.withResolvers<boolean>()
    const server = await startLoopbackCallback({
      answer: async (url, method) => {
        if (!isCallback(url, method) || !this.#isExpected(url))
          return { status: 400, text: 'Ignored non-callback request.' }
        comeback.resolve(url)
        // The browser has the last page, and tells there how it ended.
        return { status: 200, html: (await isSignedIn.promise) ? signedInPage : incompletePage }
      },
    }).catch(() => null)
    if (!server) return notSignedIn('Could not start local OAuth callback server.')

    const { verifier, challenge } = createPkcePair()
    const redirectUri = `${this.#api.origin}/api/auth/workos/callback`
    // There the cloud reads to which port it sends the browser on.
    const state = `vx_loopback:${server.port}:${randomToken(24)}`
    const page = providerPage({ clientId, redirectUri, challenge, state, provider, emailHint })
    const timer = setTimeout(comeback.resolve, waitLimit, null)
    // A newer sign-in may have sent the person away by now, and waits for its own.
    if (this.#comeback === comeback) {
      this.#state = state
      this.#visit(page, comeback.resolve)
    }
    const outcome = await comeback.promise
    clearTimeout(timer)
    server.close()

    try {
      const answer = outcome instanceof URL ? await this.#redeem(outcome, { state, verifier, redirectUri }) : outcome
      // Given up, by the person or for a newer one.
      if (!answer || this.#comeback !== comeback) return cancelled
      if (typeof answer === 'string') return notSignedIn(answer)
      const result = finishSignIn({ api: this.#api, account: this.#account }, answer, emailHint, texts)
      isSignedIn.resolve(result.ack.ok)
      return result
    } finally {
      isSignedIn.resolve(false)
    }
  }

  /** Takes an address with which the system calls the program. Any page can make it do so. */
  receive(url: URL): void {
    if (this.#isExpected(url)) this.#comeback?.resolve(url)
  }

  #isExpected({ searchParams }: URL): boolean {
    return this.#state !== '' && timingSafeStringEqual(searchParams.get('state') ?? '', this.#state)
  }

  cancel(): void {
    this.#state = ''
    this.#comeback?.resolve(null)
    this.#comeback = undefined
  }

  #visit(page: string, giveUp: (reason: string) => void) {
    this.#openExternal(page).catch((error) => {
      logNonFatalError('desktop/auth', error, 'open-sign-in-page')
      giveUp(noBrowser)
    })
  }

  /** Gives the cloud's answer to the code, or why there's nothing to ask. */
  async #redeem({ searchParams: given }: URL, { state, verifier, redirectUri }: Proof): Promise<CloudAnswer | string> {
    // Any website can call the server. What comes without the state is neither believed nor shown.
    if (!timingSafeStringEqual(given.get('state') ?? '', state)) return 'Login state mismatch — try again.'
    if (given.get('error')) return given.get('error_description') ?? 'Login was denied.'
    const code = given.get('code')
    if (!code) return 'Login did not return an authorization code.'
    return this.#api.request('POST', '/api/auth/workos/exchange', {
      body: { client: 'app', code, code_verifier: verifier, redirect_uri: redirectUri },
    })
  }
}

function providerPage(wish: {
  clientId: string
  redirectUri: string
  challenge: string
  state: string
  provider: string
  emailHint: string
}): string {
  const query = new URLSearchParams({
    client_id: wish.clientId,
    redirect_uri: wish.redirectUri,
    response_type: 'code',
    code_challenge: wish.challenge,
    code_challenge_method: 'S256',
    state: wish.state,
    provider: wish.provider,
    ...(wish.emailHint && { login_hint: wish.emailHint }),
  })
  return `${SIGN_IN_ORIGIN}/user_management/authorize?${query}`
}

function isCallback({ pathname, searchParams }: URL, method: string): boolean {
  const hasAnswer = Boolean(searchParams.get('code')?.trim() || searchParams.get('error')?.trim())
  return method === 'GET' && ['/auth/callback', '/callback'].includes(pathname) && hasAnswer
}

const signedInPage = page('Logged in to Vantrel', 'You can close this tab and return to Vantrel Desktop.')
const incompletePage = page('Log-in incomplete', 'Return to Vantrel Desktop and try again.')

function page(title: string, advice: string): string {
  return themedHtmlDocument({
    title,
    bodyHtml: `<main><h1>${title}</h1><p>${advice}</p></main>`,
    bodyPadding: '0',
    extraCss: `
      body{display:grid;place-items:center}
      main{max-width:360px;padding:32px;text-align:center}
      h1{margin:0 0 8px;font-size:18px;font-weight:500}
      p{margin:0;font-size:13px;color:var(--color-text-secondary)}`,
  })
}
