import type { SessionHooks } from '#platform/engine/index.ts'
import type { ProviderCallbacks } from './kit/callbacks.ts'

/** Nobody looks on for longer. */
const longestWaitMs = 60_000
/** Somebody notices it. */
const longWaitMs = 4000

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
    onTurnStatus?.({ phase: 'The provider is busy…', detail, sessionId })
  }
  return { retry: true, delayMs }
}

function inWords(ms: number): string {
  const minutes = Math.ceil(ms / 60_000)
  const words = new Intl.RelativeTimeFormat('en')
  return minutes < 100 ? words.format(minutes, 'minute') : words.format(Math.ceil(minutes / 60), 'hour')
}
