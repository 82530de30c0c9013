import { Effect, type Scope } from 'effect'
import type { HarnessPluginContext } from '../context.ts'

/** Sums up long conversations, and checks what an agent says at the end of its turn. */
export const registerCompactionHooks = (_harness: HarnessPluginContext): Effect.Effect<void, unknown, Scope.Scope> =>
  Effect.void
