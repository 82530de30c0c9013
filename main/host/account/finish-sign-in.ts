import { recordOf, textOf } from '#shared/json/fields.ts'
import { type AccountSession, endOfToken } from './account-session.ts'
import type { SignInResult } from './cloud-account.ts'
import { type CloudAnswer, type CloudApi, isGood } from './cloud-api.ts'

/** What to tell the person when the cloud gives no session. */
export interface SignInTexts {
  readonly fallback: string
  readonly advice: string
}

/** Signs in with the cloud's answer to a code. Fails when the session can't be kept safely. */
export function finishSignIn(
  { api, account }: { api: CloudApi; account: AccountSession },
  answer: CloudAnswer,
  givenEmail: string,
  { fallback, advice }: SignInTexts,
): SignInResult {
  const { access_token, account: id, expires_in, refresh_token, user } = answer.json ?? {}
  const [accessToken, accountId, person] = [textOf(access_token), textOf(id), recordOf(user)]
  if (!isGood(answer) || !accessToken || !accountId) return notSignedIn(api.reasonOf(answer, fallback, advice))

  const email = textOf(person?.email) ?? givenEmail
  const label = textOf(person?.label) || email
  const session = {
    origin: api.origin,
    accountId,
    email,
    label,
    workosUserId: textOf(person?.id),
    accessToken,
    refreshToken: textOf(refresh_token) ?? '',
    expiresAtMs: endOfToken(expires_in),
  }
  account.begin(session)
  return { ack: { ok: true, accountId, email, label }, session }
}

export const notSignedIn = (message: string): SignInResult => ({ ack: { ok: false, message }, session: null })
