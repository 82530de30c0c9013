import { Effect } from 'effect'
import type { HarnessPluginContext } from '../context.ts'
import { failingTo } from '../turn/failing-to.ts'
import { copyKeptPrompt } from '../turn/kept-prompt.ts'
import { packOldWorktrees } from './old-worktrees.ts'

/** By then the first window stands. */
const packingDelay = '20 seconds'

export const registerSessionHooks = Effect.fnUntraced(function* (harness: HarnessPluginContext) {
  // A fork of a conversation by its person is a conversation like any other; only forked subagents have a parent.
  harness.engine.session.hook('fork', ({ originalID, parentID, sessionID }) => {
    if (!parentID) {
      const copy = () => copyKeptPrompt(harness, originalID, sessionID)
      return Effect.promise(() => failingTo(undefined, 'copy-prompt', copy))
    }
    harness.sessionState(sessionID).isForkChild = true
    return Effect.void
  })
  yield* Effect.promise(() =>
    failingTo(undefined, 'old-worktrees', () => packOldWorktrees(harness.folders.worktreesRoot)),
  ).pipe(Effect.delay(packingDelay), Effect.forkScoped)
})
