/*
 * Answers the calls of pages about signing in, local mode, credits and the cloud. Each handler is
 * wrapped by `answered`, which turns calls away that need an account when there is none, and makes
 * a readable answer of whatever is thrown. Handlers therefore just throw or reject. The ways of
 * signing in that can yield a session share `signIn`, which activates it before the page hears
 * back.
 */
import type { AccountCalls } from '#shared/ipc/calls/account.ts'
import { type JsonRecord, recordOf, textOf } from '#shared/json/fields.ts'
import type { AccountAnswer, CloudAccount, SignInResult } from '../../host/account/cloud-account.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'

const notLoggedIn = 'Not logged in.'

/** The account of the person, and what the cloud answers for it. */
export const accountInvokes = invokeFamily<AccountCalls, DesktopRuntime>({
  enterLocalOnly: answered({
    failure: 'Could not enter local mode.',
    handle({ authCoordinator, authManager }) {
      // Called off before the mode changes, so that a browser login still under way isn't left
      // waiting behind local mode.
      authManager.cancelOAuth()
      const { selectedModel } = authCoordinator.enterLocalOnlyMode()
      return { ok: true, selectedModel }
    },
  }),
  exitLocalOnly: answered({
    failure: 'Could not leave local mode.',
    handle({ authCoordinator }) {
      authCoordinator.exitLocalOnlyMode()
      return { ok: true }
    },
  }),
  authMagicStart: answered({
    failure: 'Could not start email login.',
    // What a page sends is unchecked, so a missing or odd value goes on as empty text and the
    // account decides about it.
    handle: ({ authManager }, { email }) => authManager.startMagicAuth(textOf(email) ?? ''),
  }),
  authMagicVerify: answered({
    failure: 'Could not verify login code.',
    handle: (runtime, { email, code }) =>
      signIn(runtime, (account) => account.verifyMagicAuth(textOf(email) ?? '', textOf(code) ?? '')),
  }),
  authOAuth: answered({
    failure: 'Login failed.',
    async handle(runtime, { provider, emailHint }) {
      try {
        // The `await` matters: without it the `finally` would run as soon as the login has begun,
        // and the window would take the focus while the person is still busy in the browser.
        return await signIn(runtime, (account) =>
          account.startOAuth(textOf(provider) ?? 'GoogleOAuth', textOf(emailHint) ?? ''),
        )
      } finally {
        // The person is still in the browser.
        runtime.windowBus.primaryWindow()?.focus()
      }
    },
  }),
  authLogout: answered({
    failure: 'Log out failed.',
    async handle({ authCoordinator }) {
      await authCoordinator.performLogout()
      return { ok: true }
    },
  }),
  authSyncToken: answered({
    failure: 'Could not mint Convex sync token.',
    signedOut: { ok: false, message: notLoggedIn },
    // Only `true` itself forces a new token; 1 or 'true' count as no.
    handle: ({ authManager }, { forceRefresh }) => authManager.getSyncToken(forceRefresh === true),
  }),
  creditsStatus: answered({
    failure: 'Could not load credits status.',
    signedOut: { ok: false, error: notLoggedIn },
    // Blank text counts as no team: ' t1 ' becomes 't1', and '  ' becomes undefined.
    handle: ({ authManager }, { teamId }) => authManager.getCreditsStatus(textOf(teamId)?.trim() || undefined),
  }),
  connectGitHub: answered({
    failure: 'Could not start GitHub connection.',
    signedOut: { ok: false, message: notLoggedIn },
    handle: ({ authManager }) => authManager.startGitHubConnect(),
  }),
  cloudApi: answered({
    failure: 'Cloud API request failed.',
    signedOut: { ok: false, status: 401, error: notLoggedIn },
    handle: ({ authManager }, { httpMethod, idempotencyKey, path, payload }) =>
      authManager.cloudApiRequest(
        textOf(httpMethod) ?? 'GET',
        textOf(path) ?? '',
        recordOf(payload),
        textOf(idempotencyKey),
      ),
  }),
})

async function signIn(runtime: DesktopRuntime, begin: (account: CloudAccount) => Promise<SignInResult>) {
  const { ack, session } = await begin(runtime.authManager)
  // Not each step of a login brings a session. When there is one it is activated before the
  // acknowledgement goes out, so the page can make its next call as a signed-in one.
  if (session) runtime.authCoordinator.activateVerifiedSession(session)
  return ack
}

interface Answered {
  readonly handle: (runtime: DesktopRuntime, said: JsonRecord) => AccountAnswer | Promise<AccountAnswer>
  /** For the person, when the failure itself says nothing. */
  readonly failure: string
  /** The answer without an account. Absent for calls that need none. */
  readonly signedOut?: AccountAnswer & { readonly error?: string }
}

/** Of a failure pages read the sentence under either name. */
function answered({ handle, failure, signedOut }: Answered) {
  return async (runtime: DesktopRuntime, said: JsonRecord) => {
    // Calls without a `signedOut` answer pass, whoever is there; that is how login and local mode
    // work without an account.
    if (signedOut && !runtime.authVerified) return signedOut
    try {
      // Awaited here so that a rejection lands in the `catch` below and not with the caller.
      return await handle(runtime, said)
    } catch (error) {
      // Blank counts as nothing said, hence `||`: an Error with the message '  ' gives the
      // `failure` sentence, while ' Offline ' gives 'Offline'.
      const text = (error instanceof Error ? error.message : textOf(error))?.trim() || failure
      return { ok: false, message: text, error: text, status: 500 }
    }
  }
}
