import type { SessionHooks } from '#platform/engine/index.ts'
import { sessionState } from '../base/session-state.ts'
import type { ProviderCallbacks } from './kit/callbacks.ts'

/** Nobody looks on for longer. */
const longestWaitMs = 60_000
/** Somebody notices it. */
const longWaitMs = 4000
/** Between two looks whether a provider can be reached again, at most. */
const longestOutageWaitMs = 30_000

/** Of the request that a session tries to send: its newest attempt, and how often it has failed in which way. */
const requests = sessionState(() => ({ attempt: 0, failures: {} as Record<string, number> }))

/** How often the request has failed in this way by now. To be asked once for each failure. */
export function countFailures({ attempt, sessionID }: SessionHooks['retry'], way: string): number {
  const request = requests.of(sessionID)
  if (attempt <= request.attempt) request.failures = {}
  request.attempt = attempt
  const count = (request.failures[way] ?? 0) + 1
  request.failures[way] = count
  return count
}

/**
 * Before each further try of a service or server that isn't ours. "Retry" would cost as much, and nobody may be there to
 * press it. A key that others use, too, is free again only after a while.
 */
const waitsMs = {
  busy: [4000, 8000, 16_000, 32_000],
  away: [400, 800],
  faulty: [400, 800],
  garbled: [400, 800],
  lost: [400, 800],
}
const waysByStatus: Readonly<Record<number, keyof typeof waitsMs>> = {
  429: 'busy',
  500: 'faulty',
  502: 'away',
  503: 'away',
  504: 'away',
  529: 'busy',
}
/** The model's call made no sense, so the service has ended the answer. The next one is likely to be better. */
const garbledCall = /failed_generation|malformed_function_call/i

export interface ForeignService extends Pick<ProviderCallbacks, 'onTurnStatus'> {
  /** What people call it. */
  readonly name: string
  /** Then its address is right, and it's the network that goes and comes. */
  readonly hasAnswered: boolean
}

/** Whether a service or server that isn't ours is asked again, and when. */
export function decideForeignRetry(
  failure: SessionHooks['retry'],
  service: ForeignService,
): SessionHooks['retry']['decision'] {
  const { message, response, status, type } = failure.error
  const { hasAnswered } = service
  if (hasAnswered && isUnreachable(message)) return retryWhenReachable(failure, service.name, service)
  const told = `${type} ${message} ${response?.body}`
  const findWay = () => {
    // Nothing is left to spend, and waiting brings none.
    if (told.includes('insufficient_quota')) return
    if (garbledCall.test(told)) return 'garbled'
    if (hasAnswered && isConnectionLost(message)) return 'lost'
    // Without a status, an answer that had begun went wrong.
    return status === undefined ? hasAnswered && 'faulty' : waysByStatus[status]
  }
  const way = findWay()
  const waitMs = way && waitsMs[way][countFailures(failure, way) - 1]
  return waitMs ? retryLater(failure, waitMs, service) : { retry: false, delayMs: 0 }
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
  const looks = countFailures(failure, 'unreachable')
  // Of a phase with more than three words people would read only "Working".
  onTurnStatus?.({
    phase: 'No connection',
    detail: `${provider} can't be reached. Goes on by itself`,
    sessionId: failure.sessionID,
  })
  return { retry: true, delayMs: Math.min(500 * 2 ** (looks - 1), longestOutageWaitMs) }
}

function inWords(ms: number): string {
  const minutes = Math.ceil(ms / 60_000)
  const words = new Intl.RelativeTimeFormat('en')
  return minutes < 100 ? words.format(minutes, 'minute') : words.format(Math.ceil(minutes / 60), 'hour')
}
