import { Data } from 'effect'

/** Another agent can't do what it was asked to. */
export class ExternalDelegateError extends Data.TaggedError('ExternalDelegateError')<{
  readonly delegate: 'antigravity' | 'claude'
  /** For programs, where the reason has a name. */
  readonly code?: 'quota_exhausted' | 'circuit_breaker_open'
  /** For people. */
  readonly message: string
  readonly cause?: unknown
}> {}
