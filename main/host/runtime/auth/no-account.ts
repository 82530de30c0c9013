/*
 * Answers for the cloud account when there is none: no session, no header, and the same refusal
 * object for requests, without any network or state.
 */
import { CLOUD_ORIGIN } from '#shared/net/cloud-origins.ts'
import type { AccountAnswer, CloudAccount } from './cloud-account.ts'

const unavailable: AccountAnswer = { ok: false, message: 'Login is not available right now.' }
const none = async () => unavailable

/** Everybody works without the cloud. */
export const noAccount: CloudAccount = {
  apiOrigin: CLOUD_ORIGIN,
  currentSession: null,
  isAuthenticated: false,
  // The inner function is the unsubscriber. Callers can still call it, and the listener can be
  // dropped because the session here stays null.
  onSessionChange: () => () => {},
  getFreshAuthHeader: async () => null,
  verifyOrRefreshSessionWithStatus: async () => ({ session: null, offline: false }),
  startMagicAuth: none,
  verifyMagicAuth: async () => ({ ack: unavailable, session: null }),
  startOAuth: async () => ({ ack: unavailable, session: null }),
  logout: async () => {},
  getSyncToken: none,
  getCreditsStatus: none,
  startGitHubConnect: none,
  cloudApiRequest: none,
  setGitHubCallbackHandler() {},
  handleDeepLink() {},
  dispose() {},
}
