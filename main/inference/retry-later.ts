import type { SessionHooks } from '#platform/engine/index.ts'
import { sessionState } from '../base/session-state.ts'
import type { ProviderCallbacks } from './kit/callbacks.ts'

/** Nobody looks on for longer. */
const longestWaitMs = 60_000
/** Somebody notices it. */
const longWaitMs = 4000
/** Between two looks whether a provider can be reached again, at most. */
const longestOutageWaitMs = 30_000

/** Of the request that a session tries to send: its newest attempt, and how many of them have found nobody. */
const outages = sessionState(() => ({ attempt: 0, looks: 0 }))

/** Which attempt it was that the provider has got: to look whether it's there again uses up none. To be asked once for each. */
export function countAttempt({ attempt, sessionID }: SessionHooks['retry'], hasReached = true): number {
  const outage = outages.of(sessionID)
  if (attempt !== outage.attempt + 1) outage.looks = 0
  outage.attempt = attempt
  if (!hasReached) outage.looks++
  return attempt - outage.looks
}

/** Sends a request again after the usual time, but not before the provider wants it. A person learns how long that is. */
export function retryLater(
  { error, sessionID: sessionId }: SessionHooks['retry'],
  usualMs: number,
  { onTurnStatus }: Pick<ProviderCallbacks, 'onTurnStatus'>,
): SessionHooks['retry']['decision'] {
  const { message, retryAfterMs = 0 } = error
  if (retryAfterMs > longestWaitMs) {
    const reason = `${message} (The provider can be asked again ${inWords(retryAfterMs)}.)`
    return { retry: false, delayMs: 0, reason }
  }
  const delayMs = Math.max(usualMs, retryAfterMs)
  if (retryAfterMs > usualMs || delayMs >= longWaitMs) {
    const detail = `Next try in ${Math.ceil(delayMs / 1000)} s`
    onTurnStatus?.({ phase: 'Provider is busy', detail, sessionId })
  }
  return { retry: true, delayMs }
}

/** Nobody has got the request, so it can be sent for as long as it takes. These are the words of the system. */
export const isUnreachable = (message: string): boolean =>
  /^fetch failed: (?:connect |getaddrinfo |Connect Timeout|Proxy Connection failed|E(?:CONNREFUSED|NOTFOUND|AI_AGAIN|NETUNREACH|HOSTUNREACH|TIMEDOUT)$)/.test(
    message,
  ) || /^The proxy has refused the connection \(HTTP 50\d\)/.test(message)

/** Also in mid-answer, when the provider has got the request. */
export const isConnectionLost = (message: string): boolean => /^(?:fetch failed|terminated)\b/.test(message)

/** For a provider who can't be reached: goes on once there is a network again. */
export function retryWhenReachable(
  failure: SessionHooks['retry'],
  provider: string,
  { onTurnStatus }: Pick<ProviderCallbacks, 'onTurnStatus'>,
): SessionHooks['retry']['decision'] {
  const { attempt, sessionID: sessionId } = failure
  const looks = attempt - countAttempt(failure, false)
  // Of a phase with more than three words people would read only "Working".
  onTurnStatus?.({ phase: 'No connection', detail: `${provider} can't be reached. Goes on by itself`, sessionId })
  return { retry: true, delayMs: Math.min(500 * 2 ** (looks - 1), longestOutageWaitMs) }
}

function inWords(ms: number): string {
  const minutes = Math.ceil(ms / 60_000)
  const words = new Intl.RelativeTimeFormat('en')
  return minutes < 100 ? words.format(minutes, 'minute') : words.format(Math.ceil(minutes / 60), 'hour')
}
