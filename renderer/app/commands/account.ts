/*
 * Turns the page's account commands into requests to the host and each reply into a message for
 * the page's model, so that a failed sign-in arrives as data with a readable text. Signing out
 * yields no message. It gives unfinished turns a limited time to reach the cloud, then tells the
 * host to log out, and uses the web endpoint and a reload where no host takes the message.
 */
import { Effect, Layer } from 'effect'
import { type JsonRecord, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { decodeCreditsStatus } from '../../cloud/records/credits.ts'
import { CloudSync } from '../../cloud/sync/cloud-sync.ts'
import { askHost } from '../../host-bridge/ask-host.ts'
import { postDesktopMessage } from '../../host-bridge/channel.ts'
import {
  ConnectAppGitHub,
  FetchAppCredits,
  SignOut,
  StartAppMagicAuth,
  StartAppOAuth,
  VerifyAppMagicAuth,
} from '../model/commands/account.ts'
import { AppMsg } from '../model/messages.ts'
import type { LoginResult } from '../model/results.ts'

/**
 * Bounds both steps of signing in by mail, the start and the check of the code.
 */
const MAIL_WITHIN_MS = 30_000
/** The person signs in with their browser meanwhile. */
const OAUTH_WITHIN_MS = 180_000
const GITHUB_WITHIN_MS = 20_000
const ANSWER_WITHIN_MS = 15_000
/** One can log out while the cloud is away. */
const TURNS_WITHIN_MS = 3000
/** Of a page that is loaded again, the host hears only what is said at the first. */
const leavingEvents = ['beforeunload', 'pagehide']

/** Signing in, and the account's credits. */
export const accountCommands = Layer.mergeAll(
  StartAppMagicAuth.layer(({ email }) =>
    Effect.map(askHost('authMagicStart', { email }, { withinMs: MAIL_WITHIN_MS }), (reply) =>
      AppMsg.LoginMagicStartSettled({ result: loginResult(reply, 'Could not reach Vantrel login service.') }),
    ),
  ),
  VerifyAppMagicAuth.layer((answer) =>
    Effect.map(askHost('authMagicVerify', answer, { withinMs: MAIL_WITHIN_MS }), (reply) =>
      AppMsg.LoginAuthSettled({ result: loginResult(reply, 'Could not verify code. Try again.') }),
    ),
  ),
  StartAppOAuth.layer(({ provider, emailHint }) =>
    Effect.map(
      askHost('authOAuth', { provider, ...(emailHint && { emailHint }) }, { withinMs: OAUTH_WITHIN_MS }),
      (reply) => AppMsg.LoginAuthSettled({ result: loginResult(reply, 'Login did not finish. Try again.') }),
    ),
  ),
  SignOut.layer(
    Effect.fnUntraced(function* ({ turns }) {
      const cloud = yield* CloudSync
      const logOut = () => postDesktopMessage({ method: 'authLogout' })
      if (turns.length > 0) {
        // Whoever quits the program, closes the window or loads the page again at once has logged out all the same.
        postDesktopMessage({ method: 'announceLogout' })
        // The listeners are in place before saving starts, so there is no gap in which leaving the
        // page would skip the logout.
        for (const type of leavingEvents) addEventListener(type, logOut)
        // With allSettled, one turn that fails to save neither ends the sign-out nor the wait for
        // the others.
        const stored = Effect.promise(() => Promise.allSettled(turns.map((turn) => cloud.saveAssistantTurn(turn))))
        // Running out of time gives an empty option, not a failure, so the logout below still
        // happens. The saves get no signal and aren't cancelled.
        yield* Effect.timeoutOption(stored, TURNS_WITHIN_MS)
        for (const type of leavingEvents) removeEventListener(type, logOut)
        cloud.forget()
      }
      if (logOut()) return
      // Effect.promise turns a rejected fetch into a defect, which would end the work here.
      // Effect.exit catches it, so the page reloads even when the request fails.
      yield* Effect.exit(
        Effect.promise(() => fetch('/api/auth/logout', { method: 'POST', credentials: 'same-origin' })),
      )
      location.reload()
    }),
  ),

  FetchAppCredits.layer(({ teamId }) =>
    Effect.map(
      askHost('creditsStatus', teamId?.trim() ? { teamId: teamId.trim() } : {}, { withinMs: ANSWER_WITHIN_MS }),
      (reply) => AppMsg.CreditsStatusLoaded({ credits: decodeCreditsStatus(reply) }),
    ),
  ),
  ConnectAppGitHub.layer(() =>
    Effect.map(askHost('connectGitHub', {}, { withinMs: GITHUB_WITHIN_MS }), (reply) => {
      const ok = reply.ok === true
      const failure = trimmedTextOf(reply.message) ?? 'Could not start GitHub connection. Try again.'
      return AppMsg.CreditsGitHubConnectSettled({
        ok,
        message: ok ? 'Finish in your browser, then return here.' : failure,
      })
    }),
  ),
)

/**
 * Only a literal true counts as ok. The host's own text wins, and the fallback fills in only for a
 * reply that isn't ok: `{ ok: false }` gets `failure`, while `{ ok: true }` leaves the message
 * undefined.
 */
function loginResult(reply: JsonRecord, failure: string): LoginResult {
  return {
    ok: reply.ok === true,
    cancelled: reply.cancelled === true,
    message: textOf(reply.message) ?? (reply.ok === true ? undefined : failure),
    accountId: textOf(reply.accountId),
    email: textOf(reply.email),
    label: textOf(reply.label),
  }
}
