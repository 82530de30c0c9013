import { Effect } from 'effect'
import type { HarnessPluginContext } from '../context.ts'
import { startShellOutputWatchdog } from '../results/shell-output-watchdog.ts'
import { afterCall } from './after-call.ts'
import { beforeCall } from './before-call.ts'

/** Looks at every tool call before it runs and after it has ended. */
export const registerToolExecuteHooks = Effect.fnUntraced(function* (harness: HarnessPluginContext) {
  const { tool } = harness.engine
  tool.hook('execute.before', (event) => beforeCall(harness, event))
  tool.hook('execute.after', (event) => afterCall(harness, event))
  yield* startShellOutputWatchdog(harness)
})
