import { filterText } from '../../local-servers/protocol/response-body.ts'
import type { ProviderCallbacks } from './callbacks.ts'

/** Why a request has ended that a person's next message has cut short. Nobody sends it again. */
const steerPreempted = 'steer_preempted_idle_sample'

/** A request that can be cut short until its answer has ended. */
export interface PreemptibleRequest {
  /** To be sent with the request. */
  readonly signal: AbortSignal
  readonly end: () => void
}

/** Makes the requests of a provider such that whoever steers a session can cut short what its model is just writing. */
export function createPreemption(register: ProviderCallbacks['registerActiveStreamCanceller']) {
  const running = new Map<string, AbortController>()
  /** `signal` ends the request for all other reasons. */
  return (sessionId: string, signal: AbortSignal): PreemptibleRequest => {
    const steer = new AbortController()
    // Whoever listens to an `AbortSignal.any` stays in memory until it aborts, which most requests never do.
    signal.addEventListener('abort', () => steer.abort(signal.reason), { once: true })
    if (signal.aborted) steer.abort(signal.reason)
    const request = {
      signal: steer.signal,
      end() {
        // The session's next request may be under way already, with a canceller of its own.
        if (running.get(sessionId) !== steer) return
        running.delete(sessionId)
        register?.(sessionId, null)
      },
    }
    running.set(sessionId, steer)
    register?.(sessionId, () => steer.abort(new Error(steerPreempted)))
    request.signal.addEventListener('abort', request.end, { once: true })
    return request
  }
}

/** The answer of such a request. */
export function wrapPreemptibleStream(response: Response, request: PreemptibleRequest): Response {
  if (!response.body) request.end()
  return filterText(response, { stop: request.end })
}
