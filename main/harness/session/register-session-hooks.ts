import { Effect } from 'effect'
import type { HarnessPluginContext } from '../context.ts'

/** A fork of a conversation by its person is a conversation like any other; only forked subagents have a parent. */
export const registerSessionHooks = (harness: HarnessPluginContext) =>
  Effect.sync(() =>
    harness.engine.session.hook('fork', ({ sessionID, parentID }) => {
      if (parentID) harness.sessionState(sessionID).isForkChild = true
    }),
  )
