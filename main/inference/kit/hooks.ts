import { Effect } from 'effect'
import type { PluginHandle, SessionHooks } from '#platform/engine/index.ts'
import { type TurnStatus, tell } from './callbacks.ts'

/** What a provider does with the model requests of its sessions. When it fails, so does the request. */
export interface RequestHandler {
  readonly prepare: (event: SessionHooks['http.request']) => void | Promise<void>
  readonly receive: (event: SessionHooks['http.response']) => void | Promise<void>
  /** What isn't decided is left to the engine. */
  readonly decideRetry: (failure: SessionHooks['retry']) => void | Promise<void>
}

export function handleRequests({ session }: PluginHandle, providerID: string, handler: RequestHandler): void {
  const own = { providerID }
  session.hook('http.request', (event) => Effect.promise(async () => handler.prepare(event)), own)
  session.hook('http.response', (event) => Effect.promise(async () => handler.receive(event)), own)
  session.hook('retry', (failure) => Effect.promise(async () => handler.decideRetry(failure)), own)
}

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
