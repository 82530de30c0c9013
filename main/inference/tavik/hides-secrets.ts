import { sessionState } from '../../base/session-state.ts'

/** Of the session's last turn. */
export const secretsAtWork = sessionState(() => ({ areHidden: false }))

/** Whether a session's model gets marks in the place of secrets, because it is on somebody else's computer. */
export const hidesSecrets = (sessionId: string): boolean => secretsAtWork.peek(sessionId)?.areHidden ?? false
