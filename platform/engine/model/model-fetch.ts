import { Agent } from 'undici'

/** A connection is opened while the person still writes, and then has to wait for the prompt. */
const keepAliveTimeout = 60_000
const dispatcher = new Agent({ headersTimeout: 0, bodyTimeout: 0, keepAliveTimeout })

/**
 * `fetch` without time limits. A model on the user's own machine may read a long prompt for many minutes before its
 * first byte, and plain `fetch` gives up after five. The request's abort signal ends it.
 */
export const modelFetch = (input: string | URL | Request, init?: RequestInit): Promise<Response> =>
  fetch(input, { ...init, dispatcher })
