import type { SessionHooks } from '../contract/plugin.ts'
import type { FailedRequest } from '../parts.ts'

const passingStatus: ReadonlySet<number> = new Set([408, 409, 429, 500, 502, 503, 504, 529])
const waitsMs = [1000, 2000, 4000]
const longestWaitMs = 60_000

/** Texts that say that the request was ended on purpose: by steering at once, or by an abort. */
const endedOnPurpose = ['steer_preempted_idle_sample', 'AbortError']

/** Whether the turn ends with this failure, whatever the `retry` hooks would say. */
export function endsTurn({ refused, message, type }: FailedRequest): boolean {
  return refused === true || endedOnPurpose.some((text) => message.includes(text) || type === text)
}

/** The engine's own choice, which the `retry` hooks may change. `attempt` counts the failures, from 1. */
export function retryDecision(error: FailedRequest, attempt: number): SessionHooks['retry']['decision'] {
  const passing = error.network === true || (error.status !== undefined && passingStatus.has(error.status))
  const wait = waitsMs[attempt - 1]
  if (!passing || wait === undefined) return { retry: false, delayMs: 0 }
  return { retry: true, delayMs: Math.min(error.retryAfterMs ?? wait, longestWaitMs) }
}
