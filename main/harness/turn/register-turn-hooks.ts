import { Effect, type Scope } from 'effect'
import type { HarnessPluginContext } from '../context.ts'

/** Shapes what the model is sent in the course of a turn. */
export const registerTurnHooks = (_harness: HarnessPluginContext): Effect.Effect<void, unknown, Scope.Scope> =>
  Effect.void
