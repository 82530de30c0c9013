import { Effect, type Scope } from 'effect'
import type { HarnessPluginContext } from '../context.ts'

/** Brings the harness's tools and agent roles to the engine. */
export const registerHarnessTools = (_harness: HarnessPluginContext): Effect.Effect<void, unknown, Scope.Scope> =>
  Effect.void
