import type { Agent } from 'undici'

/** A connection is opened while the person still writes, and then has to wait for the prompt. */
const keepAliveTimeout = 60_000
/** Large, so the first request loads it. */
let dispatcher: Promise<Agent> | undefined

/**
 * `fetch` without time limits. A model on the user's own machine may read a long prompt for many minutes before its
 * first byte, and plain `fetch` gives up after five. The request's abort signal ends it.
 */
export async function modelFetch(input: string | URL | Request, init?: RequestInit): Promise<Response> {
  dispatcher ??= import('undici/lib/dispatcher/agent.js').then(
    ({ default: Agent }) => new Agent({ headersTimeout: 0, bodyTimeout: 0, keepAliveTimeout }),
  )
  return fetch(input, { ...init, dispatcher: await dispatcher })
}
