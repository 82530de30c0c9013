/*
 * Signs a person in by mailed code in two steps: `start` has the cloud send the code, and `verify`
 * trades it for a session. Between the two, `#pending` holds the cloud's token and the address.
 * `finishSignIn` turns the last answer into a session or a message, and a session empties
 * `#pending`.
 */
import { textOf } from '#shared/json/fields.ts'
import type { AccountSession } from './account-session.ts'
import type { AccountAnswer, SignInResult } from './cloud-account.ts'
import { type CloudApi, isGood } from './cloud-api.ts'
import { finishSignIn, notSignedIn } from './finish-sign-in.ts'

/** Of a code with six. The cloud judges the rest. */
const fewestDigits = 4
const advice = ' — check your connection.'
const texts = { fallback: 'Invalid verification code — check and try again.', advice }

/** Signing in with a code that the cloud sends by mail. */
export class EmailSignIn {
  readonly #api: CloudApi
  readonly #account: AccountSession
  /** What the cloud wants to see again with the code, and the address that it was sent to. */
  #pending = { token: '', email: '' }

  constructor(api: CloudApi, account: AccountSession) {
    this.#api = api
    this.#account = account
  }

  async start(givenEmail: string): Promise<AccountAnswer> {
    const email = addressOf(givenEmail)
    if (!email) return { ok: false, message: 'Enter a valid email address.' }
    const answer = await this.#api.request('POST', '/api/auth/workos/magic/start', { body: { email } })
    if (!isGood(answer) || answer.json?.ok !== true) {
      return { ok: false, message: this.#api.reasonOf(answer, 'Could not send log-in code — try again.', advice) }
    }
    // Replaced after the cloud has agreed, so a failed request leaves the token and address of an
    // earlier code in place.
    this.#pending = { token: textOf(answer.json.pending) ?? '', email }
    return { ok: true }
  }

  async verify(givenEmail: string, givenCode: string): Promise<SignInResult> {
    const pending = this.#pending
    const email = addressOf(givenEmail) || pending.email
    // Spaces and dashes go: `123 456` becomes `123456`, while `12-3` leaves three digits and is
    // refused without asking the cloud.
    const code = givenCode.replace(/\D/g, '')
    if (!email || code.length < fewestDigits) {
      return notSignedIn('Enter the 6-digit verification code from your email.')
    }
    const answer = await this.#api.request('POST', '/api/auth/workos/magic/verify', {
      body: { email, code, ...(pending.token && { pending: pending.token }) },
    })
    const result = finishSignIn({ api: this.#api, account: this.#account }, answer, email, texts)
    // Without a session the token stays, so `verify` can be called again without another `start`.
    if (result.session) this.forget()
    return result
  }

  forget(): void {
    this.#pending = { token: '', email: '' }
  }
}

const addressOf = (email: string) => email.trim().toLowerCase()
