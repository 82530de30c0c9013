import { Effect } from 'effect'
import type { SavedRule } from '#platform/engine/index.ts'
import { reportFailure } from '../background.ts'
import type { EngineHostContext } from '../context.ts'
import { startEngine } from '../start.ts'

/** What a person has allowed for good. */
export const listSavedPermissions = (ctx: EngineHostContext): Effect.Effect<readonly SavedRule[]> =>
  startEngine(ctx).pipe(
    Effect.flatMap((engine) => engine.permission.saved.list()),
    reportFailure('list-saved-permissions'),
    Effect.map((rules) => rules ?? []),
  )

/** Tells whether it worked. */
export const removeSavedPermission = (ctx: EngineHostContext, ruleId: string): Effect.Effect<boolean> =>
  startEngine(ctx).pipe(
    Effect.flatMap((engine) => engine.permission.saved.remove({ id: ruleId.trim() })),
    Effect.as(true),
    reportFailure('remove-saved-permission'),
    Effect.map(Boolean),
  )
