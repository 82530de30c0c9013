import { Effect } from 'effect'
import type { HarnessPluginContext } from '../context.ts'
import { startShellOutputWatchdog } from '../results/shell-output-watchdog.ts'
import { afterCall } from './after-call.ts'
import { beforeCall } from './before-call.ts'
import { leaveOutPrivateMatches } from './private-matches.ts'

/** Looks at every tool call before it runs and after it has ended, and at what a search has found. */
export const registerToolExecuteHooks = Effect.fnUntraced(function* (harness: HarnessPluginContext) {
  const { tool } = harness.engine
  tool.hook('execute.before', (event) => beforeCall(harness, event))
  tool.hook('execute.after', (event) => afterCall(harness, event))
  tool.hook('matches.found', (event) => Effect.sync(() => leaveOutPrivateMatches(harness, event)))
  yield* startShellOutputWatchdog(harness)
})
