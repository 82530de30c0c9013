/*
 * Sorts account messages into two tables by method name and runs the handler found there. Handlers
 * in `silent` start work whose failures are only logged, while those in `answered` go through
 * `answer`, which turns a missing account, a result or a thrown error into a reply. The login
 * methods for email codes and OAuth share `signIn`, which hands a new session to the coordinator
 * before the page gets its acknowledgement.
 */
import type { AgentMessage } from '#shared/ipc/events.ts'
import { recordOf, textOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { AccountAnswer, CloudAccount, SignInResult } from '../../host/account/cloud-account.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'

type Handler = (runtime: DesktopRuntime, message: AgentMessage) => unknown

/** Messages about the account. True for a message that is one of them; its answer then comes by itself. */
export function handleAuthMessage(
  runtime: DesktopRuntime,
  message: AgentMessage,
  reply: (result: unknown) => void,
): boolean {
  const { method } = message
  // `hasOwn` looks at the table's own entries only, so a method called `toString` isn't mistaken
  // for a handler; it gives false like any other unknown name.
  if (Object.hasOwn(silent, method)) silent[method]!(runtime, message)
  else if (Object.hasOwn(answered, method)) void answer(runtime, message, answered[method]!, reply)
  else return false
  return true
}

/** Nobody waits for an answer; the pushed state is one. */
const silent: Readonly<Record<string, Handler>> = {
  getAuth({ authCoordinator, authVerified, engine, localOnlyMode }) {
    // With an account or in local mode the state is already known and is pushed at once. Otherwise
    // it has to be verified first, and the jobs aren't loaded here.
    if (authVerified || localOnlyMode) {
      authCoordinator.syncWindowAuthState()
      engine.hydrateJobsForConversation().catch(report('hydrate-jobs'))
    } else authCoordinator.verifyAuthStateAsync().catch(report('verify'))
  },
  networkOnline({ authCoordinator }) {
    authCoordinator.verifyAuthStateOnRecovery('online').catch(report('network-online-verify-auth'))
  },
}

interface AnsweredMethod {
  readonly handle: Handler
  /** For the person, when the failure itself says nothing. */
  readonly failure: string
  /** The answer without an account. Absent for methods that need none. */
  readonly signedOut?: AccountAnswer
}

const notLoggedIn = 'Not logged in.'

const answered: Readonly<Record<string, AnsweredMethod>> = {
  enterLocalOnly: {
    failure: 'Could not enter local mode.',
    handle({ authCoordinator }) {
      const { selectedModel } = authCoordinator.enterLocalOnlyMode()
      return { ok: true, selectedModel }
    },
  },
  exitLocalOnly: {
    failure: 'Could not leave local mode.',
    handle({ authCoordinator }) {
      authCoordinator.exitLocalOnlyMode()
      return { ok: true }
    },
  },
  authMagicStart: {
    failure: 'Could not start email login.',
    handle: ({ authManager }, { email }) => authManager.startMagicAuth(textOf(email) ?? ''),
  },
  authMagicVerify: {
    failure: 'Could not verify login code.',
    handle: (runtime, { email, code }) =>
      signIn(runtime, (account) => account.verifyMagicAuth(textOf(email) ?? '', textOf(code) ?? '')),
  },
  authOAuth: {
    failure: 'Login failed.',
    async handle(runtime, { provider, emailHint }) {
      try {
        // The `await` matters: without it `finally` would run as soon as the login had begun, and
        // take the focus from the browser while the person still needs it.
        return await signIn(runtime, (account) =>
          account.startOAuth(textOf(provider) ?? 'GoogleOAuth', textOf(emailHint) ?? ''),
        )
      } finally {
        // The person is still in the browser.
        runtime.windowBus.primaryWindow()?.focus()
      }
    },
  },
  authLogout: {
    failure: 'Log out failed.',
    async handle({ authCoordinator }) {
      await authCoordinator.performLogout()
      return { ok: true }
    },
  },
  authSyncToken: {
    failure: 'Could not mint Convex sync token.',
    signedOut: { ok: false, message: notLoggedIn },
    // Only a real `true` forces a refresh; the text `'true'` or the number 1 doesn't.
    handle: ({ authManager }, { forceRefresh }) => authManager.getSyncToken(forceRefresh === true),
  },
  creditsStatus: {
    failure: 'Could not load credits status.',
    signedOut: { ok: false, error: notLoggedIn },
    // A blank team counts as none: `'  '` is trimmed to an empty string, which `||` turns into
    // undefined.
    handle: ({ authManager }, { teamId }) => authManager.getCreditsStatus(textOf(teamId)?.trim() || undefined),
  },
  connectGitHub: {
    failure: 'Could not start GitHub connection.',
    signedOut: { ok: false, message: notLoggedIn },
    handle: ({ authManager }) => authManager.startGitHubConnect(),
  },
  cloudApi: {
    failure: 'Cloud API request failed.',
    signedOut: { ok: false, status: 401, error: notLoggedIn },
    handle: ({ authManager }, { httpMethod, path, payload }) =>
      authManager.cloudApiRequest(textOf(httpMethod) ?? 'GET', textOf(path) ?? '', recordOf(payload)),
  },
}

async function answer(
  runtime: DesktopRuntime,
  message: AgentMessage,
  { handle, failure, signedOut }: AnsweredMethod,
  reply: (result: unknown) => void,
) {
  // Checked before the handler runs, so methods with a `signedOut` answer never reach the account
  // manager without a verified account. The login and local mode methods have none and run either
  // way.
  if (signedOut && !runtime.authVerified) {
    reply(signedOut)
    return
  }
  try {
    reply(await handle(runtime, message))
  } catch (error) {
    // The error's own words come first, then a thrown text, then the method's `failure`. `new
    // Error(' ')` trims to nothing, so for `authLogout` the page reads "Log out failed."
    const text = (error instanceof Error ? error.message : textOf(error))?.trim() || failure
    // The same text goes out under both names, as some `signedOut` answers carry `message` and
    // others `error`. For methods other than `cloudApi` the spread of `false` adds no `status`.
    reply({ ok: false, message: text, error: text, ...(message.method === 'cloudApi' && { status: 500 }) })
  }
}

async function signIn(runtime: DesktopRuntime, begin: (account: CloudAccount) => Promise<SignInResult>) {
  const { ack, session } = await begin(runtime.authManager)
  // An attempt can end without a session; then the coordinator isn't told, and the page still gets
  // the acknowledgement.
  if (session) runtime.authCoordinator.activateVerifiedSession(session)
  return ack
}

const report = (context: string) => (error: unknown) => logNonFatalError('desktop/auth', error, context)
