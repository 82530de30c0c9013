import { Data } from 'effect'

/** The engine can't run. */
export class AgentEngineBootError extends Data.TaggedError('AgentEngineBootError')<{
  readonly message: string
  readonly cause?: unknown
}> {}

/** A turn can't begin or go on. The message is for people. */
export class AgentTurnError extends Data.TaggedError('AgentTurnError')<{
  readonly message: string
  readonly sessionId?: string
  readonly cause?: unknown
}> {}
