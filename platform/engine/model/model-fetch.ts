import { Agent } from 'undici'

const dispatcher = new Agent({ headersTimeout: 0, bodyTimeout: 0 })

/**
 * `fetch` without time limits. A model on the user's own machine may read a long prompt for many minutes before its
 * first byte, and plain `fetch` gives up after five. The request's abort signal ends it.
 */
export const modelFetch = (input: string | URL | Request, init?: RequestInit): Promise<Response> =>
  fetch(input, { ...init, dispatcher })
