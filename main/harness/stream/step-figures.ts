import { sessionState } from '../../base/session-state.ts'

/** How much livelier the model of a session should be, because it repeats itself. Raised by the harness. */
export const samplingBump = sessionState((): { level: 0 | 1 | 2 } => ({ level: 0 }))

/** Tokens that the latest model request of a session spent on reasoning, until the harness has taken them. */
export const stepReasoning = sessionState((): { tokens: number | undefined } => ({ tokens: undefined }))
