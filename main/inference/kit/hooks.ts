import { Effect } from 'effect'
import type { TurnStatus } from './callbacks.ts'

/** A hook that takes its time. When it fails, so does what it was asked for. */
export const waiting =
  <Event>(handle: (event: Event) => Promise<void>) =>
  (event: Event) =>
    Effect.promise(() => handle(event))

const startupPollMs = 120

export interface StartupReport {
  readonly getStatus?: () => Omit<TurnStatus, 'sessionId'> | null | undefined
  readonly onStatus: (status: Omit<TurnStatus, 'sessionId'>) => void
  /** Nobody waits any more. */
  readonly signal?: AbortSignal
}

/** Tells how far a server is while somebody waits for it: a large model loads for minutes. */
export async function reportStartup<Result>(wait: Promise<Result>, report: StartupReport): Promise<Result> {
  const { getStatus, onStatus, signal } = report
  let told = ''
  const look = () => {
    const status = signal?.aborted ? null : getStatus?.()
    const news = JSON.stringify(status ?? null)
    if (status && news !== told) onStatus(status)
    told = news
  }
  look()
  const poll = setInterval(look, startupPollMs)
  try {
    return await wait
  } finally {
    clearInterval(poll)
  }
}
