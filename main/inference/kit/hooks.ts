import { Effect } from 'effect'
import { type TurnStatus, tell } from './callbacks.ts'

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
    if (signal?.aborted) return clearInterval(poll)
    const status = getStatus?.()
    const news = JSON.stringify(status ?? null)
    if (status && news !== told) tell(() => onStatus(status))
    told = news
  }
  const poll = setInterval(look, startupPollMs)
  look()
  try {
    return await wait
  } finally {
    clearInterval(poll)
  }
}
