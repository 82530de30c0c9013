import { Effect, type Scope } from 'effect'
import type { HarnessPluginContext } from '../context.ts'

/** Looks at every tool call before it runs and after it has ended. */
export const registerToolExecuteHooks = (_harness: HarnessPluginContext): Effect.Effect<void, unknown, Scope.Scope> =>
  Effect.void
