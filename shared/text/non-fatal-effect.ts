import { Effect } from 'effect'
import { nonFatalLine } from './non-fatal.ts'

/**
 * The same as `logNonFatalError` from within an effect. It goes to the log of the effects, which decides what it takes. A file
 * of its own: most of those who report failures load no `effect`.
 */
export const logNonFatalErrorEffect = (scope: string, error: unknown, context?: string): Effect.Effect<void> =>
  Effect.suspend(() => Effect.logDebug(nonFatalLine(scope, error, context)))
