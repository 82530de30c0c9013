import type { Dispatcher } from 'undici'

/** A connection is opened while the person still writes, and then has to wait for the prompt. */
const keepAliveTimeout = 60_000
/** Large, so the first request loads it. */
let dispatcher: Promise<Dispatcher> | undefined

/**
 * `fetch` without time limits. A model on the user's own machine may read a long prompt for many minutes before its
 * first byte, and plain `fetch` gives up after five. The request's abort signal ends it.
 */
export async function modelFetch(input: string | URL | Request, init?: RequestInit): Promise<Response> {
  dispatcher ??= loadAgent().then((Agent) => new Agent({ headersTimeout: 0, bodyTimeout: 0, keepAliveTimeout }))
  return fetch(input, { ...init, dispatcher: await dispatcher })
}

/** A dispatcher of one's own would miss the company's proxy through which Node's `fetch` goes with this variable. */
async function loadAgent() {
  if (process.env.NODE_USE_ENV_PROXY === '1') return (await import('undici')).EnvHttpProxyAgent
  return (await import('undici/lib/dispatcher/agent.js')).default
}
