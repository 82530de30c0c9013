/*
 * Payloads for signing in: typed text arrives as drafts, submitting carries nothing, and both the
 * start by e-mail and the sign-in itself settle with a LoginResult.
 */
import type { LoginResult } from '../results.ts'

export type OAuthProvider = 'GoogleOAuth' | 'AppleOAuth'

/** Signing in, and working without an account. */
export interface LoginMessages {
  LoginEmailChanged: { value: string }
  LoginCodeChanged: { value: string }
  LoginSubmittedEmail: {}
  LoginClickedResend: {}
  LoginMagicStartSettled: { result: LoginResult }
  LoginSubmittedCode: {}
  LoginClickedChangeEmail: {}
  LoginClickedOAuth: { provider: OAuthProvider }
  LoginClickedUseLocally: {}
  RequestedSignInFromLocalOnly: {}
  LoginAuthSettled: { result: LoginResult }
}
