/** What a feature remembers of each agent session. */
export interface SessionState<State extends object> {
  /** Makes the state when there is none. */
  of(sessionId: string): State
  /** Only looks. */
  peek(sessionId: string): State | undefined
}

const states = new Set<Map<string, object>>()

/**
 * State of a feature's own for each session, emptied when the session leaves memory:
 *
 *     export const samplingBump = sessionState(() => ({ level: 0 }))
 *     samplingBump.of(sessionId).level = 1
 */
export function sessionState<State extends object>(initial: (sessionId: string) => State): SessionState<State> {
  const sessions = new Map<string, State>()
  states.add(sessions)
  return {
    of(sessionId) {
      const known = sessions.get(sessionId)
      if (known) return known
      const state = initial(sessionId)
      sessions.set(sessionId, state)
      return state
    },
    peek: (sessionId) => sessions.get(sessionId),
  }
}

/** For the keeper of the sessions alone. */
export function forgetSessionState(sessionId: string): void {
  for (const sessions of states) sessions.delete(sessionId)
}
