import { Effect } from 'effect'
import type { HarnessPluginContext } from '../context.ts'
import { failingTo } from '../turn/failing-to.ts'
import { packOldWorktrees } from './old-worktrees.ts'

/** By then the first window stands. */
const packingDelay = '20 seconds'

export const registerSessionHooks = Effect.fnUntraced(function* (harness: HarnessPluginContext) {
  // A fork of a conversation by its person is a conversation like any other; only forked subagents have a parent.
  harness.engine.session.hook('fork', ({ sessionID, parentID }) => {
    if (parentID) harness.sessionState(sessionID).isForkChild = true
  })
  yield* Effect.promise(() =>
    failingTo(undefined, 'old-worktrees', () => packOldWorktrees(harness.folders.worktreesRoot)),
  ).pipe(Effect.delay(packingDelay), Effect.forkScoped)
})
